/*
 * Answers a filter from features held in memory, in two stages. searchCache takes candidates from
 * the index, drops deleted rows, unlisted ObjectIDs and rows that fail the where clause, and hands
 * the rest to a CacheCursor. The cursor applies the spatial test in nextRow, one row at a time,
 * and gives out a projected copy when the output needs another spatial reference. One CursorBase
 * serves both stages, so it is set up before the index is asked and then moves into the cursor.
 */
#include "records/cache/cache_search.h"

#include <optional>

#include <vorn/class_ids.h>
#include <vorn/id_sets.h>
#include <vorn/spatial_reference.h>
#include <vorn/workspace.h>

#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql_query.h"
#include "core/tables/cursor_base.h"
#include "core/tables/cursors.h"
#include "core/tables/held_row.h"
#include "core/tables/row_factory.h"
#include "framework/cloning/cloning.h"

namespace vorn {
namespace {

// A where clause for the rows with these fields.
class RowCondition {
 public:
  // The members are initialized in the order of their declaration, and each needs the one before
  // it: query_ binds the columns to indexes_, whose size sets that of values_. A bound column that
  // the fields lack throws here, before a row is tested.
  RowCondition(std::u16string_view clause, IFields& fields)
      : query_(clause, [&](std::u16string_view name) { return fieldIndexOf(fields, name) >= 0; }),
        indexes_(query_.bindColumns(fields,
                                    [&](const std::u16string& column) {
                                      const int32_t index = findColumn(fields, column);
                                      if (index < 0) throw Failure(error::ColumnNotFound, column);
                                      return index;
                                    })),
        values_(indexes_.size()) {}

  // values_[i] receives the value of column indexes_[i], in the order in which query_ bound the
  // columns. The buffer is overwritten for each row, so a condition can test only one row at a
  // time.
  bool holdsFor(IRow& row) {
    for (size_t i = 0; i < indexes_.size(); ++i) check(row.get_Value(indexes_[i], values_[i].out()));
    return query_.EvaluateExpression(values_);
  }

 private:
  SqlQuery query_;
  const std::vector<int32_t> indexes_;
  std::vector<Variant> values_;
};

// Returns a feature of the same table with the same values and a copy of the shape.
Ref<IFeature> copyOfFeature(IFeature& feature) {
  RowLayout layout{.rowClass = CLSID_Feature, .fields = ask(feature, &IRowBuffer::get_Fields)};
  const Ref<IFieldsInfo> places = query<IFieldsInfo>(layout.fields);
  const Ref<ITable> table = ask(feature, &IRow::get_Table);
  if (!places || !table) throw Failure(E_FAIL, u"The cached feature cannot be copied.");
  // Field order and slot order can differ. If field 3 maps to slot 1, its value is read at index 3
  // and stored in slot 1. A field whose slot is outside the range is skipped.
  const std::span<const int32_t> slotOfField = fieldMapOf(*layout.fields);
  const auto count = static_cast<int32_t>(slotOfField.size());
  RowSlots slots(count);
  const RowPeek given(feature);
  for (int32_t index = 0; index < count; ++index) {
    const int32_t slot = slotOfField[index];
    if (slot < 0 || slot >= count) continue;
    const vornFieldType type = ask(*places->PeekField(index), &IField::get_Type);
    Variant value = given.value(index);
    if (type == vornFieldTypeOID) layout.oidField = index;
    if (type == vornFieldTypeGeometry) layout.shapeField = index;
    // Projection changes a shape in place. Without a clone, projecting the copy would change the
    // cached feature too.
    if (type == vornFieldTypeGeometry && value.vt == VT_UNKNOWN) value = cloneOf(query<IGeometry>(value.punkVal));
    // The slot takes over the value; otherwise the local Variant would release it at the end of
    // this pass.
    slots.get()[slot].value = value.detach();
  }
  return query<IFeature>(RowFactory(*table, std::move(layout)).make(std::move(slots)));
}

// Tests the candidates' shapes only as they are read, because a caller may want no more than the first match.
class CacheCursor final : public Implements<CacheCursor, ReadingCursor, FeatureCursor> {
 public:
  static constexpr ClassInfo about{.name = u"CacheCursor"};
  static constexpr CursorResults cursorResults{.describesErrors = false};

  CacheCursor(IFeatureClass& featureClass, CursorBase spatial, std::vector<Ref<IFeature>> candidates)
      : fields_(ask(featureClass, &IClass::get_Fields)),
        spatial_(std::move(spatial)),
        candidates_(std::move(candidates)) {}

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    while (next_ < candidates_.size()) {
      // The cursor gives up its reference as it reads, so a feature that is passed over does not
      // stay in memory on its account. The row may have been deleted since the search, hence the
      // second isDeleted test.
      Ref<IFeature> feature = std::move(candidates_[next_++]);
      if (isDeleted(feature.get())) continue;
      bool passes = false;
      check(spatial_.RowPassesFilter(feature.get(), passes));
      if (passes) return query<IRow>(needsProjection(*feature) ? projectedCopy(*feature) : feature);
    }
    return nullptr;
  }

 private:
  // The cached features are shared with callers, who may have projected them in place.
  bool needsProjection(IFeature& feature) const {
    if (spatial_.projectsOutput()) return true;
    ISpatialReference* const output = spatial_.outputSpatialReference();
    const Ref<IGeometry> shape = RowPeek(feature).shape();
    const Ref<ISpatialReference> own = shape ? ask(*shape, &IGeometry::get_SpatialReference) : nullptr;
    // A shape without a spatial reference cannot be converted, and without an output reference
    // there is no target. The same object on both sides needs no closer comparison.
    if (!own || !output || own.get() == output) return false;
    VARIANT_BOOL matches = VARIANT_FALSE;
    // If the reference cannot compare itself, matches stays false and the feature is copied and
    // projected.
    if (const auto match = query<ISpatialReferenceMatch>(own)) check(match->Matches(output, 0, &matches));
    return !matches;
  }

  Ref<IFeature> projectedCopy(IFeature& feature) const {
    Ref<IFeature> copy = copyOfFeature(feature);
    const Ref<IGeometry> shape = ask(*copy, &IFeature::get_Shape);
    if (!shape) return copy;
    ISpatialReference& output = *spatial_.outputSpatialReference();
    if (const HRESULT result = query<IFeatureProject>(copy)->Project(&output); failed(result))
      throwProjectionFailure(result, *shape, output, ask(feature, &IRow::get_OID));
    return copy;
  }

  const Ref<IFields> fields_;
  const CursorBase spatial_;
  // These references keep the features alive if the cache is emptied while the cursor is being
  // read.
  std::vector<Ref<IFeature>> candidates_;
  size_t next_ = 0;
};

}  // namespace

Ref<ICursor> searchCache(const FeatureIndex& features, IFeatureClass& featureClass, ISpatialFilter& filter,
                         const WKSEnvelope& window, WhereClause whereClause) {
  CursorBase spatial;
  check(spatial.SetupSpatialReference(&filter, &featureClass));
  check(spatial.SetupSpatialFilter(&filter));
  const std::optional<WKSEnvelope> reach = spatial.searchBounds();

  const auto withIds = query<IQueryFilterFIDSet>(&filter);
  const Ref<IFIDSet> ids = withIds ? ask(*withIds, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
  std::optional<RowCondition> condition;
  if (whereClause == WhereClause::Applied) {
    const BString clause = ask(filter, &IQueryFilter::get_WhereClause);
    if (!isBlankClause(clause.view())) condition.emplace(clause.view(), *ask(featureClass, &IClass::get_Fields));
  }

  std::vector<Ref<IFeature>> candidates;
  // find returns its results sorted, and candidates keeps that order, so it is also the order of
  // the cursor's rows.
  for (const auto& [rank, entry] : features.find(reach, window)) {
    if (isDeleted(entry->feature.get())) continue;
    // Without an id set, every feature counts as listed. The where clause comes last, so its
    // columns are read only for listed features.
    VARIANT_BOOL isListed = VARIANT_TRUE;
    if (ids) check(ids->Find(entry->oid, &isListed));
    if (isListed && (!condition || condition->holdsFor(*entry->feature))) candidates.push_back(entry->feature);
  }
  return make<CacheCursor, ICursor>(featureClass, std::move(spatial), std::move(candidates));
}

}  // namespace vorn

/*
 * Works out which values the rows of a split receive, and writes them. The constructor pairs each
 * field that takes part with a value and a rule. writeTo applies all of these items to another
 * row, and writeToSource applies only those that change the source itself. The values are read at
 * construction, so one object can serve several rows even after the source is written.
 * splitAttributeValues builds a new object in each call, so it has to serve the other rows before
 * the source.
 */
#include "rows/split/shared_values.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <vorn/errors.h>
#include <vorn/row_owner.h>

#include "core/names/dataset_name.h"
#include "core/schema/field_in_row.h"
#include "core/schema/field_types.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "rows/feature/feature.h"
#include "rows/split/pieces.h"

namespace vorn {
namespace {

std::vector<int32_t> editorTrackingIndexes(ITable* table, IFields& fields) {
  MerivalUtil::EditorTrackingFields names;
  check(MerivalUtil::GetEditorTrackingFieldNames(query<IDataset>(table).get(), names));
  std::vector<int32_t> indexes;
  for (const BString* name : {&names.creator, &names.creationDate, &names.editor, &names.editDate})
    if (names.isOn) indexes.push_back(fieldIndexOf(fields, name->view()));
  return indexes;
}

// The subtype's default takes precedence over the field's.
Variant defaultValueFor(IClassSubtypes& subtypes, int32_t subtype, IField& field) {
  Variant value;
  check(subtypes.get_DefaultValue(subtype, ask(field, &IField::get_Name), value.out()));
  return value.isNull() ? ask(field, &IField::get_DefaultValue) : value;
}

// Rounds halves upwards. 0.3 * 5 is slightly less than 1.5 as a long double, but equals 1.5 as a double. So products
// are rounded to doubles first, unless they are too large for a double to hold every whole number and its half.
template <class Integer>
Integer shareOfInteger(Integer value, double share, IField& field) {
  using Limits = std::numeric_limits<Integer>;
  // With a share of 0.5, 5 gives 2.5 and becomes 3, while -5 gives -2.5 and becomes -2.
  long double product = static_cast<long double>(value) * share;
  if (std::abs(product) < 0x1p52L) product = static_cast<double>(product);
  const long double rounded = std::floor(product + 0.5L);
  // A share above 1 can leave the range of the type: a VT_I2 of 30000 with a share of 1.5 gives
  // 45000 and throws.
  if (rounded >= Limits::min() && rounded <= Limits::max()) return static_cast<Integer>(rounded);
  throw Failure(error::ValueTypeMismatch, ask(field, &IField::get_Name).str());
}

// Types without a case, such as text and dates, pass through undivided.
Variant shareOfValue(const Variant& value, double share, IField& field) {
  switch (value.vt) {
    case VT_I2:
      return shareOfInteger(value.iVal, share, field);
    case VT_I4:
      return shareOfInteger(value.lVal, share, field);
    case VT_I8:
      return shareOfInteger(value.llVal, share, field);
    case VT_R4:
      return static_cast<float>(value.fltVal * share);
    case VT_R8:
      return value.dblVal * share;
    default:
      return value;
  }
}

// The values of a row, by the fields that its table has now.
class CurrentValues {
 public:
  CurrentValues(RowRecord& record, IRowBuffer& row, IFields& fields) : record_(record), row_(row), fields_(fields) {}
  // Returns nothing for a value that was not fetched.
  std::optional<Variant> at(int32_t index) {
    // `index` counts the table's fields. The row may hold the same field at another position, or
    // not at all.
    const int32_t own = indexInRow(row_, fields_, index);
    if (own >= 0) return record_.slotOf(own) ? std::optional(valueAt(row_, own)) : std::nullopt;
    // A new row, or one without an ObjectID slot, has no stored version to read the value from.
    if (record_.isNew() || !record_.oidSlot()) return std::nullopt;
    if (!stored_) check(record_.owner()->GetRow(record_.oid(), stored_.out()));
    return valueAt(*stored_, indexInRow(*stored_, fields_, index));
  }

 private:
  RowRecord& record_;
  IRowBuffer& row_;
  IFields& fields_;
  Ref<IRow> stored_;  // read if the table has gained a field since the row was read
};

}  // namespace

SharedValues::SharedValues(Feature& source) : source_(static_cast<IFeature&>(source)) {
  RowRecord& record = source;
  int32_t subtype = 0;
  const bool hasPolicies = hasValue(static_cast<RowSubtypes&>(source).get_SubtypeCode(&subtype));
  if (!hasPolicies) SetErrorInfo(0, nullptr);  // the failure is handled here
  const auto featureClass = query<IFeatureClassImpl>(record.owner());
  isSupported_ = featureClass || !hasPolicies;
  // -1 equals no index in the loop below, so nothing is skipped on its account.
  const int32_t areaField = featureClass ? ask(*featureClass, &IFeatureClassImpl::get_AreaFieldIndex) : -1;
  const int32_t lengthField = featureClass ? ask(*featureClass, &IFeatureClassImpl::get_LengthFieldIndex) : -1;
  // Without an owner, or if it cannot list its fields, the row's own fields stand in for the
  // table's.
  if (!record.owner() || !hasValue(record.owner()->get_Fields(fields_.out()))) fields_ = record.fields();
  const std::vector<int32_t> trackingFields = editorTrackingIndexes(record.owner().get(), *fields_);
  const auto subtypes = query<IClassSubtypes>(record.owner());
  CurrentValues values(record, source_, *fields_);
  for (int32_t index = 0, count = ask(*fields_, &IFields::get_FieldCount); index < count; ++index) {
    if (index == areaField || index == lengthField) continue;
    Item item{.index = index, .field = fieldAt(*fields_, index), .value = {}};
    const vornFieldType type = ask(*item.field, &IField::get_Type);
    if (type == vornFieldTypeOID || type == vornFieldTypeGeometry || type == vornFieldTypeGlobalID) continue;
    std::optional<Variant> value = values.at(index);
    if (!value) continue;
    item.value = *std::move(value);

    // Editor tracking fields keep the initial Rule::Copy and isEditable = false. Other rows
    // receive their values unchanged through WriteValue, and the source is not written.
    if (std::ranges::count(trackingFields, index) == 0) {
      item.isEditable = !hasPolicies || ask(*item.field, &IField::get_Editable);
      const auto rule = hasPolicies ? applyPolicy(*subtypes, subtype, item) : Rule::CopyIfAllowed;
      if (!rule) continue;
      item.rule = *rule;
    }
    items_.push_back(std::move(item));
  }
}

// Replaces the item's value by the default where that is due. Returns nothing for an unknown policy.
std::optional<SharedValues::Rule> SharedValues::applyPolicy(IClassSubtypes& subtypes, int32_t subtype, Item& item) {
  if (item.value.isNull()) return Rule::Copy;
  Ref<IDomain> domain;
  check(subtypes.get_Domain(subtype, ask(*item.field, &IField::get_Name), domain.out()));
  const vornSplitPolicy policy = domain ? ask(*domain, &IDomain::get_SplitPolicy) : vornSPTDuplicate;
  // A field that is not editable takes the default even under the duplicate policy. Its rule is
  // still Copy then, so other rows receive the default and the source keeps its value.
  if (policy == vornSPTDefaultValue || !item.isEditable) item.value = defaultValueFor(subtypes, subtype, *item.field);
  switch (policy) {
    case vornSPTDuplicate:
      return Rule::Copy;
    case vornSPTDefaultValue:
      return Rule::Replace;
    case vornSPTGeometryRatio:
      return item.isEditable ? Rule::Scale : Rule::Replace;
  }
  return std::nullopt;
}

void SharedValues::writeTo(IRowBuffer& target, std::optional<double> share) const {
  for (const Item& item : items_) write(target, item, share);
}

void SharedValues::writeToSource(std::optional<double> share) const {
  for (const Item& item : items_) {
    if (item.rule != Rule::Replace && item.rule != Rule::Scale) continue;
    // write would silently pass over a field that the row lacks, and the source would go on
    // without its new value. Items earlier in the list are already written when this throws.
    if (indexInRow(source_, *fields_, item.index) < 0)
      throw Failure(error::FieldNotFound, ask(*item.field, &IField::get_Name).str());
    write(source_, item, share);
  }
}

void SharedValues::write(IRowBuffer& row, const Item& item, std::optional<double> share) const {
  const int32_t index = indexInRow(row, *fields_, item.index);
  if (index < 0) return;
  if (item.rule == Rule::Scale && !share) throw Failure(E_FAIL, u"A value cannot be divided without a shape.");
  Variant value = item.rule == Rule::Scale ? shareOfValue(item.value, *share, *item.field) : item.value;
  // Without a copy, the rows that receive this item would share one object.
  if (value.vt == VT_UNKNOWN) value = ownCopy(value);
  if (value.isNull()) value = Variant::null();

  // A refusal is no error under this rule, so the failure and its error information are dropped.
  if (item.rule == Rule::CopyIfAllowed) {
    if (!hasValue(row.put_Value(index, &value))) SetErrorInfo(0, nullptr);
    return;
  }
  if (value.isNull() && !ask(*item.field, &IField::get_IsNullable))
    check(MerivalUtil::AssignDefaultValueBasic(ask(*item.field, &IField::get_Type), value));
  check(item.isEditable ? row.put_Value(index, &value) : queryOrThrow<IRowBufferImpl>(&row)->WriteValue(index, &value));
}

HRESULT splitAttributeValues(Feature& source, IGeometry* piece, double measureBefore, IRowBuffer* target) noexcept {
  return attempt<IFeatureEditImpl>([&] {
    const SharedValues values(source);
    if (!values.isSupported()) return S_FALSE;
    const Ref<IGeometry> shape = source.heldShape();
    // If the whole shape has no length or area, the source keeps everything.
    std::optional<double> share;
    if (piece) {
      IGeometry* part = target || !shape ? piece : shape.get();
      const vornGeometryType kind = ask(*part, &IGeometry::get_GeometryType);
      // Say an area of 100 is split into 30 and 70, and a ratio field holds 50. The other row
      // comes first, while the source still has its whole shape: 30 / 100 gives it 15. The source
      // comes next, with its reduced shape and a measureBefore of 100: 70 / 100 leaves it 35.
      const double whole = target ? SplitMeasure(shape.get(), kind) : measureBefore;
      share = whole > 0 ? SplitMeasure(part, kind) / whole : target ? 0 : 1;
    }
    if (target)
      values.writeTo(*target, share);
    else
      values.writeToSource(share);
    return S_OK;
  });
}

}  // namespace vorn

/*
 * Reads a joined table by pulling pairs of source and destination rows, dropping those that fail
 * the plan's test, applying the offset and the limit, and presenting each remaining pair as one
 * row. The constructor plans and opens the search at once. A cursor created by class id needs
 * Init() first, then optionally PrepareFilter(), and opens when the first row is read. Source ids
 * or a selection belong before the opening, which takes them into account.
 */
#include "joins/memory/rel_query_cursor.h"

#include <algorithm>

#include "core/relationships/relationship_ends.h"
#include "core/tables/search_series.h"
#include "core/tables/searches.h"
#include "joins/join/join_keys.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Marks a table, which may be null, as being read.
class ReadingScope {
 public:
  // The result is ignored, so a table that refuses the mark is still read.
  explicit ReadingScope(IJoinReadState* table) noexcept : table_(table) {
    if (table_) static_cast<void>(table_->put_IsIdle(VARIANT_FALSE));
  }
  // Runs also when reading throws, so a failure does not leave the table marked as being read.
  ~ReadingScope() {
    if (table_) static_cast<void>(table_->put_IsIdle(VARIANT_TRUE));
  }
  ReadingScope(const ReadingScope&) = delete;
  ReadingScope& operator=(const ReadingScope&) = delete;

 private:
  IJoinReadState* const table_;
};

}  // namespace

RelQueryCursor::RelQueryCursor(joins::JoinSettings join, ITable& table, IQueryFilter* filter, VARIANT_BOOL recycling,
                               ISelectionSet* sourceSelection)
    : join_(std::move(join)), table_(&table), recycling_(recycling), sourceSelection_(sourceSelection) {
  offerFeatures(join_.isFeatureClass);
  plan_ = joins::planSearch(join_, filter);
  open();
}

void RelQueryCursor::open() {
  if (!join_.fields) throw Failure(E_UNEXPECTED);
  // A plan without a source filter counts as not made yet. That is the state after Init(), which
  // stores only the fields, so a search without PrepareFilter() is planned here with no filter.
  if (!plan_.sourceFilter) plan_ = joins::planSearch(join_, nullptr);
  sourceState_ = query<IJoinReadState>(join_.source);
  destinationState_ = query<IJoinReadState>(join_.destination);
  // The search by key is left out when a selection or a set of ids already narrows the source
  // rows.
  if (!sourceSelection_ && !sourceIds_) joins::findSourcesByKey(join_, plan_);
  pairs_ = joins::openPairs(
      join_, plan_, [this](VARIANT_BOOL recycling) { return searchSource(recycling); }, recycling_);
  joins::requireCurrentFields(join_);
}

Ref<ICursor> RelQueryCursor::searchSource(VARIANT_BOOL recycling) const {
  Ref<ICursor> rows;
  // A selection takes precedence: if ids are set as well, they are not used here.
  if (sourceSelection_) {
    if (const auto nested = query<IRelQueryTableImpl>(join_.source))
      check(nested->SearchSourceSelection(sourceSelection_.get(), plan_.sourceFilter.get(), recycling, rows.out()));
    else
      check(sourceSelection_->Search(plan_.sourceFilter.get(), recycling, rows.out()));
    // A call can succeed and still give no cursor; that becomes a failure here, so callers need
    // not test for null.
    if (!rows) throw Failure(E_FAIL);
    return rows;
  }
  const selections::RowRequest request{
      .table = join_.source, .filter = selections::copyOfFilter(plan_.sourceFilter.get()), .recycling = recycling};
  return sourceIds_ ? selections::searchIds(request, *sourceIds_) : selections::searchTable(request);
}

// After a failure every later call fails too, because the pairs may have lost rows.
Ref<IRow> RelQueryCursor::nextRow() {
  return unlessFailed(failure_, [&] {
    // The marks last for one call, so between two rows the tables are idle again.
    const ReadingScope source(sourceState_.get()), destination(destinationState_.get());
    const joins::JoinedPair pair = nextPair();
    return pair.source ? rowOf(pair) : nullptr;
  });
}

joins::JoinedPair RelQueryCursor::nextPair() {
  if (!pairs_) open();
  // With an offset of 2 and a limit of 3, the first two passing pairs are skipped, the next three
  // are returned, and the call after that ends here without fetching another pair. A limit of 0
  // ends at once.
  while (returned_ != plan_.limit) {
    const joins::JoinedPair pair = pairs_->next();
    if (!pair.source) break;
    // Tested before the offset is counted, so that rejected pairs use up neither the offset nor
    // the limit.
    if (plan_.test && !plan_.test->passes(pair.source, pair.destination)) continue;
    if (skipped_ == plan_.offset) {
      ++returned_;
      return pair;
    }
    ++skipped_;
  }
  return {};
}

Ref<IRow> RelQueryCursor::rowOf(const joins::JoinedPair& pair) {
  // When recycling, one row object is refilled for each pair, so a row handed out earlier changes
  // with the next one. Otherwise recycled_ stays null and each pair gets a new object.
  Ref<RelQueryRow> row = recycled_;
  if (!row) {
    const RelQueryRow::Kind kind{.fields = plan_.fields,
                                 .hasObjectIds = join_.hasObjectIds,
                                 .wasDestinationSought = plan_.needsDestination,
                                 .sharesSource = joins::joinsAllRelated(join_),
                                 .sharesDestination = true};
    row = Ref<RelQueryRow>::adopt(new RelQueryRow(kind, *table_));
    if (recycling_) recycled_ = row;
  }
  row->setRows(pair.source, pair.destination);
  return row;
}

HRESULT RelQueryCursor::FindField(BSTR name, int32_t* index) noexcept {
  if (!join_.fields) return refuse<ICursor>(E_UNEXPECTED);
  return produce<ICursor>(index, [&] { return joins::findJoinedField(join_, view(name)); });
}

// --- Creation by class id ----------------------------------------------------------------------------

HRESULT RelQueryCursor::Init(IRelationshipClass* relationshipClass, IRelationshipMap* map, ITable* source,
                             ITable* destination, VARIANT_BOOL recycling, IQueryFilter* sourceFilter, ISelectionSet*,
                             BSTR targetColumns, VARIANT_BOOL hasObjectIds, ITable* table, VARIANT_BOOL leftOuterJoin,
                             int32_t batchSize) noexcept {
  // Once pairs_ exists it relies on join_ and plan_, so neither may be replaced any more.
  if (pairs_) return refuse<IRelQueryCursorImpl>(E_UNEXPECTED);
  if (!relationshipClass || !source || !destination || !table) return E_POINTER;
  if (batchSize <= 0) return refuse<IRelQueryCursorImpl>(E_INVALIDARG);
  return attempt<IRelQueryCursorImpl>([&] {
    const Ref<IObjectClass> origin = ask(*relationshipClass, &IRelationshipClass::get_OriginClass);
    // The join runs forward if the given source is the origin class of the relationship. The
    // direction must be known before relatesToMany() is asked below.
    joins::JoinSettings join{.relationshipClass = relationshipClass,
                             .isForward = isSameClass(origin.get(), source),
                             .source = source,
                             .destination = destination,
                             .sourceFilter = selections::keptFilter(sourceFilter),
                             .targetColumns = std::u16string(view(targetColumns)),
                             .isLeftOuter = leftOuterJoin != VARIANT_FALSE,
                             .isFeatureClass = query<IFeatureClass>(source) != nullptr,
                             .hasObjectIds = hasObjectIds != VARIANT_FALSE,
                             .batchSize = batchSize};
    join.hasMany = joins::relatesToMany(*relationshipClass, join.isForward);
    join.fields = joins::buildJoinedFields(*source, *destination, sourceFilter, join.targetColumns, join.isLeftOuter,
                                           join.hasObjectIds);
    // An unusable map, for which MappedDestination would throw, is left out of the settings, so
    // that destination rows are found by searches instead.
    if (joins::MappedDestination::isUsable(map, *destination)) join.map = map;
    // The cursor's members change only from here on, so a failure while the settings are gathered
    // leaves them as they were.
    join_ = std::move(join);
    table_ = table;
    recycling_ = recycling;
    offerFeatures(join_.isFeatureClass);
    plan_ = {.fields = join_.fields};
  });
}

HRESULT RelQueryCursor::PrepareFilter(IQueryFilter* filter) noexcept {
  // Needs the settings from Init(), and is refused after the opening because the open pairs still
  // use the current plan.
  if (!join_.fields || pairs_) return refuse<IRelQueryCursorImpl>(E_UNEXPECTED);
  return attempt<IRelQueryCursorImpl>([&] { plan_ = joins::planSearch(join_, filter); });
}

HRESULT RelQueryCursor::GetFieldMap(IQueryFilter* filter, int32_t** map, int32_t* count) noexcept {
  if (!map || !count) return E_POINTER;
  if (!join_.fields) return refuse<IRelQueryCursorImpl>(E_UNEXPECTED);
  return attempt<IRelQueryCursorImpl>([&] {
    const std::vector<int32_t> entries = joins::fetchedFields(join_, filter)->map;
    // Room for at least one entry is requested, so an empty map still yields an allocated array,
    // with a count of 0. The caller owns the array and releases it with CoTaskMemFree.
    auto* const copy = static_cast<int32_t*>(CoTaskMemAlloc(std::max<size_t>(entries.size(), 1) * sizeof(int32_t)));
    if (!copy) throw std::bad_alloc();
    std::ranges::copy(entries, copy);
    // Frees what *map held on entry, so the caller must pass in either null or memory from
    // CoTaskMemAlloc, not an uninitialised pointer. The swap comes after the copying, so a failed
    // allocation leaves the old array in place.
    CoTaskMemFree(std::exchange(*map, copy));
    *count = static_cast<int32_t>(entries.size());
  });
}

HRESULT RelQueryCursor::put_SourceIDs(const VARIANT* ids) noexcept {
  if (!ids) return E_POINTER;
  return attempt<IRelQueryCursorImpl>([&] {
    const auto set = createOrThrow<IFIDSet64>(CLSID_FIDSet);
    check(set->AddList(*ids));
    // Stored only once the whole list has been added, so a list that is refused leaves the earlier
    // ids in effect.
    sourceIds_ = queryOrThrow<IFIDSet>(set);
  });
}

}  // namespace vorn

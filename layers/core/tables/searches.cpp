/*
 * Turns a request for rows, with or without a set of ids, into one or more searches and presents
 * them as a single cursor. A table that evaluates FID sets gets the ids through the filter. For
 * other tables the ids are taken out of the filter and then either tested against the rows of one
 * conditional search, or passed on in batches, as arrays or as conditions in the where clause. The
 * searches change the filter of the request they are given, so its state matters to the steps that
 * follow. The remaining functions convert between id lists, sets, arrays and selections.
 */
#include "core/tables/searches.h"

#include <algorithm>

#include <vorn/collection_classes.h>
#include <vorn/selections.h>
#include <vorn/spatial_reference.h>
#include <vorn/time_values.h>
#include <vorn/virtual_tables.h>

#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/tables/cursors.h"
#include "core/tables/filters.h"
#include "core/tables/id_list_limit.h"
#include "core/tables/search_series.h"
#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"

namespace vorn::selections {
namespace {

// A workspace whose id list limit is below this gets its ids as arrays where the filter allows it.
constexpr int32_t kLeastLimitForInLists = 400;
constexpr size_t kLongestInList = 1000;

bool evaluatesIdSets(ITable& table) {
  const auto capability = query<IVirtualTableImpl>(&table);
  return capability && ask(*capability, &IVirtualTableImpl::get_EvaluatesFIDSet);
}

// The rows of one or more searches of the table, or those among `ids`. Describes all fields of the table, whichever the
// filter names.
class SeriesSelectCursor final : public Implements<SeriesSelectCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"SeriesSelectCursor"};
  SeriesSelectCursor(const RowRequest& request, SearchSeries::Source source, bool failsAsEFail, Ref<IFIDSet> ids)
      : fields_(ask(*request.table, &ITable::get_Fields)),
        searches_(std::move(source)),
        ids_(std::move(ids)),
        isForUpdate_(request.access != Access::Read),
        failsAsEFail_(failsAsEFail) {
    offerFeaturesOf(request.table.get());
    // Starts without fields_, because a filter may name only some of the table's fields. The first
    // search then sets the layout that later ones must keep.
    searches_.start();
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    return failingAsEFail(failsAsEFail_, [&] {
      // Rows outside the set are skipped here, so the search that delivered the returned row is
      // still the current one when it is edited.
      Ref<IRow> row = searches_.nextRow();
      while (row && !isSelected(*row)) row = searches_.nextRow();
      return row;
    });
  }
  HRESULT UpdateRow(IRow* row) noexcept override {
    RETURN_IF_FAILED(requireEditable());
    // Edits go to the search that the last row came from, since that cursor is the one positioned
    // on it.
    return searches_.current()->UpdateRow(row);
  }
  HRESULT DeleteRow() noexcept override {
    RETURN_IF_FAILED(requireEditable());
    return searches_.current()->DeleteRow();
  }

 private:
  bool isSelected(IRow& row) const {
    // Starts as true so that every row counts as selected when there is no set.
    VARIANT_BOOL isFound = VARIANT_TRUE;
    if (ids_) check(ids_->Find(objectIdOf(row), &isFound));
    return isFound != VARIANT_FALSE;
  }
  HRESULT requireEditable() const noexcept {
    if (!isForUpdate_) return refuse<ICursor>(error::CursorOperationNotSupported);
    return searches_.current() ? S_OK : refuse<ICursor>(E_FAIL, u"The cursor has no current row.");
  }

  const Ref<IFields> fields_;
  SearchSeries searches_;
  const Ref<IFIDSet> ids_;  // null: all rows
  const bool isForUpdate_;
  const bool failsAsEFail_;
};

// Removes the filter's FID set, and returns those of `ids` that it allowed.
Ref<IFIDSet> takeAllowedIds(IQueryFilter& filter, IFIDSet& ids) {
  const Ref<IFIDSet> allowed = idSetOfFilter(filter);
  if (!allowed) return &ids;
  // The set must leave the filter, because the callers either install the combined set or apply
  // the ids by other means. `allowed` keeps it alive meanwhile.
  check(query<IQueryFilterFIDSet>(&filter)->putref_FIDSet(nullptr));
  // This is the case when searchTable passes on the filter's own set. Otherwise the two are
  // intersected: {3, 5, 8} and {5, 8, 9} give {5, 8}.
  if (allowed.get() == &ids) return allowed;
  Ref<IFIDSet> both;
  check(query<IFIDSetOperator>(&ids)->Intersect(allowed.get(), both.out()));
  return both;
}

Ref<ICursor> openTableCursor(const RowRequest& request) {
  IQueryFilter* const filter = request.filter.get();
  Ref<ICursor> cursor;
  if (request.access == Access::Read) {
    check(request.table->Search(filter, request.recycling, cursor.out()));
  } else if (request.access == Access::Update) {
    check(request.table->Update(filter, request.recycling, cursor.out()));
  } else {
    const auto stored = query<IStoredClassImpl>(request.table);
    check(stored ? stored->UpdateSearch(filter, request.recycling, cursor.out()) : E_NOINTERFACE);
  }
  // A call can succeed without delivering a cursor; this makes it a failure, so callers may use
  // the result unchecked.
  if (!cursor) throw Failure(E_FAIL);
  return cursor;
}

Ref<ICursor> openSeries(const RowRequest& request, SearchSeries::Source source, bool failsAsEFail = false,
                        Ref<IFIDSet> ids = {}) {
  return make<SeriesSelectCursor, ICursor>(request, std::move(source), failsAsEFail, std::move(ids));
}

// Opens a single search.
Ref<ICursor> openOnce(const RowRequest& request, Ref<ICursor> cursor, bool failsAsEFail, Ref<IFIDSet> ids = {}) {
  // The first call gives the cursor away and the second returns null, which ends the series after
  // one search.
  auto once = [cursor = std::move(cursor)]() mutable { return std::exchange(cursor, nullptr); };
  return openSeries(request, std::move(once), failsAsEFail, std::move(ids));
}

// Returns up to `size` ids; none at the end.
Ids nextBatch(IEnumIDs& ids, size_t size) {
  Ids batch;
  // The size is tested before Next is called. The other way round, a full batch would still draw
  // an id from the enumeration and lose it.
  for (int64_t id = 0; batch.size() < size && fetched(ids.Next(&id));) batch.push_back(id);
  return batch;
}

std::u16string idCondition(ITable& table, IdSpan ids) {
  std::u16string condition;
  check(CursorUtil::CreateIDWhereClause(&table, ids, condition));
  return condition;
}

Ref<ICursor> searchWhere(RowRequest request, std::u16string_view condition) {
  // Each search gets its own copy, as otherwise the conditions of successive batches would pile up
  // in the shared filter. An FID set that is still in the filter is applied by searchTable.
  request.filter = copyOfFilter(request.filter.get());
  check(CursorUtil::AddIDWhereClause(request.filter.get(), condition));
  return searchTable(request);
}

Ref<ICursor> fetchByArray(const RowRequest& request, IdSpan ids) {
  if (request.access != Access::Read) throw Failure(E_FAIL, u"Rows that are fetched by id cannot be updated.");
  const Variant array = idArrayOf(ids);
  Ref<ICursor> cursor;
  // Only this interface takes the filter's output reference; plain GetRows would ignore it. The
  // rest of the filter is not passed in either case.
  if (const auto projecting = query<IRowsByIDsEx>(request.table))
    check(projecting->GetRowsEx(array, request.recycling, outputReferenceOf(*request.filter).get(), cursor.out()));
  else
    check(request.table->GetRows(array, request.recycling, cursor.out()));
  return cursor;
}

// The source of the searches for a table that does not evaluate FID sets. The filter must have no FID set.
SearchSeries::Source batchesOf(const RowRequest& request, const Ref<IEnumIDs>& ids, size_t batchSize) {
  const FilterUse use(*request.filter);
  const int32_t limit = GetWorkspaceIdListLimit(request.table.get());
  // Whether fetching by array would lose part of the filter. A projection alone does not rule
  // arrays out if the table can project rows that it fetches by id.
  const bool needsFilter =
      use.restrictsRows() || use.shiftsTimes || (use.projects && !query<IRowsByIDsEx>(request.table));
  if (limit < kLeastLimitForInLists && !needsFilter)
    return [=]() -> Ref<ICursor> {
      // The lambda holds a reference to the enumeration, whose position moves on with each call,
      // so successive calls get successive batches.
      const Ids batch = nextBatch(*ids, batchSize);
      return batch.empty() ? nullptr : fetchByArray(request, batch);
    };

  // An order or a limit would apply to each batch alone, so such a filter gets all the lists in one search.
  const size_t listSize = std::min<size_t>(use.spansResult ? kLongestInList : batchSize, limit);
  return [=]() -> Ref<ICursor> {
    std::u16string lists;
    // Without spansResult, the loop stops after one list, and tests this before it draws another
    // batch. With it, 2500 ids in lists of 1000 become three lists joined by OR in one search, and
    // the next call finds no ids left and ends the series.
    for (Ids batch; (lists.empty() || use.spansResult) && !(batch = nextBatch(*ids, listSize)).empty();)
      lists += (lists.empty() ? u"" : u" OR ") + idCondition(*request.table, batch);
    return lists.empty() ? nullptr : searchWhere(request, lists);
  };
}

}  // namespace

FilterUse::FilterUse(IQueryFilter& filter) {
  hasWhereClause = !ask(filter, &IQueryFilter::get_WhereClause).empty();
  hasIdSet = idSetOfFilter(filter) != nullptr;
  projects = outputReferenceOf(filter) != nullptr;
  // The spatial relation decides, so a spatial filter with an undefined relation does not count as
  // a condition.
  if (const auto spatial = query<ISpatialFilter>(&filter))
    testsShape = ask(*spatial, &ISpatialFilter::get_SpatialRel) != vornSpatialRelUndefined;
  if (const auto timed = query<IQueryFilter3>(&filter)) {
    Ref<ITimeOffset> offset;
    check(timed->get_OutputTimeOffset(offset.out()));
    shiftsTimes = offset != nullptr;
  }
  if (const auto more = query<IQueryFilterDefinition>(&filter)) {
    const Ref<IFilterDefs> definitions = ask(*more, &IQueryFilterDefinition::get_FilterDefs);
    hasDefinitions = definitions && ask(*definitions, &IFilterDefs::get_Count) > 0;
    spansResult = !ask(*more, &IQueryFilterDefinition::get_PostfixClause).empty();
  }
  // Adds to the postfix result instead of replacing it, since either clause is enough.
  if (const auto more = query<IQueryFilterDefinition2>(&filter))
    spansResult |= !ask(*more, &IQueryFilterDefinition2::get_PrefixClause).empty();
  spansResult |= isPaged(&filter);
}

Ref<IFIDSet> idSetOfFilter(IQueryFilter& filter) {
  const auto holder = query<IQueryFilterFIDSet>(&filter);
  return holder ? ask(*holder, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
}

Ref<IQueryFilter> copyOfFilter(IQueryFilter* filter) {
  Ref<IQueryFilter> copy;
  check(filter ? CursorUtil::CloneFilter(filter, copy) : create(CLSID_QueryFilter, copy));
  return copy;
}

Ref<IQueryFilter> keptFilter(IQueryFilter* filter) { return filter ? copyOfFilter(filter) : nullptr; }

void refuseSubqueriesOnEdits(IQueryFilter& filter, const std::function<bool(const std::u16string& table)>& isEdited) {
  const auto refuseIn = [&](const BString& clause) {
    // The check goes by the table names found in the clause text, so isEdited must recognize names
    // as the SQL gives them.
    for (const SqlSource& table : sourcesInSql(clause.view()))
      if (isEdited(table.name))
        throw Failure(error::NotSupported, u"A subquery cannot see the pending edits of " + table.name);
  };
  refuseIn(ask(filter, &IQueryFilter::get_WhereClause));
  if (const auto definition = query<IQueryFilterDefinition>(&filter))
    refuseIn(ask(*definition, &IQueryFilterDefinition::get_PostfixClause));
}

Ref<ICursor> searchWithIdSet(const RowRequest& request, IFIDSet& ids) {
  const auto holder = query<IQueryFilterFIDSet>(request.filter);
  if (!holder) throw Failure(E_NOINTERFACE, u"The filter does not accept a FID set.");
  // Combines the sets first, so that a set the client had put in the filter still restricts the
  // result. The request's filter holds the combined set afterwards.
  check(holder->putref_FIDSet(takeAllowedIds(*request.filter, ids).get()));
  return openTableCursor(request);
}

Ref<ICursor> searchTable(const RowRequest& request) {
  const Ref<IFIDSet> ids = idSetOfFilter(*request.filter);
  if (!ids) return openTableCursor(request);
  // Ids mean nothing for a table without an ObjectID field, so this fails before any search is
  // opened.
  if (!ask(*request.table, &ITable::get_HasOID)) check(refuse<IObjectClass>(error::NoOidField));
  return evaluatesIdSets(*request.table) ? openTableCursor(request) : searchIds(request, *ids);
}

Ref<ICursor> searchIds(const RowRequest& request, IFIDSet& ids, Batching batching) {
  if (evaluatesIdSets(*request.table)) return openOnce(request, searchWithIdSet(request, ids), batching.failsAsEFail);
  // The caller's set may change while rows are read.
  const Ref<IFIDSet> allowed = copyOfIdSet(*takeAllowedIds(*request.filter, ids));
  // Must come after takeAllowedIds. With the set still in the filter, hasIdSet would count as a
  // condition and rule out fetching by array.
  const FilterUse use(*request.filter);
  // The conditions may match all rows of a large table, so a few small batches cost less in the worst case.
  const auto mostInBatches = static_cast<int64_t>(std::max(batching.size, Batching().size));
  // With the default size, 1000 ids are still searched in batches, while 1001 ids lead to one
  // search whose rows are tested against the set. A smaller batch size does not lower this bound;
  // a size of 5000 raises it to 5000. A filter with a limit is excluded, because the limit would
  // count rows that the test then drops.
  if (use.hasConditions() && !use.spansResult && ask(*allowed, &IFIDSet::Count) > mostInBatches) {
    // The cursor reads the ObjectID of each row to test it, so the field must be fetched even if
    // the filter names others.
    check(request.filter->AddField(ask(*request.table, &ITable::get_OIDFieldName)));
    return openOnce(request, openTableCursor(request), batching.failsAsEFail, allowed);
  }
  SearchSeries::Source source = batchesOf(request, ask(*allowed, &IFIDSet::get_IDs), batching.size);
  if (batching.requireSameTable)
    source = [next = std::move(source), requireSameTable = std::move(batching.requireSameTable)] {
      requireSameTable();  // a search of another table may fail for a reason that is not the cause
      Ref<ICursor> batch = next();
      requireSameTable();
      return batch;
    };
  // No set is passed, because the searches themselves ask for nothing but the allowed ids.
  return openSeries(request, std::move(source), batching.failsAsEFail);
}

Ref<ICursor> searchConditions(const RowRequest& request, std::vector<std::u16string> conditions,
                              std::shared_ptr<void> owner) {
  const bool inOneSearch = FilterUse(*request.filter).spansResult;
  // The conditions A, B and C normally make three searches. If a clause or limit acts on the whole
  // result, the first call joins them as A OR B OR C and the second returns null. In separate
  // searches, a row that satisfies two conditions would be returned twice, which is why they must
  // exclude each other. The lambda does not use `owner`; it only holds it for as long as the
  // cursor keeps the source.
  auto source = [=, conditions = std::move(conditions), owner = std::move(owner),
                 next = size_t{0}]() mutable -> Ref<ICursor> {
    if (next == conditions.size()) return nullptr;
    std::u16string condition = conditions[next++];
    while (inOneSearch && next < conditions.size()) condition += u" OR " + conditions[next++];
    return searchWhere(request, condition);
  };
  return openSeries(request, std::move(source));
}

int64_t objectIdOf(IRow& row) { return ask(row, &IRow::get_OID); }

Ids readIds(ICursor& cursor, vornSelectionOption option) {
  Ids ids;
  for (Ref<IRow> row; fetchRow(cursor, row);) {
    ids.push_back(objectIdOf(*row));
    // Stops after the first row has been added, so the result has at most one id; an empty cursor
    // gives an empty list.
    if (option == vornSelectionOptionFirst) break;
  }
  return ids;
}

// No batch can reach this size, so the enumeration is read to its end from its current position.
Ids readIds(IEnumIDs& ids) { return nextBatch(ids, SIZE_MAX); }
Ids readIds(IFIDSet& ids) { return readIds(*ask(ids, &IFIDSet::get_IDs)); }

Ref<IFIDSet> readIds(ISelectionSet& selection) {
  const auto holder = query<ISelectedIds>(&selection);
  const Ref<IFIDSet> held = holder ? ask(*holder, &ISelectedIds::get_HeldIDs) : nullptr;
  // Prefers the set that the selection already holds, which avoids enumerating its ids. Otherwise
  // a new set is built from them.
  return held ? held : idSetOf(readIds(*ask(selection, &ISelectionSet::get_IDs)));
}

void fetchOnlyIds(const RowRequest& request) {
  // Changes the request's filter in place, so this has to be called before the search is opened.
  check(request.filter->put_SubFields(ask(*request.table, &ITable::get_OIDFieldName)));
}

Variant idArrayOf(IdSpan ids) {
  Variant array = makeArray(VT_I8, ids.size());
  // The element type must match VT_I8, the 64-bit integer type that the array was made with.
  std::ranges::copy(ids, elementsOf<int64_t>(array).begin());
  return array;
}

Ref<IFIDSet> copyOfIdSet(IFIDSet& ids) {
  Ref<IFIDSet> copy = cloneOf(Ref(&ids));
  // If the set yields no clone, its ids are read and added to a new set one by one.
  return copy ? copy : idSetOf(readIds(ids));
}

Ref<IFIDSet> idSetOf(IdSpan ids) {
  Ref<IFIDSet> set;
  check(create(CLSID_FIDSet, set));
  for (const int64_t id : ids) check(set->Add(id));
  return set;
}

Ref<ISelectionSet> selectIds(ITable& table, IdSpan ids, vornSelectionType type, IWorkspace* container) {
  Ref<ISelectionSet> selection;
  // The selection is created without rows, and the ids are added afterwards.
  check(table.Select(nullptr, type, vornSelectionOptionNone, container, selection.out()));
  // An empty span may have a null data pointer, so AddList is not called for it.
  if (!ids.empty()) check(selection->AddList(std::ssize(ids), ids.data()));
  return selection;
}

}  // namespace vorn::selections

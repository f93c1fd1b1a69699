/*
 * Searches, counts, fetches and selects the rows of a joined table. A search takes one of two
 * ways: queryTable gives the table that the database query opened, if it can serve the filter, and
 * otherwise a RelQueryCursor joins the rows in memory. GetRow builds its row with joinedRow, as do
 * forwarded row events, while GetRows and select run searches. The ObjectIDs are those of the
 * source, so a selection is made on the innermost source table and then wrapped for the joined
 * table.
 */
#include "joins/table/join_rows.h"

#include <vorn/collections.h>
#include <vorn/workspace_dialect.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/tables/cursor_util.h"
#include "core/tables/filters.h"
#include "core/tables/row_factory.h"
#include "core/tables/rows_in_order.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/classes/uid_of.h"
#include "joins/join/field_names.h"
#include "joins/join/filters.h"
#include "joins/memory/rel_query_cursor.h"
#include "joins/table/base_tables.h"
#include "joins/table/rel_query_table.h"
#include "joins/table/selection_setup.h"
#include "joins/table/shell_cursor.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

using joins::JoinSettings;

// A selection of more rows than this keeps only their ids.
constexpr size_t kMostSelectedRows = 100;

// False while the source's workspace cannot leave joins to its database.
bool mayUseDatabase(ITable& source) {
  const auto option = query<IWorkspaceSyntaxOption>(workspaceOfTable(&source));
  // The option forbids database joins when it is set. A workspace that does not have the option
  // allows them.
  return !option || !ask(*option, &IWorkspaceSyntaxOption::get_Option);
}

bool restrictsRows(IQueryFilter* filter) { return filter && selections::FilterUse(*filter).restrictsRows(); }

// Returns the first row that is related to this one, or null.
Ref<IRow> firstRelatedRow(IRelationshipClass& relationshipClass, IRow& row) {
  // The relationship class takes a set of rows, so the single row is wrapped in an array.
  const auto rows = createOrThrow<IArray>(CLSID_Array);
  check(rows->Add(&row));
  Ref<IRelClassEnumRowPairs> pairs;
  check(queryOrThrow<IRelationshipClass2>(&relationshipClass)
            ->EnumRelatedPairsEx2(rows.get(), nullptr, VARIANT_FALSE, pairs.out()));
  if (!pairs) throw Failure(E_UNEXPECTED);
  Ref<IRow> same, related;
  // Only the first pair is read. Further related rows are ignored, in whatever order the
  // relationship class gives them.
  return fetched(pairs->Next(same.out(), related.out())) ? related : nullptr;
}

// Returns the filter for a search of the query, or null. Its list of fields has their names in the query.
Ref<IQueryFilter> filterOfQuery(const JoinSettings& join, IQueryFilter* filter) {
  const Ref<IQueryFilter> both = joins::CombineQueryFilters(filter, join.sourceFilter.get(), *join.source);
  // Neither the caller nor the join restricts anything, so the query can be searched without a
  // filter.
  if (!both) return nullptr;
  const auto fetched = joins::findFetchedFields(join, *both);
  // The caller's field names are replaced by the names that the query uses. If no list of fields
  // could be worked out, all are fetched.
  check(both->put_SubFields(BString(fetched ? joins::listFields(*join.fields->fields, *fetched) : u"*")));
  return both;
}

// Whether one search of the query can satisfy the filter and the join's own source filter.
bool canSearchQuery(const JoinSettings& join, IQueryFilter* filter) {
  if (!filter) return true;
  const selections::FilterUse use(*filter);
  if (use.testsShape && join.fields->shapeField < 0) return false;  // the query does not select the shape
  // A filter that acts on the result as a whole, such as a row limit, must be applied once. If a
  // source filter's ids took two searches, a limit of 10 could give 20 rows. Without a source
  // filter there is nothing to combine, so one search is enough.
  if (!use.spansResult || !join.sourceFilter) return true;
  // An id set may take several searches, and each would apply the limit alone.
  const selections::FilterUse source(*join.sourceFilter);
  return !source.testsShape && !source.hasIdSet && !source.spansResult;
}

}  // namespace

HRESULT JoinRows::FindField(BSTR name, int32_t* index) noexcept {
  return produce<IClass>(index, [&] {
    const JoinSettings& settings = requireJoin();
    return joins::findJoinedField(settings, view(name));
  });
}

HRESULT JoinRows::get_Fields(IFields** fields) noexcept {
  return produce<IClass>(fields, [&] { return requireJoin().fields->fields; });
}

HRESULT JoinRows::get_OIDFieldName(BSTR* name) noexcept {
  // Checked first, because a join without ObjectIDs has no such field to name.
  if (!join().hasObjectIds) return refuse<IClass>(name, E_FAIL);
  return produce<IClass>(name, [&] { return joins::oidFieldNameOf(requireJoin()); });
}

HRESULT JoinRows::get_CLSID(IUID** clsid) noexcept {
  return produce<IClass>(clsid, [&] { return uidOf(join().isFeatureClass ? CLSID_Feature : CLSID_Row); });
}

HRESULT JoinRows::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return produce<ITable>(buffer, [&] {
    const Ref<IFields>& fields = requireJoin().fields->fields;
    RowSlots slots(ask(*fields, &IFields::get_FieldCount));
    // Values that the caller does not set are then database nulls instead of empty variants.
    for (RowValueSlot& slot : slots.get()) slot.value = Variant::null();
    return RowFactory(*this, {.rowClass = join().isFeatureClass ? CLSID_Feature : CLSID_Object,
                              .fields = fields,
                              .shapeField = join().fields->shapeField})
        .make(std::move(slots));
  });
}

Ref<IRow> JoinRows::joinedRow(IRow& row) {
  const JoinSettings& settings = requireJoin();
  Ref<IRow> source(&row), destination;
  bool isMapped = false;
  // Tells which side the row is from. An origin row is the source in a forward join (true != true
  // is false), but the destination in a backward one (true != false is true).
  if ((roleOfRow(*settings.relationshipClass, &row) == vornRelRoleOrigin) != settings.isForward) {
    // The related row is looked up first; then it becomes the source, and the given row becomes
    // the destination.
    destination = std::exchange(source, firstRelatedRow(*settings.relationshipClass, row));
    // A joined row cannot exist without a source row, not even in a left outer join.
    if (!source) return nullptr;
  } else {
    if (settings.map) destination = joins::MappedDestination(settings, VARIANT_FALSE).find(ask(row, &IRow::get_OID));
    // Noted before the fallback below, so that only a destination taken from the map is marked as
    // shared.
    isMapped = destination != nullptr;
    // The map no longer contains a row that has just been deleted.
    if (!destination) destination = firstRelatedRow(*settings.relationshipClass, row);
  }
  const RelQueryRow::Kind kind{
      .fields = settings.fields, .hasObjectIds = settings.hasObjectIds, .sharesDestination = isMapped};
  const auto joined = Ref<RelQueryRow>::adopt(new RelQueryRow(kind, *this));
  // The destination may still be null here, if the source row has no related row.
  joined->setRows(source.get(), destination.get());
  return Ref<IRow>(static_cast<IFeature*>(joined.get()));
}

Ref<ITable> JoinRows::queryTable(IQueryFilter* filter) {
  const Ref<ITable>& joined = table().databaseJoin().table;
  // Null tells the callers to join in memory. That happens if no query was opened, if the
  // workspace forbids database joins, or if the query cannot serve this filter.
  return joined && mayUseDatabase(*join().source) && canSearchQuery(join(), filter) ? joined : nullptr;
}

HRESULT JoinRows::search(ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL recycling,
                         ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&]() -> Ref<ICursor> {
    const JoinSettings& settings = requireJoin();
    const Ref<ITable> joined = queryTable(filter);
    if (!joined) {
      // ReplaceTables may have replaced the table of an older selection. Its ids still count, but not its rows.
      if (selection && !sameObject(ask(*selection, &ISelectionSet::get_Target).get(),
                                   joins::innermostSourceOf(settings.source).get()))
        return selections::searchWithIdSet({Ref<ITable>(this), selections::copyOfFilter(filter), recycling},
                                           *selections::readIds(*selection));
      // The cursor applies the filter, the source filter and the selection itself while it joins
      // the rows.
      return make<RelQueryCursor, ICursor>(settings, *this, filter, recycling, selection);
    }

    const Ref<IQueryFilter> both = filterOfQuery(settings, filter);
    Ref<ICursor> rows;
    if (selection)  // the query has the names of the tables, which others may have by the next batch
      rows = selections::searchIds({joined, selections::copyOfFilter(both.get()), recycling},
                                   *selections::readIds(*selection), {.requireSameTable = [join = settings] {
                                     // The lambda holds its own copy of the settings, since the
                                     // cursor may be read after the join has changed. If the
                                     // tables no longer fit the names in the query, reading stops
                                     // with an error instead of giving rows of other tables.
                                     if (!joins::areUsableInSql(*join.fields, *join.source, *join.destination))
                                       throw Failure(error::CursorInvalidated);
                                   }});
    else
      check(joined->Search(both.get(), recycling, rows.out()));
    // Turns rows of the query into rows that belong to this joined table, so both ways of
    // searching give the caller the same kind of row.
    return joins::presentRows(std::move(rows), settings, *this, recycling != VARIANT_FALSE);
  });
}

HRESULT JoinRows::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return produce<ITable>(count, [&] {
    const JoinSettings& settings = requireJoin();
    int64_t rows = 0;
    if (const Ref<ITable> joined = queryTable(filter)) {
      // The source filter is part of this count, because filterOfQuery combines it with the
      // caller's.
      check(joined->RowCount(filterOfQuery(settings, filter).get(), &rows));
      return rows;
    }
    // In memory, every source row then gives one joined row.
    if (settings.isLeftOuter && !settings.hasMany && !restrictsRows(filter) &&
        !restrictsRows(settings.sourceFilter.get())) {
      // With 500 source rows the answer is 500, however many of them have a match. An inner join
      // would drop rows without one, and several matches would repeat rows, so both are excluded
      // above.
      check(settings.source->RowCount(nullptr, &rows));
      return rows;
    }
    // Counting needs no values, so the search fetches just the first field. The list is set on a
    // copy to leave the caller's filter unchanged.
    const Ref<IQueryFilter> oneField = selections::copyOfFilter(filter);
    check(oneField->put_SubFields(ask(*fieldAt(*settings.fields->fields, 0), &IField::get_Name)));
    Ref<ICursor> cursor;
    check(Search(oneField.get(), VARIANT_TRUE, cursor.out()));
    // One recycled row is enough, as nothing is kept from it.
    for (Ref<IRow> row; fetchRow(*cursor, row);) ++rows;
    return rows;
  });
}

HRESULT JoinRows::GetRow(int64_t oid, IRow** row) noexcept {
  if (!join().hasObjectIds) return refuse<ITable>(row, E_FAIL);
  return produce<ITable>(row, [&] {
    Ref<IRow> source;
    // The id is looked up in the source. If that is a joined table too, it passes the id on to its
    // own source in the same way.
    check(join().source->GetRow(oid, source.out()));
    return joinedRow(*source);
  });
}

HRESULT JoinRows::GetRows(VARIANT oids, VARIANT_BOOL, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    // The recycling argument is not used: both searches below ask for rows that are not recycled,
    // so a row stays valid after the next one is read.
    return rowsInOrder(*this, objectIdsIn(oids), [this](std::span<const int64_t> ids) {
      Ref<ICursor> rows;
      // The failure is caught as a result and its error information is kept from the caller,
      // because the search by condition may still succeed.
      const HRESULT selected = keepingErrorInfo([&] {
        return guard([&] { return selections::selectIds(*this, ids)->Search(nullptr, VARIANT_FALSE, rows.out()); });
      });
      if (hasValue(selected)) return rows;
      // A host's table that cannot be selected from can still be searched by ids.
      std::u16string condition;
      // The ids are written into a where clause, which needs no selection.
      check(CursorUtil::CreateIDWhereClause(this, ids, condition));
      check(Search(newFilter({}, condition).get(), VARIANT_FALSE, rows.out()));
      return rows;
    });
  });
}

HRESULT JoinRows::select(ISelectionSet* selection, IQueryFilter* filter, vornSelectionType type,
                         vornSelectionOption option, IWorkspace* container, ISelectionSet** result) noexcept {
  return produce<ITable>(result, [&] {
    if (!join().hasObjectIds) throw Failure(E_FAIL);
    selections::Ids ids;
    // With this option the id list stays empty, and an empty selection is still created.
    if (option != vornSelectionOptionNone) {
      // Only the ObjectID field is fetched, through a copy of the caller's filter.
      const Ref<IQueryFilter> idsOnly = selections::copyOfFilter(filter);
      check(idsOnly->put_SubFields(BString(joins::oidFieldNameOf(requireJoin()))));
      Ref<ICursor> rows;
      // Passing a selection limits the search to its rows, so selecting from a selection gives a
      // subset of it.
      check(search(selection, idsOnly.get(), VARIANT_TRUE, rows.out()));
      ids = selections::readIds(*rows, option);
    }
    // If the source is itself a join of A and B, the ids belong to A, so the selection is made
    // there.
    const Ref<ITable> base = joins::innermostSourceOf(join().source);
    Ref<ISelectionSet> selected;
    if (type == vornSelectionTypeGlobalIDs) {  // the source reads the GlobalIDs of the rows
      const Ref<IQueryFilter> among = newFilter({}, {}, selections::idSetOf(ids).get());
      check(base->Select(among.get(), type, vornSelectionOptionAll, container, selected.out()));
    } else {
      // 100 ids keep the requested type, while 101 switch to a selection of ids only.
      const bool isLarge = ids.size() > kMostSelectedRows;
      selected = selections::selectIds(*base, ids, isLarge ? vornSelectionTypeIDs : type, container);
    }
    const auto joined = createOrThrow<IRelQueryTableSelectionSetImpl>(CLSID_RelQueryTableSelectionSet);
    // Ties the base table's selection to this joined table, so the caller receives a selection of
    // joined rows.
    check(joined->Init(&table(), selected.get()));
    return queryOrThrow<ISelectionSet>(joined);
  });
}

}  // namespace vorn

/*
 * Answers the ITable calls that clients make on a SessionTable. Schema calls go straight to the
 * edited table, and changes to its fields are refused while the delta table has records. Calls
 * about rows go through the session's PendingEdits, so that its records take precedence over the
 * stored rows. Failures inside the row methods are thrown, and the wrapping helpers turn them into
 * the HRESULT that the caller gets.
 */
#include <algorithm>

#include <vorn/errors.h>

#include "core/tables/searches.h"
#include "editing/session/edit_session.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Reading so many rows takes less time than counting all that match.
constexpr int64_t kFewRows = 100;

// Counts the stored rows that no record replaces. The table can count by itself only if there are
// no ids to skip. Otherwise the filter may also find skipped rows, so each row is fetched and its
// id checked: of 5 rows found, 2 of them skipped, 3 are counted.
int64_t countUntouched(const EditedTable& table, const SessionSearch& search) {
  if (!search.skippedIds->count()) return table.count(search.storedFilter.get());
  // The check below needs the ObjectID alone, so no other field is fetched. This changes the
  // filter that the search holds, so the search must not be used afterwards to read whole stored
  // rows.
  check(search.storedFilter->put_SubFields(table.oidName));
  const auto rows = table.search(search.storedFilter.get());
  int64_t count = 0;
  for (Ref<IRow> row; fetchRow(*rows, row);) count += !search.skippedIds->contains(ask(*row, &IRow::get_OID));
  return count;
}

// Gives the number of rows that a search with this filter would return, and avoids reading them
// where it can.
int64_t countRows(const SharedEdits& shared, IQueryFilter* filter) {
  PendingEdits& edits = *shared;
  // If nothing restricts the rows, no search has to be prepared: the stored count is corrected by
  // what the delta table adds. A delta table that is not open has nothing to add.
  if (!filter || !selections::FilterUse(*filter).restrictsRows())
    return edits.table().count(nullptr) + (edits.delta().open() ? edits.countAdded() : 0);
  const SessionSearch search(edits, filter);
  // A limit of -1 means none, so it must not pass as a small one. Limit 100 with offset 100 is
  // still read row by row, but limit 101 is counted.
  const bool isFewRows = search.limit >= 0 && search.limit <= kFewRows && search.offset <= kFewRows;
  // Two separate counts would count a row twice if the stored rows and the records both have its
  // distinct values. The cursor merges the two searches, so its rows can simply be counted.
  if (search.joinsDistinctRows() || isFewRows) {
    const auto cursor = make<EditSearchCursor, ICursor>(shared, filter, true, vornEditSearchAll);
    int64_t count = 0;
    for (Ref<IRow> row; fetchRow(*cursor, row);) ++count;
    return count;
  }
  // Either filter is null if its search has nothing to find, and then adds nothing.
  int64_t count = search.storedFilter ? countUntouched(edits.table(), search) : 0;
  if (search.recordFilter) count += edits.delta().count(search.recordFilter.get());
  // The filters carry neither offset nor limit, so both are applied to the sum, the offset first.
  // With 7 stored rows and 3 records, offset 4 leaves 6 and limit 5 then gives 5. An offset of 12
  // would give -2, hence the lower bound of 0.
  count = std::max<int64_t>(count - search.offset, 0);
  return search.limit < 0 ? count : std::min(count, search.limit);
}

}  // namespace

// --- The schema ----------------------------------------------------------------------------------

template <class Method, class... Arguments>
HRESULT SessionTable::forward(Method method, Arguments... arguments) noexcept {
  // Only peeks at the edits, so that a session without a table gives an error code here and
  // nothing is thrown. Otherwise the table's own result is returned unchanged.
  const PendingEdits* const pending = session().peekEdits();
  if (!pending) return refuse<ITable>(E_UNEXPECTED, u"The session has no table.");
  return (pending->table().table.*method)(arguments...);
}

HRESULT SessionTable::FindField(BSTR name, int32_t* index) noexcept { return forward(&ITable::FindField, name, index); }
HRESULT SessionTable::get_Fields(IFields** fields) noexcept { return forward(&ITable::get_Fields, fields); }
HRESULT SessionTable::get_Indexes(IIndexes** indexes) noexcept { return forward(&ITable::get_Indexes, indexes); }
HRESULT SessionTable::AddIndex(IIndex* index) noexcept { return forward(&ITable::AddIndex, index); }
HRESULT SessionTable::DeleteIndex(IIndex* index) noexcept { return forward(&ITable::DeleteIndex, index); }
HRESULT SessionTable::get_HasOID(VARIANT_BOOL* has) noexcept { return forward(&ITable::get_HasOID, has); }
HRESULT SessionTable::get_OIDFieldName(BSTR* name) noexcept { return forward(&ITable::get_OIDFieldName, name); }
HRESULT SessionTable::get_CLSID(IUID** clsid) noexcept { return forward(&ITable::get_CLSID, clsid); }
HRESULT SessionTable::get_EXTCLSID(IUID** clsid) noexcept { return forward(&ITable::get_EXTCLSID, clsid); }
HRESULT SessionTable::get_Extension(IUnknown** extension) noexcept {
  return forward(&ITable::get_Extension, extension);
}
HRESULT SessionTable::get_ExtensionProperties(IPropertySet** properties) noexcept {
  return forward(&ITable::get_ExtensionProperties, properties);
}

HRESULT SessionTable::changeFields(HRESULT (ITable::*change)(IField*) noexcept, IField* field) noexcept {
  return attempt<ITable>([&] {
    // A single record is enough to refuse the change, whichever field it concerns. A delta table
    // that is not open, or is empty, does not stand in the way.
    PendingEdits& pending = *edits();
    if (pending.delta().open() && pending.delta().count(nullptr))
      throw Failure(error::LockRefused, u"The table has pending edits, which must be saved or discarded first.");
    return (pending.table().table.*change)(field);
  });
}
HRESULT SessionTable::AddField(IField* field) noexcept { return changeFields(&ITable::AddField, field); }
HRESULT SessionTable::DeleteField(IField* field) noexcept { return changeFields(&ITable::DeleteField, field); }

// --- Rows ----------------------------------------------------------------------------------------

HRESULT SessionTable::CreateRow(IRow** row) noexcept {
  return produce<ITable>(row, [&] { return edits()->createRow(); });
}

HRESULT SessionTable::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return forward(&ITable::CreateRowBuffer, buffer);
}

HRESULT SessionTable::GetRow(int64_t oid, IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    PendingEdits& pending = *edits();
    // The record is looked up first, because the stored row still has the values from before the
    // edit.
    Ref<IRow> found = pending.delta().open() ? pending.findRecord(oid) : nullptr;
    if (found) {
      // A record that marks a deletion leaves `found` null and so ends in RowNotFound below. The
      // table must not be asked in this case, since it may still hold the row.
      const DeltaRecord record = pending.delta().recordOf(*found);
      found = record.isDeleted ? nullptr : SessionRows(pending.table(), false).take(record.values);
    } else {
      const Ref<ICursor> stored = pending.table().search(filterForRow(oid).get(), false);
      check(stored->NextRow(found.out()));
    }
    if (!found) throw Failure(error::RowNotFound, pending.table().name.str());
    return found;
  });
}

HRESULT SessionTable::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return produce<ITable>(count, [&] { return countRows(edits(), filter); });
}

HRESULT SessionTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return session().CreateSearchCursor(vornEditSearchAll, filter, recycling, cursor);
}

HRESULT SessionTable::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    const SharedEdits& pending = edits();
    // The cursor can serve to update or to delete, so one of the two privileges is enough to open
    // it.
    requirePrivilege(pending->table().canUpdate || pending->table().canDelete);
    return make<EditUpdateCursor, ICursor>(pending, filter, recycling != VARIANT_FALSE);
  });
}

HRESULT SessionTable::Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    requirePrivilege(edits()->table().canInsert);
    return make<EditInsertCursor, ICursor>(edits(), buffered != VARIANT_FALSE);
  });
}

HRESULT SessionWriteCounts::get_WriteCounts(TableWriteCounts* counts) noexcept {
  // The counts are cleared first, so a table without ITableWriteCounts reports zeros, to which the
  // session's version is still added.
  RETURN_IF_FAILED(clearOut(counts));
  return attempt<ITableWriteCounts>([&] {
    const PendingEdits& pending = *edits();
    if (const auto stored = query<ITableWriteCounts>(&pending.table().table)) check(stored->get_WriteCounts(counts));
    // Edits that stay in the session do not write to the table. Adding the version makes the
    // counts differ when only the session has changed.
    counts->rollbacks += pending.version();
  });
}

}  // namespace vorn

/*
 * Answers clients from the source held in the record set's shared state. Reads go through
 * openSearchCursor, while InitFromFields replaces the source through a RecordLoader and AddRecords
 * appends to the rows that are already there. Bodies that may throw run inside produce or guard,
 * since these noexcept methods must return an HRESULT.
 */
#include "records/set/record_set_access.h"

#include <algorithm>

#include "platform/values/variant.h"
#include "records/set/output_fields.h"
#include "records/set/record_fields.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"
#include "records/set/record_set_cursors.h"

namespace vorn {

HRESULT RecordSetAccess::get_Fields(IFields** fields) noexcept {
  RETURN_IF_FAILED(produce(fields, [&] { return state().source.fields(); }));
  // Success with null is possible: without fields the answer is S_FALSE, so callers must test the
  // pointer too.
  return *fields ? S_OK : S_FALSE;
}

HRESULT RecordSetAccess::Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce(cursor, [&] { return openSearchCursor(recordSet(), {.recycling = recycling != VARIANT_FALSE}); });
}

HRESULT RecordSetAccess::get_HasShape(VARIANT_BOOL* has) noexcept {
  return produce(has, [&] { return state().source.roles().shape != -1; });
}

HRESULT RecordSetAccess::get_Table(ITable** table) noexcept {
  return produce(table, [&] {
    // Own rows may still be in memory, where there is no stored table to return. This getter
    // therefore changes where the rows live.
    state().source.moveOwnRowsToTable(state().scratch);
    return state().source.storedTable();
  });
}

HRESULT RecordSetAccess::Detach() noexcept { return recordSet().DetachEx(nullptr, nullptr, nullptr); }

// --- IRecordsetImpl2 -----------------------------------------------------------------------------

HRESULT RecordSetTransfer::putref_FieldNameMap(IPropertySet* map) noexcept {
  if (!map) return E_POINTER;
  state().names = {.entries = map, .isApplied = true};
  // The transformers look fields up by their original names, so they need the same map as the
  // state.
  return state().transformers.setFieldNames(map);
}

HRESULT RecordSetTransfer::putref_FieldAliasMap(IPropertySet* map) noexcept {
  if (!map) return E_POINTER;
  state().aliases = {.entries = map, .isApplied = true};
  return S_OK;
}

HRESULT RecordSetTransfer::get_FieldNameMap(IPropertySet** map) noexcept { return answer(map, state().names.entries); }
HRESULT RecordSetTransfer::get_FieldAliasMap(IPropertySet** map) noexcept {
  return answer(map, state().aliases.entries);
}

HRESULT RecordSetTransfer::GetOutputFields(int32_t, ICursor** cursor, IFields** fields, SAFEARRAY** indexes,
                                           VARIANT_BOOL* subfieldsChanged) noexcept {
  if (cursor) *cursor = nullptr;
  RETURN_IF_FAILED(clearOut(fields, indexes, subfieldsChanged));
  return guard([&] {
    RecordSource& source = state().source;
    // This must precede the search, or the cursor would be opened without the ObjectID. With an
    // enumerator no cursor is opened, and the caller gets null.
    const bool changed = source.addObjectIdToSubfields();
    Ref<ICursor> rows = source.enumerator() ? nullptr : openSearchCursor(recordSet(), {.recycling = true});
    OutputFields output = selectOutputFields(source, rows.get(), FieldSelection::Subfields);
    Variant array = makeArray(VT_I4, output.indexes.size());
    std::ranges::copy(output.indexes, elementsOf<int32_t>(array).begin());

    if (cursor) *cursor = rows.detach();
    *fields = output.fields.detach();
    *indexes = array.detach().parray;
    *subfieldsChanged = flag(changed);
  });
}

HRESULT RecordSetTransfer::InitFromFields(IFields* fields, IPropertySet** nameMap) noexcept {
  if (nameMap) *nameMap = nullptr;
  if (!fields) return E_POINTER;
  return guard([&] {
    const Ref<IPropertySet>& names = state().names.entries;
    // The caller's collection is renamed in place, and the former names go into the record set's
    // own map.
    makeNamesValid(*fields, *names);
    check(state().transformers.setFieldNames(names.get()));
    // The names are valid by now, hence Keep. Committing without adding a row leaves the record
    // set with these fields and no rows.
    RecordLoader(recordSet(), *fields, {.names = LoadedNames::Keep}).commit();
    if (nameMap) check(answer(nameMap, names));
  });
}

HRESULT RecordSetTransfer::SearchFinished() noexcept {
  state().cleanup.run();
  return S_OK;
}

HRESULT RecordSetTransfer::AddRecords(IFields* fields, int32_t, IRecordArray* records) noexcept {
  if (!fields) return E_POINTER;
  return guard([&] {
    // Values are matched to the existing fields by name. With a memory limit of 2000, row 2001
    // moves all rows to a table.
    RowInserter inserter(state().source.writableRows(), *fields, state().scratch);
    if (records) insertRecords(inserter, *fields, *records);
    inserter.flush();
  });
}

}  // namespace vorn

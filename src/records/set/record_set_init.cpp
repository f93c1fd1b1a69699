/*
 * Turns the interface calls that set up a record set into changes of its shared state. Source
 * setters hand over to RecordSource, which decides what the new source replaces; the rest store
 * settings that searches, loaders or writers pick up later. Calls that can throw run inside guard
 * or produce, since the methods are noexcept.
 */
#include "records/set/record_set_init.h"

#include <algorithm>

#include "records/set/record_fields.h"
#include "records/set/record_loader.h"
#include "records/set/record_set.h"
#include "records/set/record_set_cursors.h"

namespace vorn {

HRESULT RecordSetInit::get_MaxRecordCount(int32_t* count) noexcept { return answer(count, state().recordLimit); }
// Negative counts all become -1, which means no limit: -5 is stored as -1. A count of 0 is kept,
// and lets a search return no rows.
HRESULT RecordSetInit::put_MaxRecordCount(int32_t count) noexcept {
  return store(state().recordLimit, std::max(count, -1));
}

HRESULT RecordSetInit::SetSourceTable(ITable* table, IQueryFilter* filter) noexcept {
  if (!table) return E_POINTER;
  return guard([&] { state().source.setTable(table, filter); });
}

// Goes through the record set because another entry implements SetCursorSourceEx. VARIANT_FALSE
// makes the query run at once for its fields, so a query that fails is reported here.
HRESULT RecordSetInit::SetCursorSource(IQueryDefinition* source) noexcept {
  return recordSet().SetCursorSourceEx(source, VARIANT_FALSE);
}

HRESULT RecordSetInit::CreateTable(IFields* fields) noexcept {
  if (!fields) return E_POINTER;
  return guard([&] {
    checkNamingRules(*fields);
    RecordLoader(recordSet(), *fields, {.names = LoadedNames::Keep}).commit();
  });
}

HRESULT RecordSetInit::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return produce(buffer, [&] { return ask(*state().source.writableRows()->table(), &ITable::CreateRowBuffer); });
}

HRESULT RecordSetInit::Insert(ICursor** cursor) noexcept {
  return produce(cursor, [&] { return openInsertCursor(recordSet()); });
}

// --- IRecordSetInitImpl --------------------------------------------------------------------------

HRESULT RecordSetSettings::SetSourceIdEnumerator(IEnumIdsAndRows* enumerator, IFields* fields) noexcept {
  if (!enumerator || !fields) return E_POINTER;
  state().source.setEnumerator(enumerator, fields);
  return S_OK;
}

HRESULT RecordSetSettings::SetSourceCursor(ICursor* cursor, IFields* fields) noexcept {
  if (!cursor || !fields) return E_POINTER;
  state().source.setCursor(cursor, fields, nullptr);
  return S_OK;
}

HRESULT RecordSetSettings::SetSourceCursorWithFilter(ICursor* cursor, IFields* fields, IQueryFilter* filter) noexcept {
  if (!cursor || !fields || !filter) return E_POINTER;
  state().source.setCursor(cursor, fields, filter);
  return S_OK;
}

HRESULT RecordSetSettings::SetCursorSourceEx(IQueryDefinition* source, VARIANT_BOOL fieldsLater) noexcept {
  if (!source) return E_POINTER;
  return guard([&] { state().source.setQuery(source, fieldsLater != VARIANT_FALSE); });
}

HRESULT RecordSetSettings::AttachListeners(IUnknown* first, IUnknown* second) noexcept {
  return guard([&] {
    attach(first, state().transformers.first);
    attach(second, state().transformers.second);
  });
}

// An object that is no transformer leaves the slot as it was. Listeners are appended, so attaching
// the same object twice lists its listeners twice.
void RecordSetSettings::attach(IUnknown* object, Ref<IValueTransformer>& transformer) {
  if (const auto given = query<IValueTransformer>(object)) transformer = given;
  const auto connections = query<IEnumConnections>(object);
  if (!connections) return;
  check(connections->Reset());
  CONNECTDATA connection{};
  // Each sink comes with a reference that adopt takes over, so it is released even if the sink is
  // no IRecordProgress.
  for (uint32_t count = 0; fetched(connections->Next(1, &connection, &count));)
    if (const auto listener = query<IRecordProgress>(Ref<IUnknown>::adopt(connection.sink)))
      state().listeners.push_back(listener);
}

// Succeeds without doing anything if there are no own rows.
HRESULT RecordSetSettings::MaterializeTable() noexcept {
  return guard([&] { state().source.moveOwnRowsToTable(state().scratch); });
}

HRESULT RecordSetSettings::get_Table(ITable** table) noexcept { return answer(table, state().source.anyTable()); }

HRESULT RecordSetSettings::putref_IdCollector(IIdCollector* collector) noexcept {
  return store(state().collector, collector);
}

HRESULT RecordSetSettings::putref_ScratchWorkspace(IWorkspace* workspace) noexcept {
  return workspace ? store(state().scratch.workspace, workspace) : E_POINTER;
}

HRESULT RecordSetSettings::put_ScratchTableName(BSTR name) noexcept {
  return view(name).empty() ? E_INVALIDARG : keep(state().scratch.tableName, name);
}

HRESULT RecordSetSettings::put_MaxInMemoryRows(int32_t count) noexcept {
  return count < 1 ? E_INVALIDARG : store(state().scratch.memoryLimit, count);
}

// A new target replaces a pending one without running it. The pending call is made once, because
// run empties the target first.
HRESULT RecordSetSettings::SetCleanupTarget(ICleanupTarget* target, BSTR text) noexcept {
  return state().cleanup.set(target, text);
}

}  // namespace vorn

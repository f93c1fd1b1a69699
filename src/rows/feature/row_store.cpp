#include "rows/feature/row_store.h"

#include <map>
#include <vector>

#include <vorn/collections.h>
#include <vorn/row_owner.h>
#include <vorn/workspace.h>
#include <vorn/write_counts.h>

#include "core/errors.h"
#include "core/schema/field_in_row.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "platform/nesting.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// A topology may turn off the change notifications of a class that does not validate through events.
bool skipsChangeNotices(ITable* table) noexcept {
  const auto filter = query<IClassStoreNoticeFilter>(table);
  VARIANT_BOOL value = VARIANT_FALSE;
  if (!filter || failed(filter->get_IsInTopology(&value)) || !value) return false;
  if (failed(filter->get_EventsValidate(&value)) || value) return false;
  Ref<IUnknown> topology;
  if (failed(filter->get_Topology(topology.out()))) return false;
  const auto state = query<IStoreNoticeFilterState>(topology);
  return state && succeeded(state->get_SkipsChangeNotices(&value)) && value;
}

// `edit` is null if the workspace does not support set edits.
HRESULT findSetEdit(ITable* table, Ref<IWorkspaceSetEdit>& edit) noexcept {
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(table)) RETURN_IF_FAILED(dataset->get_Workspace(workspace.out()));
  if (!workspace) return E_FAIL;
  edit = query<IWorkspaceSetEdit>(workspace);
  return S_OK;
}

}  // namespace

// Sends the notifications, then writes the row. The table groups the notifications between OpenBracket and
// CloseBracket. OpenBracket returns S_FALSE if a bracket is open already; that one is left open.
template <class Notify>
HRESULT RowStore::store(Notify&& notify) noexcept {
  const Nesting nesting(Nesting::Events);
  if (failed(nesting.check())) return refuse<IRowEvents>(E_FAIL, u"The events of stored rows store rows without end.");
  RETURN_IF_FAILED(requireNotDeleted());
  const auto events = query<IRowEvents>(entry<Feature>().controlling());
  if (!events) return refuse<IRowEvents>(error::FeatureInterfaceMissing);
  const auto table = query<IClassRowNotify>(record().owner());
  const HRESULT opened = table ? table->OpenBracket(row()) : S_FALSE;
  HRESULT result = succeeded(opened) ? notify(events.get(), table.get()) : opened;
  if (succeeded(opened) && opened != S_FALSE) {
    const HRESULT closed = table->CloseBracket(row());
    if (succeeded(result)) result = closed;
  }
  RETURN_IF_FAILED(result);
  RETURN_IF_FAILED(guard([&] { entry<RowChanges>().reserveWrites(); }));
  RETURN_IF_FAILED(WriteToTable());
  return OnStored();
}

HRESULT RowStore::StoreNew() noexcept {
  if (wasTakenBack()) RETURN_IF_FAILED(renewObjectId());
  const bool wasNew = record().isNew();
  record().setNew(false);  // a hook may call Store, which must not recurse into StoreNew
  record().markCurrent();
  const HRESULT stored = store([&](IRowEvents* events, IClassRowNotify* table) {
    RETURN_IF_FAILED(events->OnNew());
    return table ? table->OnCreating(row()) : S_OK;
  });
  if (failed(stored)) record().setNew(wasNew);  // the next Store retries the insert
  return stored;
}

HRESULT RowStore::StoreRow(VARIANT_BOOL skipChangeNotices) noexcept {
  if (record().isRecycled() && MerivalUtil::isBeingEdited(record().owner().get()))
    return refuse<IRowEvents>(error::RecycledRow);
  RETURN_IF_FAILED(readAgainIfOutdated(Purpose::Store));
  return store([&](IRowEvents* events, IClassRowNotify* table) {
    if (skipChangeNotices) return S_OK;
    RETURN_IF_FAILED(events->OnChanged());
    return table && !skipsChangeNotices(record().owner().get()) ? table->OnStoring(row()) : S_OK;
  });
}

template <class Call>
HRESULT RowStore::storeWithClassCall(Call&& call) noexcept {
  RETURN_IF_FAILED(readAgainIfOutdated(Purpose::Store));
  return store([&](IRowEvents* events, IClassRowNotify*) {
    RETURN_IF_FAILED(events->OnChanged());
    const auto table = query<IClassObjectStore>(record().owner());
    return table ? call(table.get(), row()) : S_OK;
  });
}
HRESULT RowStore::StoreWithClassCallA(void* argument) noexcept {
  return storeWithClassCall([&](auto* table, IObject* object) { return table->OnStoringA(object, argument); });
}
HRESULT RowStore::StoreWithClassCallB(void* argument) noexcept {
  return storeWithClassCall([&](auto* table, IObject* object) { return table->OnStoringB(object, argument); });
}

HRESULT RowStore::WriteToTable() noexcept {
  if (const auto table = query<IClassRowWrite>(record().owner())) return table->WriteRow(row());
  // The row objects of a table in memory are its rows, so a refused change must not stay in them.
  if (record().owner()) entry<RowChanges>().revertUnsaved();
  return refuse<IRow>(E_FAIL, u"The rows of this table cannot be stored, because it lacks IClassRowWrite.");
}

HRESULT RowStore::OnStored() noexcept {
  record().setNew(false);
  const bool hasNewShape = entry<ShapeChanges>().hasChanged();
  // Without memory, a later Store does not repeat this one.
  static_cast<void>(guard([&] {
    const auto history = query<ITableWriteHistory>(record().owner());
    const int64_t write = history ? ask(*history, &ITableWriteHistory::get_LastWrite) : 0;
    entry<RowChanges>().onWritten(write, hasNewShape ? entry<FeatureShape>().fieldIndex() : -1);
    if (hasNewShape) entry<ShapeChanges>().noteStored(write);
  }));
  entry<RowChanges>().copyWrittenObjects();
  entry<RowChanges>().mergeOriginalValues();
  if (const auto held = entry<FeatureShape>().heldShape()) {
    static_cast<void>(entry<ShapeChanges>().cacheExtent(held.get()));
    resetChangeMark(held.get());
    entry<ShapeChanges>().lend();
  }
  return S_OK;
}

HRESULT RowStore::get_IsNew(VARIANT_BOOL* isNew) noexcept { return answer(isNew, record().isNew()); }

// --- Rows of a state that was taken back -----------------------------------------------------------------

HRESULT RowStore::requireNotDeleted() noexcept {
  if (record().isDeleted()) RETURN_IF_FAILED(readAgainIfOutdated(Purpose::Read));
  return record().isDeleted() ? refuse<IRowBuffer>(error::FeatureDeleted) : S_OK;
}

bool RowStore::wasTakenBack() noexcept {
  if (!record().mayBeOutdated() || !record().oidSlot()) return false;
  const auto history = query<ITableWriteHistory>(record().owner());
  VARIANT_BOOL was = VARIANT_FALSE;
  return history && succeeded(history->WasRowTakenBack(record().oid(), record().readAt(), &was)) && was;
}

HRESULT RowStore::RequireNotTakenBack() noexcept {
  if (!wasTakenBack()) return S_OK;
  return record().isNew() ? renewObjectId() : refuse<IRow>(error::RowNotFound, record().rowText());
}

HRESULT RowStore::StartNextRecord() noexcept {
  entry<RowChanges>().clearOriginalValues();
  entry<ShapeChanges>().forgetShape();
  record().markCurrent();
  RETURN_IF_FAILED(record().ClearDeleted());
  return entry<FieldChangeStates>().ResetFieldChangeStates();
}

HRESULT RowStore::PeekValue(int32_t index, VARIANT* value) noexcept {
  // A host that aggregates the row may supply other values.
  const auto outer = query<IRowBuffer>(entry<Feature>().controlling());
  if (outer && outer.get() != row()) return outer->get_Value(index, value);
  return entry<ValueAccess>().readValue(index, value, false);
}

HRESULT RowStore::renewObjectId() noexcept {
  if (!record().owner()) return E_FAIL;
  return attempt<IRow>([&] {
    const Ref<IRow> unused = ask(*record().owner(), &ITable::CreateRow);
    check(entry<Feature>().PutOID64(ask(*unused, &IRow::get_OID)));
    record().markCurrent();
  });
}

// A back end's table may take back what was stored without anybody noticing.
bool RowStore::mustBeReadAgain() noexcept {
  const auto& table = record().owner();
  const bool hasWritten = record().isDeleted() || entry<RowChanges>().hasStored();
  return record().mayBeOutdated() || (hasWritten && !query<ITableWriteHistory>(table) && query<IClassRowWrite>(table));
}

HRESULT RowStore::readAgainIfOutdated(Purpose purpose) noexcept {
  if (record().isNew() || !record().oidSlot() || !mustBeReadAgain()) return S_OK;
  RETURN_IF_FAILED(RequireNotTakenBack());
  return attempt<IRow>([&] { readAgain(purpose); });
}

void RowStore::readAgain(Purpose purpose) {
  Ref<IRow> stored;
  const HRESULT found = keepingErrorInfo([&] { return record().owner()->GetRow(record().oid(), stored.out()); });
  // The table refuses whatever comes next, or is a host's that reads no single rows.
  if (found == error::RowNotFound || isUnsupported(found)) return record().markCurrent();
  check(found);
  takeOver(*stored, purpose);
}

void RowStore::readAgainForEdit(std::span<Feature* const> rows) {
  std::multimap<int64_t, Feature*> byId;
  for (Feature* const row : rows) {
    const RowRecord& record = *row;
    if (record.isNew() || !record.oidSlot()) continue;
    check(row->RequireNotTakenBack());
    byId.emplace(record.oid(), row);
  }
  if (byId.size() > 1) {
    std::vector<int64_t> ids;
    for (const auto& [id, row] : byId)
      if (ids.empty() || ids.back() != id) ids.push_back(id);
    const Ref<ITable>& table = rows.front()->owner();
    const Variant array = selections::idArrayOf(ids);
    Ref<ICursor> cursor;
    const HRESULT opened = keepingErrorInfo([&] { return table->GetRows(array, VARIANT_FALSE, cursor.out()); });
    if (!isUnsupported(opened)) {
      check(opened);
      Ref<IRow> stored;
      bool isRow = fetchRow(*cursor, stored);
      const bool hasIds = !isRow || ask(*stored, &IRow::get_HasOID);  // the table's query definition may leave them out
      for (; hasIds && isRow; isRow = fetchRow(*cursor, stored)) {
        const auto [first, last] = byId.equal_range(selections::objectIdOf(*stored));
        for (auto row = first; row != last; ++row) row->second->takeOver(*stored, Purpose::Edit);
      }
      if (hasIds) return;
    }
  }
  for (const auto& [id, row] : byId) row->readAgain(Purpose::Edit);
}

uint32_t RowStore::shapeChecksumIn(IRow& stored, int32_t shapeField) {
  Feature* const row = shapeField < 0 ? nullptr : implementationOfRow(&stored);
  const RowValueSlot* const slot = row ? row->slotOf(indexInRow(stored, *record().fields(), shapeField)) : nullptr;
  return slot ? slot->checksum : 0;
}

// Takes over the stored values, except where this row object has unsaved changes.
void RowStore::takeOver(IRow& stored, Purpose purpose) {
  RowRecord& record = this->record();
  auto& changes = entry<RowChanges>();
  const int32_t shapeField = entry<FeatureShape>().fieldIndex();
  // Also true if it was changed in place. The getter notes the row's stored shape, which isOthers needs.
  VARIANT_BOOL hasNewShape = VARIANT_FALSE;
  if (shapeField >= 0) check(entry<ShapeChanges>().get_HasShapeChanged(&hasNewShape));
  const auto history = query<ITableWriteHistory>(record.owner());
  const uint32_t checksum = shapeChecksumIn(stored, shapeField);
  const bool isOthers = hasNewShape && entry<ShapeChanges>().isOthers(checksum);
  if (isOthers && purpose == Purpose::Edit)
    throw Failure(E_FAIL, u"The feature has an unsaved shape, but its stored shape has changed since it was read: " +
                              record.rowText());
  if (record.isDeleted()) check(record.ClearDeleted());

  const RowPeek given(stored);  // other clients may hold it
  RowChanges::Originals before = changes.originals();
  try {
    const bool repeats = purpose == Purpose::Store && !hasNewShape && !changes.hasUnsaved();
    for (int32_t index = 0; index < record.fieldCount(); ++index) {
      RowValueSlot* slot = record.slotOf(index);
      if (!slot || slot == record.oidSlot()) continue;
      const bool canBeRepeated = changes.forgetTakenBack(index, history.get());
      const bool isUnsaved = changes.isUnsaved(index);
      const int32_t field = indexInRow(stored, *record.fields(), index);
      if (field < 0) continue;  // it was deleted
      const bool isKnown = checksum && checksum == slot->checksum, isChangedInPlace = hasNewShape && !isUnsaved;
      if (index == shapeField && (isKnown || isChangedInPlace)) continue;
      Variant value = given.value(field);
      if (value.vt == VT_EMPTY) continue;  // the table's query definition leaves the field out
      if (index == shapeField) value = shapeLike(ownCopy(value), slot->value);
      if (isUnsaved) {
        changes.replaceOriginal(index, std::move(value));
        continue;
      }
      if (equalValues(value, slot->value)) continue;
      if (repeats && canBeRepeated) {
        *changes.markChanged(index) = std::move(value);
        slot->changed = 1;
        continue;
      }
      changes.forgetStored(index);
      if (index == shapeField && entry<ShapeChanges>().assignOwn(value)) continue;
      std::swap(slot->value, static_cast<VARIANT&>(value));
    }
  } catch (...) {
    changes.restoreOriginals(std::move(before));  // so that the next call repeats all changes
    throw;
  }
  if (checksum && !isOthers) record.slotOf(shapeField)->checksum = checksum;
  record.markCurrent();
}

// --- Deleting --------------------------------------------------------------------------------------

HRESULT RowStore::DeleteRow() noexcept {
  if (!record().owner()) return E_FAIL;
  RETURN_IF_FAILED(requireNotDeleted());
  Ref<ISet> rows;
  RETURN_IF_FAILED(create(CLSID_Set, rows));
  RETURN_IF_FAILED(rows->Add(row()));
  const auto table = query<ITableWrite>(record().owner());
  if (!table) return refuse<IRow>(E_FAIL, u"The rows of this table cannot be deleted, because it lacks ITableWrite.");
  RETURN_IF_FAILED(table->DeleteSet(rows.get()));
  return MarkDeleted();
}

HRESULT RowStore::DeleteFromTable() noexcept {
  if (!record().owner() || failed(RequireNotTakenBack()) || failed(requireNotDeleted())) return E_FAIL;
  if (const auto table = query<IClassRowWrite>(record().owner())) RETURN_IF_FAILED(table->DeleteRow(row()));
  return MarkDeleted();
}

HRESULT RowStore::MarkDeleted() noexcept {
  record().markDeleted();
  return S_OK;
}

// --- Set edits ---------------------------------------------------------------------------------------

HRESULT RowStore::BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept {
  RETURN_IF_FAILED(answer(started, false));
  Ref<IWorkspaceSetEdit> edit;
  RETURN_IF_FAILED(findSetEdit(record().owner().get(), edit));
  return edit ? edit->BeginSetEdit(rows, started) : S_OK;
}

HRESULT RowStore::EndSetEdit() noexcept {
  Ref<IWorkspaceSetEdit> edit;
  RETURN_IF_FAILED(findSetEdit(record().owner().get(), edit));
  return edit ? edit->EndSetEdit() : S_OK;
}

// --- Owner flags and forwarded methods -----------------------------------------------------------------

HRESULT RowStore::put_OwnerFlagA(VARIANT_BOOL value) noexcept {
  ownerFlagA_ = value;
  return S_OK;
}
HRESULT RowStore::put_OwnerFlagB(VARIANT_BOOL value) noexcept {
  ownerFlagB_ = value;
  return S_OK;
}

HRESULT RowStore::ValuesEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept {
  return entry<RowCompare>().IsEqual(other, equal);
}
HRESULT RowStore::ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t, VARIANT_BOOL* same,
                                    VARIANT_BOOL* equal) noexcept {
  return entry<RowCompare>().compareValues(other, ignoredFields, same, equal);
}

HRESULT RowStore::AddPool(IObjectCache* pool) noexcept { return entry<RowPools>().AddPool(pool); }
HRESULT RowStore::RemovePool(IObjectCache* pool) noexcept { return entry<RowPools>().RemovePool(pool); }

HRESULT RowStore::putStatusBit(int16_t bit, VARIANT_BOOL value) noexcept {
  return entry<RowValidation>().writeValidationBit(bit, value);
}
HRESULT RowStore::getStatusBit(int16_t bit, VARIANT_BOOL* value) noexcept {
  return entry<RowValidation>().readValidationBit(bit, value);
}

}  // namespace vorn

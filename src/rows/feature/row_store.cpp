/*
 * Runs the storing, deleting and re-reading of a row. StoreNew, StoreRow and the two class-call
 * variants differ in their checks and notifications, but all go through store, which notifies,
 * writes with WriteToTable and finishes in OnStored. OnStored notes the workspace's rollback
 * count, and RequireStoredValues compares it before a later store to find out whether the earlier
 * one was undone. When a row must be read again, takeOver merges the table's values into the slots
 * without losing unsaved changes. The record, RowChanges and ShapeChanges hold most of the state
 * that these steps share.
 */
#include "rows/feature/row_store.h"

#include <map>
#include <vector>

#include <vorn/atomic_changes.h>
#include <vorn/collections.h>
#include <vorn/row_owner.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "core/schema/field_in_row.h"
#include "core/tables/searches.h"
#include "core/workspace/atomic_change.h"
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
  // Each failed question answers false, so notifications are left out only if every call succeeds
  // and the topology asks for it.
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
  // A missing workspace is an error, whereas a workspace without set edits gives S_OK and a null
  // `edit`, which the callers treat as nothing to do.
  if (!workspace) return E_FAIL;
  edit = query<IWorkspaceSetEdit>(workspace);
  return S_OK;
}

}  // namespace

// Sends the notifications, then writes the row. The table groups the notifications between OpenBracket and
// CloseBracket. OpenBracket returns S_FALSE if a bracket is open already; that one is left open.
template <class Notify>
HRESULT RowStore::store(Notify&& notify) noexcept {
  // Event handlers may store further rows, whose handlers store again. The nesting count ends such
  // a chain with an error.
  const Nesting nesting(Nesting::Events);
  if (failed(nesting.check())) return refuse<IRowEvents>(E_FAIL, u"The events of stored rows store rows without end.");
  RETURN_IF_FAILED(requireNotDeleted());
  // The controlling object is asked, so a host that aggregates the row can supply its own event
  // handling.
  const auto events = query<IRowEvents>(entry<Feature>().controlling());
  if (!events) return refuse<IRowEvents>(error::FeatureInterfaceMissing);
  const bool hasSharedShape = entry<ShapeChanges>().hasSharedShape();
  const auto table = query<IClassRowNotify>(record().owner());
  // A table without IClassRowNotify is treated like an open bracket: S_FALSE counts as success, so
  // `notify` runs with a null table and nothing is closed. If OpenBracket fails, `notify` is not
  // called.
  const HRESULT opened = table ? table->OpenBracket(row()) : S_FALSE;
  HRESULT result = succeeded(opened) ? notify(events.get(), table.get()) : opened;
  if (succeeded(opened) && opened != S_FALSE) {
    // A bracket opened here is closed even if a notification failed, and the first error is the
    // one returned.
    const HRESULT closed = table->CloseBracket(row());
    if (succeeded(result)) result = closed;
  }
  // Any error up to this point prevents the write, so a handler can veto the store.
  RETURN_IF_FAILED(result);
  RETURN_IF_FAILED(WriteToTable());
  // The table and its listeners may have got the shape, but a loader goes on to put it into the next feature.
  if (hasSharedShape) entry<ShapeChanges>().setShapeShared(true);
  return OnStored();
}

HRESULT RowStore::StoreNew() noexcept {
  const bool wasNew = record().isNew();
  record().setNew(false);  // a hook may call Store, which must not recurse into StoreNew
  const HRESULT stored = store([&](IRowEvents* events, IClassRowNotify* table) {
    // The row's own event comes before the table's, so the table sees what the handler filled in.
    RETURN_IF_FAILED(events->OnNew());
    return table ? table->OnCreating(row()) : S_OK;
  });
  // The earlier flag is restored rather than set to true, because the method can also be called
  // for a row that was not marked as new.
  if (failed(stored)) record().setNew(wasNew);  // the next Store retries the insert
  return stored;
}

HRESULT RowStore::StoreRow(VARIANT_BOOL skipChangeNotices) noexcept {
  // A cursor will put its next record into a recycled row object, so storing one is refused while
  // the table is being edited.
  if (record().isRecycled() && MerivalUtil::isBeingEdited(record().owner().get()))
    return refuse<IRowEvents>(error::RecycledRow);
  RETURN_IF_FAILED(RequireStoredValues());
  return store([&](IRowEvents* events, IClassRowNotify* table) {
    // Skipping drops both notifications, but the bracket and the write still take place.
    if (skipChangeNotices) return S_OK;
    RETURN_IF_FAILED(events->OnChanged());
    // The topology's setting silences only the table's OnStoring. OnChanged has been sent by then.
    return table && !skipsChangeNotices(record().owner().get()) ? table->OnStoring(row()) : S_OK;
  });
}

template <class Call>
HRESULT RowStore::storeWithClassCall(Call&& call) noexcept {
  // The stored values are checked before any event is sent, as in StoreRow, but recycled rows are
  // not refused here.
  RETURN_IF_FAILED(RequireStoredValues());
  return store([&](IRowEvents* events, IClassRowNotify*) {
    RETURN_IF_FAILED(events->OnChanged());
    // The class call replaces OnStoring and goes to another interface than the bracket does. A
    // table without IClassObjectStore just gets no call.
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
  // If WriteRow itself fails, its error is returned and the unsaved changes stay in the row.
  if (const auto table = query<IClassRowWrite>(record().owner())) return table->WriteRow(row());
  // The row objects of a table in memory are its rows, so a refused change must not stay in them.
  if (record().owner()) entry<RowChanges>().revertUnsaved();
  return refuse<IRow>(E_FAIL, u"The rows of this table cannot be stored, because it lacks IClassRowWrite.");
}

HRESULT RowStore::OnStored() noexcept {
  record().setNew(false);
  // RequireStoredValues needs to know what was stored. A shape that was changed in place is not marked yet.
  if (entry<ShapeChanges>().hasChanged()) static_cast<void>(entry<ShapeChanges>().TrackShapeChange(VARIANT_TRUE));
  static_cast<void>(guard([&] { rollbacks_ = rollbacksOf(workspaceOfTable(record().owner().get()).get()); }));
  // The unsaved objects must be copied while the fields are still marked, so this comes before
  // markAllUnchanged.
  entry<RowChanges>().copyUnsavedObjects();
  entry<RowChanges>().markAllUnchanged();
  if (const auto held = entry<FeatureShape>().heldShape()) {
    static_cast<void>(entry<ShapeChanges>().cacheExtent(held.get()));
    // Without this reset, the shape just stored would still count as changed in place.
    resetChangeMark(held.get());
    entry<ShapeChanges>().lend();
  }
  return S_OK;
}

HRESULT RowStore::get_IsNew(VARIANT_BOOL* isNew) noexcept { return answer(isNew, record().isNew()); }

// --- Rows that were changed since they were read ---------------------------------------------------------

HRESULT RowStore::requireNotDeleted() noexcept {
  if (!record().isDeleted()) return S_OK;
  // The deletion may have been undone in the workspace. If the row with ObjectID 7 is found again,
  // takeOver clears the mark and the caller may go on. If it is not found, the mark stays and the
  // row is refused.
  if (record().oidSlot() && query<IClassRowWrite>(record().owner()))
    RETURN_IF_FAILED(attempt<IRow>([&] { readAgain(); }));
  return record().isDeleted() ? refuse<IRowBuffer>(error::FeatureDeleted) : S_OK;
}

HRESULT RowStore::RequireStoredValues() noexcept {
  const auto& table = record().owner();
  // There is nothing to compare for a new row, for a row object that has not stored anything, or
  // for a row that cannot be looked up by its ObjectID.
  if (record().isNew() || !entry<RowChanges>().hasStored() || !record().oidSlot() || !query<IClassRowWrite>(table))
    return S_OK;
  return attempt<IRow>([&] {
    // A workspace that does not count its rollbacks may have taken back any Store, so the values are always compared.
    const auto counter = query<IWorkspaceAtomicChanges>(workspaceOfTable(table.get()));
    // An equal count means no rollback since the last store, which saves a read. Stored at count
    // 4, the row passes while the count is 4. At 5 it is read and compared, on each call until the
    // next store, because only OnStored updates rollbacks_.
    if (counter && ask(*counter, &IWorkspaceAtomicChanges::get_Rollbacks) == rollbacks_) return;
    Ref<IRow> stored;
    check(table->GetRow(record().oid(), stored.out()));
    if (!entry<RowChanges>().isStillStoredIn(*stored))
      throw Failure(error::RowNotFound, u"What was stored was taken back. Read the row again." + record().rowText());
  });
}

HRESULT RowStore::StartNextRecord() noexcept {
  // Unlike ClearValues, this leaves the slot values alone and forgets only what was noted about
  // the previous record.
  entry<RowChanges>().clearOriginalValues();
  entry<ShapeChanges>().forgetShape();
  RETURN_IF_FAILED(record().ClearDeleted());
  return entry<FieldChangeStates>().ResetFieldChangeStates();
}

HRESULT RowStore::PeekValue(int32_t index, VARIANT* value) noexcept {
  // A host that aggregates the row may supply other values.
  const auto outer = query<IRowBuffer>(entry<Feature>().controlling());
  // The comparison with row() keeps a row without such a host from being asked through its own
  // public interface.
  if (outer && outer.get() != row()) return outer->get_Value(index, value);
  return entry<ValueAccess>().readValue(index, value, false);
}

HRESULT RowStore::renewObjectId() noexcept {
  if (!record().owner()) return E_FAIL;
  return attempt<IRow>([&] {
    // The row is created only for the ObjectID that the table gives it, and is released without
    // being stored.
    const Ref<IRow> unused = ask(*record().owner(), &ITable::CreateRow);
    check(entry<Feature>().PutOID64(ask(*unused, &IRow::get_OID)));
  });
}

Ref<IRow> RowStore::readStored() {
  Ref<IRow> stored;
  // These two outcomes give null. Any other failure is thrown, so callers do not mistake a broken
  // connection for a missing row.
  const auto isIgnored = [](HRESULT result) { return result == error::RowNotFound || isUnsupported(result); };
  const HRESULT found =
      keepingErrorInfo([&] { return record().owner()->GetRow(record().oid(), stored.out()); }, isIgnored);
  if (isIgnored(found)) return nullptr;
  check(found);
  return stored;
}

void RowStore::readAgain() {
  if (const Ref<IRow> stored = readStored()) takeOver(*stored);  // otherwise, the table refuses whatever comes next
}

void RowStore::readAgainForEdit(std::span<Feature* const> rows) {
  // Several row objects may hold the same ObjectID, hence a multimap.
  std::multimap<int64_t, Feature*> byId;
  for (Feature* const row : rows) {
    const RowRecord& record = *row;
    if (record.isNew() || !record.oidSlot()) continue;
    byId.emplace(record.oid(), row);
  }
  // A single row is read directly below, without a query.
  if (byId.size() > 1) {
    std::vector<int64_t> ids;
    // The map is sorted by ObjectID, so duplicates are neighbors: 3, 3, 8 gives 3, 8.
    for (const auto& [id, row] : byId)
      if (ids.empty() || ids.back() != id) ids.push_back(id);
    const Ref<ITable>& table = rows.front()->owner();
    const Variant array = selections::idArrayOf(ids);
    Ref<ICursor> cursor;
    const HRESULT opened =
        keepingErrorInfo([&] { return table->GetRows(array, VARIANT_FALSE, cursor.out()); }, isUnsupported);
    // A table that cannot read a set of rows falls through to the loop at the end, while other
    // failures are thrown.
    if (!isUnsupported(opened)) {
      check(opened);
      Ref<IRow> stored;
      bool isRow = fetchRow(*cursor, stored);
      // The first row decides for the whole cursor. An empty result counts as having ids, so there
      // is no second attempt row by row.
      const bool hasIds = !isRow || ask(*stored, &IRow::get_HasOID);  // the table's query definition may leave them out
      for (; hasIds && isRow; isRow = fetchRow(*cursor, stored)) {
        const auto [first, last] = byId.equal_range(selections::objectIdOf(*stored));
        for (auto row = first; row != last; ++row) row->second->takeOver(*stored);
      }
      // Rows that the cursor did not return keep their values and their deletion mark.
      if (hasIds) return;
    }
  }
  for (const auto& [id, row] : byId) row->readAgain();
}

// Takes over the stored values, except where this row object has unsaved changes.
void RowStore::takeOver(IRow& stored) {
  RowRecord& record = this->record();
  auto& changes = entry<RowChanges>();
  const int32_t shapeField = entry<FeatureShape>().fieldIndex();
  const bool hasNewShape = entry<ShapeChanges>().hasChanged();  // also if it was changed in place
  const uint32_t checksum = entry<ShapeChanges>().checksumIn(stored);
  const RowPeek given(stored);  // other clients may hold it
  for (int32_t index = 0; index < record.fieldCount(); ++index) {
    RowValueSlot* slot = record.slotOf(index);
    // The stored row may arrange its fields differently, so the index is translated. The ObjectID
    // is left out, because it was the key for finding the row.
    const int32_t field = slot && slot != record.oidSlot() ? indexInRow(stored, *record.fields(), index) : -1;
    if (field < 0) continue;  // it was not fetched, or deleted
    const bool isUnsaved = changes.isUnsaved(index), isChangedInPlace = hasNewShape && !isUnsaved;
    // Equal checksums other than 0 mean that the slot already has this shape, so it need not be
    // read. A checksum of 0 proves nothing.
    const bool isKnown = checksum && checksum == slot->checksum && slot->value.vt == VT_UNKNOWN;
    if (index == shapeField && (isKnown || isChangedInPlace)) continue;
    Variant value = given.value(field);
    if (value.vt == VT_EMPTY) continue;  // the table's query definition leaves the field out
    // The shape is copied because other clients may hold the stored row and change its shape in
    // place.
    if (index == shapeField) value = shapeLike(ownCopy(value), slot->value);
    if (isUnsaved) {
      // The unsaved value stays in the slot and only its original moves on. If 10 was read, 12
      // written here and the table now has 11, the slot keeps 12 and the original becomes 11.
      changes.replaceOriginal(index, std::move(value));
    } else if (!equalValues(value, slot->value)) {
      // What was derived from the old shape must be dropped before its value leaves the slot.
      if (index == shapeField) entry<ShapeChanges>().forgetShape();
      // After the swap, `value` owns the old content and frees it at the end of this pass.
      std::swap(slot->value, static_cast<VARIANT&>(value));
    }
  }
  if (checksum) record.slotOf(shapeField)->checksum = checksum;
  changes.onReadAgain();
  // The row was found in the table, so an earlier deletion mark no longer holds.
  check(record.ClearDeleted());
}

// --- Deleting --------------------------------------------------------------------------------------

HRESULT RowStore::DeleteRow() noexcept {
  if (!record().owner()) return E_FAIL;
  RETURN_IF_FAILED(requireNotDeleted());
  Ref<ISet> rows;
  RETURN_IF_FAILED(create(CLSID_Set, rows));
  // DeleteSet takes a set, so the row is passed as a set of one.
  RETURN_IF_FAILED(rows->Add(row()));
  const auto table = query<ITableWrite>(record().owner());
  if (!table) return refuse<IRow>(E_FAIL, u"The rows of this table cannot be deleted, because it lacks ITableWrite.");
  RETURN_IF_FAILED(table->DeleteSet(rows.get()));
  // The mark is set only after the table has succeeded, so a failed deletion leaves the row
  // usable.
  return MarkDeleted();
}

HRESULT RowStore::DeleteFromTable() noexcept {
  if (!record().owner() || failed(requireNotDeleted())) return E_FAIL;
  // Without IClassRowWrite the row is only marked, whereas DeleteRow refuses a table that lacks
  // its interface.
  if (const auto table = query<IClassRowWrite>(record().owner())) RETURN_IF_FAILED(table->DeleteRow(row()));
  return MarkDeleted();
}

HRESULT RowStore::MarkDeleted() noexcept {
  record().markDeleted();
  return S_OK;
}

// --- Set edits ---------------------------------------------------------------------------------------

HRESULT RowStore::BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept {
  // The answer is false from the start, so a workspace without set edits reports success with
  // nothing started.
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
// The unnamed number is accepted for the interface and has no effect on the comparison.
HRESULT RowStore::ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t, VARIANT_BOOL* same,
                                    VARIANT_BOOL* equal) noexcept {
  return entry<RowCompare>().compareValues(other, ignoredFields, same, equal);
}

HRESULT RowStore::AddPool(IObjectCache* pool) noexcept { return entry<RowPools>().AddPool(pool); }
HRESULT RowStore::RemovePool(IObjectCache* pool) noexcept { return entry<RowPools>().RemovePool(pool); }

// The flag accessors pass 1, 2 or 4 as `bit`. The state is kept in RowValidation, not here.
HRESULT RowStore::putStatusBit(int16_t bit, VARIANT_BOOL value) noexcept {
  return entry<RowValidation>().writeValidationBit(bit, value);
}
HRESULT RowStore::getStatusBit(int16_t bit, VARIANT_BOOL* value) noexcept {
  return entry<RowValidation>().readValidationBit(bit, value);
}

}  // namespace vorn

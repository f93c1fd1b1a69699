/*
 * Carries out a client's calls on an edit session by passing them to the session's PendingEdits:
 * saving or discarding, grouping edits into operations, undoing them, and changing single rows.
 * Methods that need the edits use edits(); those that only ask or end something use peekEdits() or
 * keptEdits(), which may be null and then mean that there is nothing to do. An owner can instead
 * run a step in two parts, BeginStep and then EndStep, around a commit of its own. After an undo
 * or redo, the lists of affected rows can be read until the report is cleared.
 */
#include <vorn/errors.h>
#include <vorn/system_tables.h>
#include <vorn/table_naming.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "core/workspace/own_transaction.h"
#include "core/workspace/transacted_change.h"
#include "core/workspace/workspaces.h"
#include "editing/session/edit_session.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// Throws E_FAIL if the transaction cannot be started.
OwnTransaction startTransaction(IUnknown* workspace) {
  // StopEditing gets here before beginStep, so no record and no row of the table has been written
  // yet and the message holds.
  try {
    return OwnTransaction(workspace);
  } catch (const Failure&) {
    throwCalleeFailure(chainError<IEditSession>(E_FAIL, u"The edits are still pending."));
  }
}

}  // namespace

HRESULT SessionEditing::SetTable(ITable* table) noexcept {
  if (!table) return refuse<IEditSession>(E_INVALIDARG);
  return attempt<IEditSession>([&] { session().bind(*table); });
}

HRESULT SessionEditing::StartEditing() noexcept {
  return attempt<IEditSession>([&] { edits(); });
}

HRESULT SessionEditing::StopEditing(VARIANT_BOOL save) noexcept {
  if (!session().peekEdits()) return S_OK;
  return attempt<IEditSession>([&]() -> HRESULT {
    const SharedEdits pending = edits();
    bool isComplete = true;
    if (pending->delta().open() && pending->delta().tryToLock()) {
      // If the records are in another workspace, they are deleted only once the table is written.
      TransactedChange records(
          pending->delta().workspace() == pending->table().workspace ? nullptr : pending->delta().workspace());
      OwnTransaction transaction = startTransaction(pending->table().workspace);
      // The step runs in any case, but the client gets S_FALSE if the transaction is not the
      // session's own or, for a discard, if the user may not delete rows.
      isComplete = transaction.isOwn() && (save || pending->table().canDelete);
      // If this throws, neither the commits nor forget are reached, so the session still has its
      // edits.
      pending->beginStep(save ? vornEditStepSave : vornEditStepDiscard);
      // The table comes first: if the second commit fails after a save, records are left over
      // whose edits the table already has. In the reverse order, a failure could lose the edits.
      transaction.commit();
      records.commit();
    }
    pending->forget();
    return isComplete ? S_OK : S_FALSE;
  });
}

// --- Operations ----------------------------------------------------------------------------------

HRESULT SessionEditing::StartEditOperation() noexcept {
  return attempt<IEditSession>([&]() -> HRESULT {
    PendingEdits* const kept = session().keptEdits();
    PendingEdits& pending = kept ? *kept : *edits();
    // Operations do not nest; the open one simply goes on.
    if (pending.history().isInOperation()) return S_FALSE;
    pending.startOperation();
    return S_OK;
  });
}

HRESULT SessionEditing::StopEditOperation() noexcept {
  PendingEdits* const pending = session().keptEdits();
  if (!pending || !pending->history().isInOperation()) return S_FALSE;
  pending->stopOperation();
  return S_OK;
}

HRESULT SessionEditing::AbortEditOperation() noexcept {
  PendingEdits* const pending = session().peekEdits();
  if (!pending || !pending->history().isInOperation()) return S_FALSE;
  // The result of step is dropped, so aborting an operation without edits gives S_OK too.
  return attempt<IEditSession>([&] { pending->step(vornEditStepAbort); });
}

HRESULT SessionEditing::undoOrRedo(vornEditStep step) noexcept {
  // An open operation has to be stopped or aborted first. After that, S_FALSE means that there was
  // no operation to step over, or an empty one.
  RETURN_IF_FAILED(CheckNoEditOperation());
  return attempt<IEditSession>([&] { return edits()->step(step) ? S_OK : S_FALSE; });
}
HRESULT SessionEditing::UndoEditOperation() noexcept { return undoOrRedo(vornEditStepUndo); }
HRESULT SessionEditing::RedoEditOperation() noexcept { return undoOrRedo(vornEditStepRedo); }

HRESULT SessionEditing::HasUndos(VARIANT_BOOL* has) noexcept {
  const PendingEdits* const pending = session().peekEdits();
  return answer(has, pending && pending->history().hasUndos());
}
HRESULT SessionEditing::HasRedos(VARIANT_BOOL* has) noexcept {
  const PendingEdits* const pending = session().peekEdits();
  return answer(has, pending && pending->history().hasRedos());
}

HRESULT SessionEditing::CheckNoEditOperation() noexcept {
  const PendingEdits* const pending = session().peekEdits();
  if (!pending || !pending->history().isInOperation()) return S_OK;
  return refuse<IEditSession>(E_FAIL, u"An edit operation is open.");
}

// --- Single rows ---------------------------------------------------------------------------------

HRESULT SessionEditing::store(IRowBuffer* row, VARIANT* oid, ICursor* base, bool keepsGlobalId,
                              ICursor* delta) noexcept {
  if (!row) return E_POINTER;
  return attempt<IEditSession>([&] {
    Variant id;
    // The id goes to a local variable first, so the client's VARIANT is not touched if storing
    // fails.
    edits()->storeRow(*row, id, base, keepsGlobalId, delta);
    if (oid) *oid = id.detach();
  });
}
HRESULT SessionEditing::StoreRow(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept {
  return store(row, oid, base, false, delta);
}
// Differs from StoreRow only in passing true for keepsGlobalId.
HRESULT SessionEditing::StoreRowImpl(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept {
  return store(row, oid, base, true, delta);
}

HRESULT SessionEditing::RecordRowForUndo(IRowBuffer* deltaRow) noexcept {
  const auto row = query<IRow>(deltaRow);
  // A buffer that is not an IRow cannot be a record, and is refused here.
  if (!row) return E_POINTER;
  return attempt<IEditSession>([&] { edits()->remember(*row); });
}

namespace {

// Finds the record of an existing row, or leaves it null if the row has none. Returns the row's ObjectID. Throws
// RowNotFound for a deleted row.
int64_t findRecordToEdit(PendingEdits& pending, IRowBuffer& row, Ref<IRow>& record) {
  const int32_t oidField = pending.table().indexIn(row, pending.table().oidField);
  const std::optional<int64_t> id = oidField < 0 ? std::nullopt : wholeNumberOf(valueAt(row, oidField));
  if (!id) throw Failure(error::RowNotFound, u"The row has no ObjectID.");
  // Comes before the lookup because it creates the delta table if necessary, and keeps other
  // sessions from changing the record once it is found. A row without an ObjectID has failed by
  // now, without asking for the lock.
  pending.startEditing();
  record = pending.findRecord(*id);
  if (record && pending.delta().isDeleted(*record)) throwRowNotFound(pending.table().name.view(), *id);
  return *id;
}

}  // namespace

HRESULT SessionEditing::InsertDeltaUpdate(IRowBuffer* row, IRowBuffer* fallback, ICursor* delta) noexcept {
  if (!row) return E_POINTER;
  return attempt<IEditSession>([&] {
    PendingEdits& pending = *edits();
    requirePrivilege(pending.table().canUpdate);
    pending.requireShapeAccess(*row);
    Ref<IRow> record;
    const int64_t id = findRecordToEdit(pending, *row, record);
    // For ObjectID 7, an existing record is updated in place. If 7 is only stored, updateStored
    // makes the record with the new values. If it is neither, the client gets RowNotFound.
    if (record)
      pending.update(*record, *row, fallback);
    else if (!pending.updateStored(id, *row, fallback, delta))
      throwRowNotFound(pending.table().name.view(), id);
  });
}

HRESULT SessionEditing::InsertDeltaCopy(IRowBuffer* row, ICursor* delta) noexcept {
  if (!row) return E_POINTER;
  return attempt<IEditSession>([&] {
    PendingEdits& pending = *edits();
    requirePrivilege(pending.table().canDelete);
    Ref<IRow> record;
    const int64_t id = findRecordToEdit(pending, *row, record);
    // A deletion is a flag in the record, so a row that is only stored needs a record first. It
    // stays null if there is no stored row either.
    if (!record) record = pending.findOrMakeRecord(id, delta);
    if (!record) throwRowNotFound(pending.table().name.view(), id);
    pending.remove(*record);
  });
}

HRESULT SessionEditing::CreateSearchCursor(int32_t which, IQueryFilter* filter, VARIANT_BOOL recycling,
                                           ICursor** cursor) noexcept {
  return produce<IEditSession>(
      cursor, [&] { return make<EditSearchCursor, ICursor>(edits(), filter, recycling != VARIANT_FALSE, which); });
}

// --- Tables --------------------------------------------------------------------------------------

HRESULT SessionEditing::ExcludeReplicaChangeIDs(IFIDSet* ids) noexcept {
  if (!ids) return E_POINTER;
  return attempt<IEditSession>([&] {
    IWorkspace* const workspace = edits()->table().workspace;
    BString name(c_tnReplicaChanges);
    // A workspace that can name its system tables may use another name than the default one.
    if (const auto naming = query<IWorkspaceTableNaming>(workspace))
      check(naming->GetSystemTableName(BString(c_tnReplicaChanges), name.out()));
    const auto changes = openTableIn(workspace, name);
    Ref<ICursor> cursor;
    int32_t field = -1;
    check(changes->FindField(BString(c_fnReplicaChangesOID), &field));
    // Only rows with state 0 are taken out of the set. If it holds 3, 4 and 5, and the table lists
    // 4 with state 0 and 5 with state 1, then 3 and 5 remain.
    const std::u16string unsent = c_fnReplicaChangesState + std::u16string(u" = 0");
    check(changes->Search(newFilter(c_fnReplicaChangesOID, unsent).get(), VARIANT_FALSE, cursor.out()));
    for (Ref<IRow> row; fetchRow(*cursor, row);)
      if (const auto number = wholeNumberOf(valueAt(*row, field))) check(ids->Delete(*number));
  });
}

HRESULT SessionEditing::DeleteDeltaTable() noexcept {
  return attempt<IEditSession>([&] { return edits()->drop() ? S_OK : S_FALSE; });
}

// --- Owned sessions ------------------------------------------------------------------------------

HRESULT OwnedSession::BeginStep(vornEditStep step) noexcept {
  return attempt<IOwnedEditSession>([&] {
    // The kept object is used directly only if the step changes no rows. Otherwise, or if there is
    // none, the step goes through edits().
    PendingEdits* const kept = session().keptEdits();
    (kept && !kept->changesRows(step) ? *kept : *edits()).beginStep(step);
  });
}
HRESULT OwnedSession::EndStep(VARIANT_BOOL isCommitted) noexcept {
  if (PendingEdits* const pending = session().keptEdits()) pending->endStep(isCommitted != VARIANT_FALSE);
  return S_OK;
}
HRESULT OwnedSession::ReleaseTable() noexcept {
  session().releaseTable();
  return S_OK;
}
HRESULT OwnedSession::ForgetOperations(int32_t first) noexcept {
  // The parameter of forgetOperations is a size_t, in which -1 would become the largest value.
  if (first < 0) return E_INVALIDARG;
  if (PendingEdits* const pending = session().keptEdits()) pending->forgetOperations(first);
  return S_OK;
}
HRESULT OwnedSession::ChangesRows(vornEditStep step, VARIANT_BOOL* changes) noexcept {
  PendingEdits* const pending = session().keptEdits();
  return answer(changes, pending && pending->changesRows(step));
}

// --- The last undo or redo -------------------------------------------------------------------------

namespace {

using ReportList = std::vector<int64_t> UndoneRows::*;

// Returns an empty list if there is no report.
std::span<const int64_t> listOf(const PendingEdits* pending, ReportList list) noexcept {
  if (!pending || !pending->lastReport()) return {};
  // The star applies before the member pointer: it opens the optional, and then the list is
  // picked. The span points into the report, so it must be used before the report changes.
  return *pending->lastReport().*list;
}
HRESULT copyList(std::span<const int64_t> list, int64_t count, int64_t* ids) noexcept {
  if (!ids) return E_POINTER;
  // The client has to ask for the count first and pass exactly that. For a list of 3 ids, a count
  // of 5 is refused and nothing is copied. Without a report, only 0 is accepted.
  if (count != std::ssize(list))
    return refuse<ILastUndoRedoInfo>(E_INVALIDARG, u"The count differs from the length of the list.");
  std::ranges::copy(list, ids);
  return S_OK;
}

}  // namespace

HRESULT SessionUndoReport::get_HasInfo(VARIANT_BOOL* has) noexcept {
  const PendingEdits* const pending = session().peekEdits();
  // Tells a missing report from one with empty lists, as the counts are 0 for both.
  return answer(has, pending && pending->lastReport());
}
HRESULT SessionUndoReport::get_FirstIDCount(int64_t* count) noexcept {
  // The first ids are those of the removed rows, the second ids those of the restored ones.
  return answer(count, std::ssize(listOf(session().peekEdits(), &UndoneRows::removed)));
}
HRESULT SessionUndoReport::GetFirstIDs(int64_t count, int64_t* ids) noexcept {
  return copyList(listOf(session().peekEdits(), &UndoneRows::removed), count, ids);
}
HRESULT SessionUndoReport::get_SecondIDCount(int64_t* count) noexcept {
  return answer(count, std::ssize(listOf(session().peekEdits(), &UndoneRows::restored)));
}
HRESULT SessionUndoReport::GetSecondIDs(int64_t count, int64_t* ids) noexcept {
  return copyList(listOf(session().peekEdits(), &UndoneRows::restored), count, ids);
}

}  // namespace vorn

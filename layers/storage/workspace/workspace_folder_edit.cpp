#include "storage/workspace/workspace_folder_edit.h"

#include <set>
#include <utility>

#include "core/workspace/edit_steps.h"
#include "platform/or_throw.h"
#include "storage/schema/delta_tables.h"
#include "storage/table/table.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// The lock of the workspace's editor. No table has this id.
constexpr int32_t kEditLock = 0;

// Returns null if the table was dropped.
Ref<Table> openIfPresent(Workspace& workspace, int32_t id) {
  const auto listed = findClass(workspace.connection(), id);
  try {
    return listed ? workspace.openTable(listed->name) : nullptr;
  } catch (const Failure& failure) {
    if (failure.result != error::TableNotFound) throw;
    return nullptr;
  }
}

// The engine's tables, views and the delta tables themselves are read and written directly.
bool canHaveSession(const TableSchema& table) {
  return !table.isView && !isSystemTable(table.name) && !isDeltaTable(table);
}

}  // namespace

// --- The sessions --------------------------------------------------------------------------------

void WorkspaceFolderEdit::start(EditedTable& edited) {
  edited.session = createOrThrow<IEditSession>(CLSID_EditSession);
  check(edited.session->SetTable(edited.table));
  // Fails if the delta table cannot be used.
  Ref<IPropertySet> none;
  check(queryOrThrow<IEditSessionChanges>(edited.session)
            ->GetChanges(vornEditDataChangesSession, VARIANT_FALSE, VARIANT_FALSE, VARIANT_FALSE, none.out()));
  for (int i = 0; i < operations_; ++i) {
    check(edited.session->StartEditOperation());
    check(edited.session->StopEditOperation());
  }
  for (int i = operations_; i > done_; --i) check(edited.session->UndoEditOperation());
  if (state_ == State::InOperation) check(edited.session->StartEditOperation());
}

WorkspaceFolderEdit::EditedTable& WorkspaceFolderEdit::editedTable(Table& table) {
  const auto [entry, isNew] = tables_.try_emplace(table.schema()->id);
  EditedTable& edited = entry->second;
  if (edited.table == &table || edited.refusal != S_OK) return edited;

  edited.table = &table;  // set first, because the session asks whether the table is being edited
  const HRESULT bound = attempt<IWorkspaceEdit>([&, isNew = isNew] {
    if (isNew) return start(edited);
    check(edited.session->SetTable(&table));
  });
  if (succeeded(bound)) return edited;
  edited.table = nullptr;
  // Another table has the name of the delta table, or the pending edits no longer fit the table's fields.
  if (bound == error::TableExists || bound == error::FieldError) {
    static_cast<void>(SetErrorInfo(0, nullptr));  // the table can still be read
    edited.session = nullptr;
    edited.refusal = bound;
    return edited;
  }
  if (isNew) tables_.erase(entry);
  throwCalleeFailure(bound);
}

IEditSession* WorkspaceFolderEdit::findSession(Table& table) {
  const auto mayHaveSession = [&] {
    const TableSchema& schema = *table.schema();
    return schema.id >= 0 && schema.key >= 0 && canHaveSession(schema);
  };
  if (!isEditingTables() || !mayHaveSession()) return nullptr;
  // Throws for a dropped table: its session would use the pending edits of a new table with its name.
  table.currentSchema();
  return editedTable(table).session.get();
}

IEditSession* WorkspaceFolderEdit::requireSession(Table& table) {
  IEditSession* const session = findSession(table);
  const TableSchema& schema = *table.schema();
  // The session that edits a delta table holds its schema lock.
  if (!session && isDeltaTable(schema) && !table.schemaLock().isHeld())
    throw Failure(error::LockRefused, schema.name + u" can be changed only by edit sessions.");
  if (session || !isEditingTables() || !canHaveSession(schema)) return session;
  if (schema.id < 0) throw Failure(error::ClassNotRegistered, schema.name);
  if (schema.key < 0) throw Failure(error::NoOidField, schema.name);
  tables_.erase(schema.id);  // the reason may be gone
  const EditedTable& edited = editedTable(table);
  if (edited.session) return edited.session.get();
  throw Failure(edited.refusal, schema.name + u" cannot be edited because of " + schema.name + kDeltaSuffix);
}

void WorkspaceFolderEdit::releaseSession(Table& table) noexcept {
  const auto edited = tables_.find(table.schema()->id);
  if (edited == tables_.end() || edited->second.table != &table) return;
  static_cast<void>(query<IOwnedEditSession>(edited->second.session)->ReleaseTable());
  edited->second.table = nullptr;
}

// Opens the tables whose rows the step may change.
std::vector<Ref<Table>> WorkspaceFolderEdit::openChangedTables(vornEditStep step) {
  std::set<int32_t> ids;
  for (const auto& [id, edited] : tables_) {
    VARIANT_BOOL changes = VARIANT_FALSE;
    if (edited.session) check(queryOrThrow<IOwnedEditSession>(edited.session)->ChangesRows(step, &changes));
    if (changes) ids.insert(id);
  }
  // A process that ended without stopping its edit session has left edits in the delta tables.
  if (isEndOfSession(step)) ids.merge(classesWithPendingEdits(connection()));
  std::vector<Ref<Table>> open;
  for (const int32_t id : ids) {
    const Ref<Table> table = openIfPresent(workspace(), id);
    if (table && findSession(*table))
      open.push_back(table);
    else
      tables_.erase(id);
  }
  return open;
}

HRESULT WorkspaceSyntaxOption::get_Option(VARIANT_BOOL* option) noexcept {
  return answer(option, workspace().isEditingTables());
}

// --- Steps ---------------------------------------------------------------------------------------

// Takes the step in all sessions, or in none if it fails.
void WorkspaceFolderEdit::take(vornEditStep step) {
  const std::vector<Ref<Table>> tables = openChangedTables(step);  // stay open until the end of the step
  std::vector<Ref<IOwnedEditSession>> sessions;
  for (const auto& [id, edited] : tables_)
    if (edited.session) sessions.push_back(queryOrThrow<IOwnedEditSession>(edited.session));
  const auto end = [&](bool isCommitted) {
    isApplying_ = false;
    for (const auto& session : sessions) static_cast<void>(session->EndStep(flag(isCommitted)));
  };
  try {
    isApplying_ = isEndOfSession(step);
    using enum Connection::Change::Purpose;
    Connection::Change change(connection(), isApplying_ ? Write : Provisional);
    for (const auto& session : sessions) check(session->BeginStep(step));
    change.commit();
  } catch (...) {
    end(false);
    throw;
  }
  end(true);
  if (step != vornEditStepSave) connection().history().countReversal();
  hasUndoReport_ = step == vornEditStepUndo || step == vornEditStepRedo;
}

void WorkspaceFolderEdit::require(State expected) {
  workspace().requireNoAtomicChange();
  requireEditState(state_, expected);
}

void WorkspaceFolderEdit::requireNoTransaction() {
  if (connection().inTransaction()) throw Failure(E_UNEXPECTED, u"A transaction is open.");
}

HRESULT WorkspaceFolderEdit::StartEditing() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::Closed);
    requireNoTransaction();
    connection().beforeWrite();  // throws if the workspace can only be read
    if (!lock_.acquire(connection().path(), kEditLock))
      throw Failure(error::LockRefused, u"Another user is editing the workspace.");
    state_ = State::Editing;
    ++sessions_;
    workspace().fire(&IWorkspaceEditEvents::OnStartEditing, VARIANT_TRUE);
  });
}

HRESULT WorkspaceFolderEdit::StopEditing(VARIANT_BOOL saveEdits) noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(saveEdits || state_ != State::InOperation ? State::Editing : State::InOperation);
    requireNoTransaction();
    take(saveEdits ? vornEditStepSave : vornEditStepDiscard);
    state_ = State::Closed;
    // Not clear(): a session may hold the last reference to its delta table, which looks for itself in tables_ when it
    // is destroyed.
    static_cast<void>(std::exchange(tables_, {}));
    operations_ = done_ = 0;
    lock_.release();
    workspace().fire(&IWorkspaceEditEvents::OnStopEditing, saveEdits);
  });
}

void WorkspaceFolderEdit::forgetRolledBackOperations() noexcept {
  for (const auto& [id, edited] : tables_)
    if (const auto session = query<IOwnedEditSession>(edited.session))
      static_cast<void>(session->ForgetOperations(firstInTransaction_));
}

void WorkspaceFolderEdit::abandonEdits() noexcept {
  if (!isEditingTables()) return;
  if (connection().inTransaction()) static_cast<void>(guard([&] { connection().abortTransaction(); }));
  static_cast<void>(StopEditing(VARIANT_FALSE));  // after a failure, the edits are pending in the next session
}

HRESULT WorkspaceFolderEdit::StartEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::Editing);
    for (const auto& [id, edited] : tables_)
      if (edited.session) check(edited.session->StartEditOperation());
    firstInTransaction_ = std::min(firstInTransaction_, done_);
    hasUndoReport_ = false;
    state_ = State::InOperation;
    workspace().fire(&IWorkspaceEditEvents::OnStartEditOperation);
  });
}

HRESULT WorkspaceFolderEdit::StopEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::InOperation);
    for (const auto& [id, edited] : tables_)
      if (edited.session) check(edited.session->StopEditOperation());
    operations_ = ++done_;
    state_ = State::Editing;
    workspace().fire(&IWorkspaceEditEvents::OnStopEditOperation);
  });
}

HRESULT WorkspaceFolderEdit::AbortEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::InOperation);
    take(vornEditStepAbort);
    state_ = State::Editing;
    workspace().fire(&IWorkspaceEditEvents::OnAbortEditOperation);
  });
}

HRESULT WorkspaceFolderEdit::undoOrRedo(vornEditStep step, HRESULT (IWorkspaceEditEvents::*event)() noexcept) noexcept {
  return attempt<IWorkspaceEdit>([&]() -> HRESULT {
    require(State::Editing);
    requireNoTransaction();  // its rollback would restore the edits, but not the position among the operations
    const bool isUndo = step == vornEditStepUndo;
    if (done_ == (isUndo ? 0 : operations_)) return S_FALSE;
    take(step);
    done_ += isUndo ? -1 : 1;
    workspace().fire(event);
    return S_OK;
  });
}
HRESULT WorkspaceFolderEdit::UndoEditOperation() noexcept {
  return undoOrRedo(vornEditStepUndo, &IWorkspaceEditEvents::OnUndoEditOperation);
}
HRESULT WorkspaceFolderEdit::RedoEditOperation() noexcept {
  return undoOrRedo(vornEditStepRedo, &IWorkspaceEditEvents::OnRedoEditOperation);
}

}  // namespace vorn::storage

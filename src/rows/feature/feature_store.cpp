// A row doesn't write itself: it tells its hooks and its table that it is about to be stored, then
// has the table write it. Deleting goes through the table as well.
#include <utility>

#include <vorn/collections.h>
#include <vorn/row_owner.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "rows/feature/feature.h"
#include "rows/feature/refusals.h"

namespace vorn {
namespace {

// A table that can't answer counts as not being edited.
bool isBeingEdited(ITable* table) noexcept {
  const auto edit = query<IDatasetEdit>(table);
  VARIANT_BOOL edited = VARIANT_FALSE;
  return edit && succeeded(edit->IsBeingEdited(&edited)) && edited;
}

// A class whose topology doesn't validate by events may want no notice of changed rows.
bool skipsChangeNotices(ITable* table) noexcept {
  // All three conditions must hold: the class is in a topology, its events don't validate, and the
  // topology itself wants no notices. Any failure on the way means false, so in doubt the notice
  // is given. `answer` is used again for each question.
  const auto filter = query<IClassStoreNoticeFilter>(table);
  VARIANT_BOOL answer = VARIANT_FALSE;
  if (!filter || failed(filter->get_IsInTopology(&answer)) || !answer) return false;
  if (failed(filter->get_EventsValidate(&answer)) || answer) return false;
  Ref<IUnknown> topology;
  if (failed(filter->get_Topology(topology.out()))) return false;
  const auto state = query<IStoreNoticeFilterState>(topology);
  return state && succeeded(state->get_SkipsChangeNotices(&answer)) && answer;
}

// Null in a workspace that edits row by row.
HRESULT findSetEdit(ITable* table, Ref<IWorkspaceSetEdit>& edit) noexcept {
  Ref<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(table)) RETURN_IF_FAILED(dataset->get_Workspace(workspace.out()));
  // No workspace is a failure, whereas a workspace without set editing is a success with a null
  // `edit`. The callers rely on that difference.
  if (!workspace) return E_FAIL;
  edit = query<IWorkspaceSetEdit>(workspace);
  return S_OK;
}

}  // namespace

// Everything a row goes through when it is stored hangs on isNew_: OnStored clears it, and
// StoreNew puts it back after a failure.
HRESULT Feature::Store() noexcept {
  static_cast<void>(SetErrorInfo(0, nullptr));  // what failed before has nothing to do with this row
  return isNew_ ? StoreNew() : StoreExisting();
}

// Gives notice of the row, then has it written. The table takes the notices between the opening and
// the closing of its bracket together; the bracket is closed before the row is written.
template <class Notices>
HRESULT Feature::store(Notices&& notices) noexcept {
  if (deleted_) return refuse<IRowBuffer>(error::FeatureDeleted);
  const auto events = query<IRowEvents>(controlling());
  if (!events) return refuse<IRowEvents>(error::FeatureInterfaceMissing);
  const auto table = query<IClassRowNotify>(owner_);
  // S_FALSE stands for a bracket that isn't open, either because the owner takes no notices or
  // because the table said so. The notices are still given then, but there is nothing to close.
  const HRESULT opened = table ? table->OpenBracket(row()) : S_FALSE;
  HRESULT result = succeeded(opened) ? notices(events.get(), table.get()) : opened;
  // An open bracket is closed even if a notice failed. The first failure is the one returned: the
  // result of closing counts only if the notices went well.
  if (succeeded(opened) && opened != S_FALSE) {
    const HRESULT closed = table->CloseBracket(row());
    if (succeeded(result)) result = closed;
  }
  // A hook or a table that refuses keeps the row from being written. OnStored runs only after a
  // successful write, and a failure from any of these steps is passed on with the row's text.
  if (succeeded(result)) result = WriteToTable();
  return succeeded(result) ? OnStored() : chainError<IRow>(result, rowText());
}

HRESULT Feature::StoreNew() noexcept {
  // With isNew_ cleared first, a Store called from OnNew takes the path of an existing row instead
  // of coming back here without end.
  const bool wasNew = std::exchange(isNew_, false);  // hooks may store the row themselves
  const HRESULT stored = store([&](IRowEvents* events, IClassRowNotify* table) {
    RETURN_IF_FAILED(events->OnNew());
    return table ? table->OnCreating(row()) : S_OK;
  });
  // The earlier value is restored rather than true, because this method can also be called on a
  // row that wasn't new.
  if (failed(stored)) isNew_ = wasNew;  // the table hasn't got it: the next store is the first again
  return stored;
}

HRESULT Feature::StoreRow(VARIANT_BOOL skipChangeNotices) noexcept {
  // A recycled row is refused only while its table is being edited; outside an edit session it
  // goes on like any other row.
  if (recycled_ && isBeingEdited(owner_.get())) return refuse<IRowEvents>(error::RecycledRow);
  return store([&](IRowEvents* events, IClassRowNotify* table) {
    // The caller's flag drops both notices, the row's own OnChanged and the table's OnStoring. The
    // topology's wish tested below drops only the table's. The row is written in each case.
    if (skipChangeNotices) return S_OK;
    RETURN_IF_FAILED(events->OnChanged());
    return table && !skipsChangeNotices(owner_.get()) ? table->OnStoring(row()) : S_OK;
  });
}

// Stores like StoreRow, but with one call to the class in the place of OnStoring and without the
// test for recycled rows. A class without IClassObjectStore is passed over, and the row is still
// written.
template <class Call>
HRESULT Feature::storeWithClassCall(Call&& call) noexcept {
  return store([&](IRowEvents* events, IClassRowNotify*) {
    RETURN_IF_FAILED(events->OnChanged());
    const auto table = query<IClassObjectStore>(owner_);
    return table ? call(table.get(), static_cast<IFeature*>(this)) : S_OK;
  });
}
HRESULT Feature::StoreWithClassCallA(void* argument) noexcept {
  return storeWithClassCall([&](auto* table, IObject* object) { return table->OnStoringA(object, argument); });
}
HRESULT Feature::StoreWithClassCallB(void* argument) noexcept {
  return storeWithClassCall([&](auto* table, IObject* object) { return table->OnStoringB(object, argument); });
}

// Writes with no notices before and no OnStored after. Code that calls this directly has to see to
// both itself.
HRESULT Feature::WriteToTable() noexcept {
  const auto table = query<IClassRowWrite>(owner_);
  return table ? table->WriteRow(row()) : E_FAIL;
}

// Brings the row's own state in line with what the table now holds. StoreRow doesn't touch isNew_,
// so a new row stored that way loses the mark here.
HRESULT Feature::OnStored() noexcept {
  isNew_ = false;
  mergeOriginalValues();
  if (IGeometry* held = shape()) {
    // The row is already written at this point, so a failure to keep the extent must not turn the
    // store into a failure.
    static_cast<void>(keepExtent(held));
    watchShape(held);
  }
  return S_OK;
}

HRESULT Feature::get_IsNew(VARIANT_BOOL* isNew) noexcept { return answer(isNew, isNew_); }

// --- Deleting --------------------------------------------------------------------------------------

HRESULT Feature::Delete() noexcept {
  static_cast<void>(SetErrorInfo(0, nullptr));
  return DeleteRow();
}

// The row goes to the table as a set of one. It is marked as deleted only after the table
// succeeded, so a row that could not be deleted stays usable.
HRESULT Feature::DeleteRow() noexcept {
  if (!owner_) return E_FAIL;
  if (deleted_) return refuse<IRowBuffer>(error::FeatureDeleted);
  Ref<ISet> rows;
  RETURN_IF_FAILED(create(CLSID_Set, rows));
  RETURN_IF_FAILED(rows->Add(row()));
  const auto table = query<ITableWrite>(owner_);
  if (!table) return E_FAIL;
  const HRESULT result = table->DeleteSet(rows.get());
  return succeeded(result) ? MarkDeleted() : chainError<IRow>(result, rowText());
}

HRESULT Feature::DeleteFromTable() noexcept {
  if (!owner_ || deleted_) return E_FAIL;
  // An owner without IClassRowWrite has nothing to delete from, and the row is only marked.
  if (const auto table = query<IClassRowWrite>(owner_)) RETURN_IF_FAILED(table->DeleteRow(row()));
  return MarkDeleted();
}

HRESULT Feature::MarkDeleted() noexcept {
  // From here on, get_Value, WriteValue, PutOID64, PutGuidValue, store and DeleteRow refuse the
  // row.
  deleted_ = true;
  return S_OK;
}

// --- Sets of rows ------------------------------------------------------------------------------------

HRESULT Feature::BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept {
  // The answer starts as false, so a workspace without set editing returns S_OK with false.
  // Callers have to look at `started` and not only at the result.
  RETURN_IF_FAILED(answer(started, false));
  Ref<IWorkspaceSetEdit> edit;
  RETURN_IF_FAILED(findSetEdit(owner_.get(), edit));
  return edit ? edit->BeginSetEdit(rows, started) : S_OK;
}

HRESULT Feature::EndSetEdit() noexcept {
  Ref<IWorkspaceSetEdit> edit;
  RETURN_IF_FAILED(findSetEdit(owner_.get(), edit));
  return edit ? edit->EndSetEdit() : S_OK;
}

HRESULT Feature::DeleteRowSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  Ref<ISet> own;
  // This takes the rows of this class out of the caller's set, leaving those of other classes. It
  // happens before the deletion, so they are not put back if DeleteSet fails.
  RETURN_IF_FAILED(ExtractRowsOfClass(rows, own.out(), true));
  const auto table = query<ITableWrite>(owner_);
  return table ? table->DeleteSet(own.get()) : E_FAIL;
}

// No answer is one too.
HRESULT Feature::DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept {
  if (!delegate || !result) return E_POINTER;
  *result = nullptr;
  // A failed query shows only as a null result, since the HRESULT is dropped.
  static_cast<void>(delegate->Query(row(), value, result));
  return S_OK;
}

HRESULT Feature::ExtractRowsOfClass(ISet* rows, ISet** ofClass, bool remove) noexcept {
  if (!rows || !ofClass) return E_POINTER;
  *ofClass = nullptr;
  if (!owner_) return E_FAIL;
  // Next goes on from wherever the set was last left, so the walk has to start with a Reset.
  RETURN_IF_FAILED(rows->Reset());
  Ref<ISet> found;
  RETURN_IF_FAILED(create(CLSID_Set, found));
  for (Ref<IUnknown> member; rows->Next(member.out()) == S_OK && member;) {
    // A member is asked for its target class first and for its table only if it isn't such a
    // buffer. One that can name neither makes the whole call fail.
    Ref<ITable> table;
    if (const auto buffer = query<IBufferTargetClass>(member))
      RETURN_IF_FAILED(buffer->get_TargetClass(table.out()));
    else if (const auto other = query<IRow>(member))
      RETURN_IF_FAILED(other->get_Table(table.out()));
    if (!table) return E_FAIL;
    // The plain comparison of pointers is the cheap case. Two different pointers can still lead to
    // the same COM object, which sameObject finds out.
    if (table != owner_ && !sameObject(table.get(), owner_.get())) continue;
    VARIANT_BOOL deleted = VARIANT_FALSE;
    const auto setup = query<IRowSetup>(member);
    if (setup) RETURN_IF_FAILED(setup->get_IsDeleted(&deleted));
    // A row already deleted is left out of the result, but with `remove` it still leaves the
    // caller's set. An object without IRowSetup counts as not deleted.
    if (!deleted) RETURN_IF_FAILED(found->Add(member.get()));
    if (remove) RETURN_IF_FAILED(rows->Remove(member.get()));
  }
  // Both sets are handed back rewound, so that the next walk begins at the first member. The
  // caller owns the reference to the new set; on a failure it gets null.
  RETURN_IF_FAILED(rows->Reset());
  RETURN_IF_FAILED(found->Reset());
  *ofClass = found.detach();
  return S_OK;
}

}  // namespace vorn

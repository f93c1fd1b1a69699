// Edit sessions, in both kinds of workspaces that have them.
#include "failures/changes.h"
#include "folder_edits/folder_edits.h"

namespace vorn::failures {
namespace {

using namespace stored;

// Starts a session with three operations: an insert, a change of two trees, and a deletion.
Ref<IWorkspaceEdit> edit(const Site& site) {
  // The session stays open with three finished operations that can be undone. plant must have
  // created the trees 2 to 5. Tree 5 is left alone here, so that the changes of single rows below
  // can use it.
  const auto edits = query<IWorkspaceEdit>(site.workspace);
  const auto trees = treesOf(site);
  check(edits->StartEditing());
  operate(edits, [&] { addTree(trees, 7, u"elm"); });
  operate(edits, [&] { setHeights(trees, where(u"OBJECTID IN (2, 3)"), 50); });
  operate(edits, [&] { deleteRows(trees, where(u"OBJECTID = 4")); });
  return edits;
}
// Saves the session, if the call has not ended it.
auto save(const Ref<IWorkspaceEdit>& edits) {
  return [edits]() -> std::string {
    VARIANT_BOOL isEdited = VARIANT_FALSE;
    check(edits->IsBeingEdited(&isEdited));
    // A session that the call has already ended counts as a success. kLost means that it was still
    // open and could not be saved.
    return !isEdited || edits->StopEditing(VARIANT_TRUE) == S_OK ? "" : kLost;
  };
}
// Makes a call inside an operation of the session. An operation that fails is aborted later, when there is memory
// again.
template <class Make>
Call inOperation(const Site& site, Make&& make) {
  const auto edits = edit(site);
  // Both lambdas below copy what they capture, so the flag has to be shared for them to see the
  // same state.
  const auto isOpen = std::make_shared<bool>();
  // The flag is cleared before the abort, so a failed operation is aborted at most once. Without
  // an open operation this does nothing and returns S_OK.
  const auto abort = [=] { return std::exchange(*isOpen, false) ? edits->AbortEditOperation() : S_OK; };
  return {[=, trees = treesOf(site)] {
            // An earlier attempt that failed has left its operation open. It has to be gone before
            // a new one starts.
            RETURN_IF_FAILED(abort());
            RETURN_IF_FAILED(edits->StartEditOperation());
            *isOpen = true;
            // A failure here or in StopEditOperation returns with the flag still set, which is how
            // the next attempt or the check afterwards learns that there is something to abort.
            RETURN_IF_FAILED(make(*trees));
            RETURN_IF_FAILED(edits->StopEditOperation());
            *isOpen = false;
            return S_OK;
          },
          [=, save = save(edits)] {
            // Has to be read before abort clears the flag. The abort in turn comes before the
            // save, so that no operation is open when the session ends.
            const bool wasOpen = *isOpen;
            const HRESULT aborted = abort();
            const std::string result = save();
            // The abort reports that SQLite has rolled the session back.
            EXPECT_TRUE(!wasOpen || failed(aborted) == (result == kLost)) << lastError();
            return result;
          }};
}

// Takes back the last operation, the deletion of tree 4. The insert and the new heights are then
// saved. As a plain function pointer, it can serve both kinds of workspaces in the table below.
constexpr Call (*kUndo)(const Site&) = [](const Site& site) {
  const auto edits = edit(site);
  return Call{[=] { return edits->UndoEditOperation(); }, save(edits)};
};
// The deletion is already undone while the Call is built, so the call itself takes back the
// heights of trees 2 and 3.
constexpr Call (*kUndoEarlier)(const Site&) = [](const Site& site) {
  const auto edits = edit(site);
  check(edits->UndoEditOperation());
  return Call{[=] { return edits->UndoEditOperation(); }, save(edits)};
};
// Saving stores the three operations together. Here it goes through committing, whereas
// SaveInFolder below uses a plain Call followed by save.
constexpr Call (*kSave)(const Site&) = [](const Site& site) {
  const auto edits = edit(site);
  return committing([=] { return edits->StopEditing(VARIANT_TRUE); });
};
// Ends the session without saving, so there is nothing left for save to do.
constexpr Call (*kDiscard)(const Site&) = [](const Site& site) {
  const auto edits = edit(site);
  return Call{[=] { return edits->StopEditing(VARIANT_FALSE); }};
};
// The call meets a fourth operation that is still open and contains an insert.
constexpr Call (*kAbort)(const Site&) = [](const Site& site) {
  const auto edits = edit(site);
  check(edits->StartEditOperation());
  addTree(treesOf(site), 8);
  // Aborts again afterwards in case the call failed. The result is ignored, since after a
  // successful call no operation is open any more.
  return Call{[=] { return edits->AbortEditOperation(); },
              [=, save = save(edits)] { return static_cast<void>(edits->AbortEditOperation()), save(); }};
};
constexpr Call (*kInsert)(const Site&) = [](const Site& site) {
  return inOperation(site, [buffer = newBuffer(treesOf(site), {{}, point(9, 9), {}, 9, u"ash"})](ITable& trees) {
    // The cursor is released when this lambda returns, which is before inOperation stops the
    // operation.
    Ref<ICursor> cursor;
    RETURN_IF_FAILED(trees.Insert(VARIANT_FALSE, cursor.out()));
    return cursor->InsertRow(buffer.get(), nullptr);
  });
};
constexpr Call (*kStore)(const Site&) = [](const Site& site) {
  return inOperation(site, [](ITable& trees) {
    Ref<IRow> tree;
    const Variant height(60);
    RETURN_IF_FAILED(trees.GetRow(5, tree.out()));
    RETURN_IF_FAILED(tree->put_Value(kHeight, &height));
    return tree->Store();
  });
};
// Gives tree 5 the same height of 60 as kStore, but through a filter and a buffer in which just
// that value is set.
constexpr Call (*kUpdateSearched)(const Site&) = [](const Site& site) {
  return inOperation(site, [filter = where(u"OBJECTID = 5"), buffer = newBuffer(treesOf(site), {{}, {}, {}, 60})](
                               ITable& trees) { return trees.UpdateSearchedRows(filter.get(), buffer.get()); });
};
constexpr Call (*kDeleteSearched)(const Site&) = [](const Site& site) {
  return inOperation(
      site, [filter = where(u"OBJECTID = 5")](ITable& trees) { return trees.DeleteSearchedRows(filter.get()); });
};

const Change kSessionChanges[] = {
    {"Undo", plant, kUndo},
    {"UndoEarlier", plant, kUndoEarlier},
    {"Save", plant, kSave},
    {"Discard", plant, kDiscard},
    {"Abort", plant, kAbort},
    {"Insert", plant, kInsert},
    {"Store", plant, kStore},
    {"UpdateSearchedRows", plant, kUpdateSearched},
    {"DeleteSearchedRows", plant, kDeleteSearched},
    {"UndoInFolder", plant, kUndo, &CLSID_FolderWorkspaceFactory},
    {"RedoInFolder", plant,
     [](const Site& site) {
       // The three undos take back the whole session, the insert last. The redo therefore brings
       // back the insert alone, and that is what gets saved.
       const auto edits = edit(site);
       for (int i = 0; i < 3; ++i) check(edits->UndoEditOperation());
       return Call{[=] { return query<IWorkspaceEdit2>(edits)->RedoEditOperation(); }, save(edits)};
     },
     &CLSID_FolderWorkspaceFactory},
    // The session goes on if it cannot be saved.
    {"SaveInFolder", plant,
     [](const Site& site) {
       // If the call fails, save tries once more with the same session. If it succeeds, save finds
       // the session ended.
       const auto edits = edit(site);
       return Call{[=] { return edits->StopEditing(VARIANT_TRUE); }, save(edits)};
     },
     &CLSID_FolderWorkspaceFactory},
    {"DiscardInFolder", plant, kDiscard, &CLSID_FolderWorkspaceFactory},
    {"AbortInFolder", plant, kAbort, &CLSID_FolderWorkspaceFactory},
    {"InsertInFolder", plant, kInsert, &CLSID_FolderWorkspaceFactory},
    {"StoreInFolder", plant, kStore, &CLSID_FolderWorkspaceFactory},
    {"UpdateSearchedRowsInFolder", plant, kUpdateSearched, &CLSID_FolderWorkspaceFactory},
    {"DeleteSearchedRowsInFolder", plant, kDeleteSearched, &CLSID_FolderWorkspaceFactory},
};
TEST_CHANGES(Sessions, kSessionChanges);

}  // namespace
}  // namespace vorn::failures

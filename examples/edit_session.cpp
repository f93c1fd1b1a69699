// Edits a table in a session: undoes a change, redoes it, lists what is pending, and saves.
#include <vorn/edit_sessions.h>
#include <vorn/id_sets.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::make, host::textOf, host::valueOf;

static double heightOf(const Ref<ITable>& trees, int64_t id) {
  Ref<IRow> tree;
  check(trees->GetRow(id, tree.out()));
  return valueOf(tree, u"Height").dblVal;
}

int main() {
  // Workspaces of this type keep updates and deletions apart from the stored rows until they are saved. Others can see
  // inserted rows at once.
  const auto workspace = town::build("build/edit_session.db", CLSID_FolderWorkspaceFactory);
  const auto trees = town::openTable(workspace, u"Trees");
  const auto edits = as<IWorkspaceEdit2>(workspace);
  check(edits->StartEditing());

  // An operation groups the changes that are undone together.
  check(edits->StartEditOperation());
  Ref<IRow> tree;
  const Variant pruned(20.0);
  check(trees->GetRow(3, tree.out()));
  check(tree->put_Value(host::indexOf(trees, u"Height"), &pruned));
  check(tree->Store());
  check(trees->GetRow(4, tree.out()));
  check(tree->Delete());
  check(edits->StopEditOperation());

  check(edits->UndoEditOperation());
  std::printf("Undone: tree 3 has %g metres\n", heightOf(trees, 3));
  host::expect(heightOf(trees, 3) == 24, "The height should be the old one.");
  check(edits->RedoEditOperation());
  std::printf("Redone: tree 3 has %g metres\n", heightOf(trees, 3));

  Ref<IPropertySet> changes;
  check(as<IEditSessionChanges>(trees)->GetChanges(vornEditDataChangesSession, VARIANT_TRUE, VARIANT_TRUE, VARIANT_TRUE,
                                                   changes.out()));
  for (const char16_t* kind : {u"INSERT", u"UPDATE", u"DELETE"}) {
    Variant ids;
    int64_t count = 0;
    check(changes->GetProperty(BString(kind), ids.out()));
    check(as<IFIDSet>(Ref<IUnknown>(ids.punkVal))->Count(&count));
    std::printf("Pending, %s: %d\n", host::utf8(kind).c_str(), int(count));
  }

  int64_t count = 0;
  check(edits->StopEditing(VARIANT_TRUE));
  check(trees->RowCount(nullptr, &count));
  std::printf("Saved: %d trees are left\n", int(count));
  host::expect(count == 3 && heightOf(trees, 3) == 20, "The edits should have been saved.");
}

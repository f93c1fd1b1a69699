// Selections whose ids are stored in the tables of a workspace.
#include <gmock/gmock.h>

#include "selections/selections.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

// Selections over a table of ten trees keep their ids as rows in the tables Selections and
// SelectedObjects, and the tests check that those rows stay right through deletions, rollbacks,
// reopening, failed writes and a second process. A test gets a selection from store(), or finds a
// persistent one again by id with attach(). takeBack() runs a piece of work and then reverses it
// in one of five ways, so that one test body covers each of them. storedRows() shows at the end
// whether rows were left behind.
class StoredSelectionTest : public TreesTest {
 protected:
  void SetUp() override { plant(10); }
  Ref<ISelectionSet> store(const Oids& oids) { return select(CLSID_Selection, among(oids)); }
  // The result is null unless AttachStorage returns S_OK, so a test can also use this to ask
  // whether an id is stored.
  Ref<ISelectionSet> attach(int32_t id) {
    const auto selection = create<ISelectionSetImpl>(CLSID_Selection);
    return selection->AttachStorage(workspace.get(), id) == S_OK ? query<ISelectionSet>(selection) : nullptr;
  }

  // The last two end an edit session without saving it, with and without an open operation.
  enum class Rollback { Transaction, AbortedOperation, UndoneOperation, OpenOperation, Session };
  static constexpr Rollback kRollbacks[] = {Rollback::Transaction, Rollback::AbortedOperation,
                                            Rollback::UndoneOperation, Rollback::OpenOperation, Rollback::Session};
  // Transaction starts, works and aborts. The other four start an edit session, and all of those
  // but Session also open an operation before the work.
  void takeBack(Rollback way, const std::function<void()>& work) const {
    const auto transactions = query<ITransactions>(workspace);
    const auto edit = query<IWorkspaceEdit>(workspace);
    const bool isSession = way != Rollback::Transaction;
    check(isSession ? edit->StartEditing() : transactions->StartTransaction());
    if (isSession && way != Rollback::Session) check(edit->StartEditOperation());
    work();
    if (!isSession) return check(transactions->AbortTransaction());
    if (way == Rollback::AbortedOperation) check(edit->AbortEditOperation());
    if (way == Rollback::UndoneOperation) {
      // The operation is finished first, so that it is the undo, and not an abort, that takes the
      // work back.
      check(edit->StopEditOperation());
      check(edit->UndoEditOperation());
    }
    // Saving is requested just where the abort or undo has already removed the work. For
    // OpenOperation and Session it is this call without saving that discards it.
    check(edit->StopEditing(flag(way == Rollback::AbortedOperation || way == Rollback::UndoneOperation)));
  }
};

TEST_F(StoredSelectionTest, APersistentSelectionSurvivesUntilItIsReopenedAndReleased) {
  EXPECT_FALSE(attach(1));
  auto selection = select(CLSID_Selection, among({2, 4, 6}), vornSelectionTypeRows);
  int32_t id = 0;
  // A selection has no id to give out until it is made persistent.
  EXPECT_EQ(query<ISelectionSetImpl>(selection)->get_SelectionID(&id), E_FAIL);
  ASSERT_EQ(selection->MakePersistent(), S_OK);
  id = selectionIdOf(selection);
  ASSERT_EQ(getRow(trees, 4)->Delete(), S_OK);
  // The test lets go of its selection, table and workspace, so that the ids have to come back from
  // the file. Id 4 was deleted before that and must be missing after reopening.
  selection = nullptr;
  trees = nullptr;
  workspace = nullptr;

  workspace = openWorkspace(folder.file());
  EXPECT_FALSE(attach(id + 1));
  selection = attach(id);
  ASSERT_TRUE(selection);
  // Attaching again to the id it already has is accepted and changes nothing.
  ASSERT_EQ(query<ISelectionSetImpl>(selection)->AttachStorage(workspace.get(), id), S_OK);
  EXPECT_EQ(idsOf(selection), (Oids{2, 6}));
  EXPECT_EQ(oidsOf(searchIn(selection)), (Oids{2, 6}));
  selection = nullptr;
  // Being persistent protects the rows only until a reopened selection is released.
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

TEST_F(StoredSelectionTest, AnIdAddedTwiceIsCountedTwiceButCombinedAsOne) {
  const auto twice = store({1, 2});
  ASSERT_EQ(twice->Add(2), S_OK);
  // The list holds 1, 2 and 2, and the count is that of its entries, while a search returns row 2
  // once.
  EXPECT_EQ(countOf(twice), 3);
  EXPECT_EQ(oidsOf(searchIn(twice)), (Oids{1, 2}));
  // 1 is in both operands and drops out. 2 is in the first alone, and its two entries must neither
  // cancel each other nor appear twice, which leaves 2 and 3.
  EXPECT_EQ(idsOf(combine(twice, vornSetSymmetricDifference, store({1, 3}))), (Oids{2, 3}));
  EXPECT_EQ(idsOf(combine(twice, vornSetSymmetricDifference, twice)), Oids());
}

TEST_F(StoredSelectionTest, LongListsAreRemovedThroughAnIndexOnBothFields) {
  const auto selection = store({});
  ASSERT_EQ(addList(selection, range(1, 2600)), S_OK);
  // Both bounds are included, so 1 and 2600 remain. The ids go far beyond the ten trees, because
  // adding does not look for the rows.
  ASSERT_EQ(removeList(selection, range(2, 2599)), S_OK);
  EXPECT_EQ(idsOf(selection), (Oids{1, 2600}));
  Ref<IIndex> index;
  ASSERT_EQ(ask(*openTable(workspace, u"SelectedObjects"), &ITable::get_Indexes)->get_Index(0, index.out()), S_OK);
  EXPECT_EQ(ask(*ask(*index, &IIndex::get_Fields), &IFields::get_FieldCount), 2);
}

// The selection tables are created inside the work that is rolled back, so they disappear with it.
TEST_F(StoredSelectionTest, ARolledBackSelectionIsEmptyAndHarmsNoOther) {
  // Each round ends by deleting both tables, so that the work of the next round has to create them
  // again.
  for (const Rollback way : kRollbacks) {
    SCOPED_TRACE(static_cast<int>(way));
    Ref<ISelectionSet> released, reused;
    takeBack(way, [&] {
      released = store({1, 2});
      reused = store({3});
      EXPECT_EQ(countOf(reused), 1);
    });
    EXPECT_EQ(countOf(released), 0);
    // The tables now exist anew. Should a new selection get the id that a rolled back one had, the
    // old object must still read as empty and not show rows that belong to the new one.
    auto first = store({5, 6}), second = store({7});
    EXPECT_EQ(idsOf(released), Oids());
    EXPECT_EQ(oidsOf(searchIn(released)), Oids());
    // Releasing the rolled back selection must not delete rows of the others, which the checks of
    // first and second below would reveal.
    released = nullptr;
    // A rolled back selection can be filled again. It then holds 9 alone, without the 3 that was
    // lost.
    ASSERT_EQ(reused->Add(9), S_OK) << lastError();
    EXPECT_EQ(idsOf(reused), Oids{9});
    EXPECT_EQ(idsOf(first), (Oids{5, 6}));
    EXPECT_EQ(idsOf(second), Oids{7});

    // This time the tables and the selection are older than the work, so just the added 8 goes and
    // the count falls from 3 back to 2.
    takeBack(way, [&] {
      EXPECT_EQ(first->Add(8), S_OK);
      EXPECT_EQ(countOf(first), 3);
    });
    EXPECT_EQ(countOf(first), 2);
    first = second = reused = nullptr;
    EXPECT_EQ(storedRows(), std::pair(0L, 0L));
    for (const char16_t* name : {u"Selections", u"SelectedObjects"})
      ASSERT_EQ(query<IDataset>(openTable(workspace, name))->Delete(), S_OK);
  }
}

TEST_F(StoredSelectionTest, RollingBackALaterOperationDoesNotRestoreADeletedId) {
  const auto selection = store({1, 2, 3});
  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK);
  ASSERT_EQ(edit->StartEditOperation(), S_OK);
  ASSERT_EQ(getRow(trees, 2)->Delete(), S_OK);
  ASSERT_EQ(edit->StopEditOperation(), S_OK);
  ASSERT_EQ(edit->StartEditOperation(), S_OK);
  // This read falls inside the second operation. Whatever the selection writes when it notices the
  // deletion is rolled back by the abort, and id 2 must be missing all the same.
  EXPECT_EQ(countOf(selection), 2);
  ASSERT_EQ(edit->AbortEditOperation(), S_OK);
  EXPECT_EQ(idsOf(selection), (Oids{1, 3}));
  // The aborted operation leaves nothing to undo, so this reaches the first one and brings back
  // row 2, and with it the id.
  ASSERT_EQ(edit->UndoEditOperation(), S_OK);
  EXPECT_EQ(idsOf(selection), (Oids{1, 2, 3}));
}

TEST_F(StoredSelectionTest, ADeletionThatIsRolledBackBeforeTheNextReadLeavesTheRowSelected) {
  const auto selection = store({1, 2, 3});
  ASSERT_EQ(getRow(trees, 1)->Delete(), S_OK);
  for (const Rollback way : kRollbacks) {
    SCOPED_TRACE(static_cast<int>(way));
    // Nothing reads the selection between the deletion and its rollback. The earlier deletion of 1
    // is not part of that work, so each round expects 2 and 3.
    takeBack(way, [&] { EXPECT_EQ(getRow(trees, 2)->Delete(), S_OK); });
    EXPECT_EQ(idsOf(selection), (Oids{2, 3}));
  }
  ASSERT_EQ(getRow(trees, 2)->Delete(), S_OK);
  // The table goes while the deletion of 2 has not been read yet, and the count must still be
  // answered.
  ASSERT_EQ(query<IDataset>(trees)->Delete(), S_OK) << lastError();
  EXPECT_EQ(countOf(selection), 0);
}

TEST_F(StoredSelectionTest, TheWorkspaceMayOrderTheFieldsDifferentlyAndAddAnObjectId) {
  // Both tables exist before the first selection, with their fields in another order and one extra
  // field, so positions cannot be relied on.
  newTable(workspace, u"Selections",
           newFields({newField(u"TargetName", vornFieldTypeString), newField(u"SelectionID", vornFieldTypeOID)}));
  newTable(workspace, u"SelectedObjects",
           newFields({newField(u"RowKey", vornFieldTypeOID), newField(u"ObjectID", vornFieldTypeInteger),
                      newField(u"SelectionID", vornFieldTypeInteger)}));
  const auto first = store({2, 4}), second = store({4, 6});
  EXPECT_EQ(idsOf(first), (Oids{2, 4}));
  EXPECT_EQ(sorted(idsOf(combine(first, vornSetUnion, second))), (Oids{2, 4, 6}));
  EXPECT_EQ(oidsOf(searchIn(second)), (Oids{4, 6}));
  ASSERT_EQ(first->MakePersistent(), S_OK);
  EXPECT_EQ(idsOf(attach(selectionIdOf(first))), (Oids{2, 4}));
}

TEST_F(StoredSelectionTest, AUsersTableOfTheSameNameIsLeftAlone) {
  const auto own =
      newTable(workspace, u"SelectedObjects",
               newFields({newField(u"Shelf", vornFieldTypeInteger), newField(u"Book", vornFieldTypeInteger)}));
  Ref<ISelectionSet> selection;
  ASSERT_EQ(trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()), S_OK);
  // The selection works without storage and still counts ten rows, but making it persistent needs
  // the name that the user's table occupies.
  EXPECT_EQ(selection->MakePersistent(), E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("SelectedObjects"));
  EXPECT_EQ(countOf(selection), 10);

  const auto container = newWorkspace(folder.file("container.db"));
  ASSERT_EQ(trees->Select(among({3, 4}).get(), vornSelectionTypeIDs, vornSelectionOptionAll, container.get(),
                          selection.out()),
            S_OK);
  // A container given to Select receives the ids in place of the workspace of the trees, which
  // gains no rows.
  EXPECT_EQ(ask(*query<ISelectionSetImpl>(selection), &ISelectionSetImpl::get_Storage), container);
  EXPECT_EQ(oidsOf(searchIn(selection)), (Oids{3, 4}));
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

TEST_F(StoredSelectionTest, SeveralClientsMayStoreTheFirstSelection) {
  const auto storeIn = [&](int file) {
    return guard([&] {
      const auto own = openWorkspace(folder.file(std::to_string(file).c_str()));
      const auto selection = create<ISelectionSetImpl>(CLSID_Selection);
      check(selection->Init(openTable(own, u"Trees").get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll,
                            nullptr));
      EXPECT_EQ(countOf(query<ISelectionSet>(selection)), 1);
    });
  };
  const OtherProcess other(storeIn);
  // The selection tables are created once per file, so each new file gives the two processes one
  // more chance to collide.
  for (int file = 0; file < 20; ++file) {
    insert(newTable(newWorkspace(folder.file(std::to_string(file).c_str())), u"Trees",
                    newFields({newField(u"OBJECTID", vornFieldTypeOID)})),
           {});
    // The other process starts first and this one does the same work meanwhile. Both must succeed,
    // whichever creates the tables.
    other.start(file);
    EXPECT_EQ(storeIn(file), S_OK) << lastError();
    EXPECT_EQ(other.finish(), S_OK);
  }
}

TEST_F(StoredSelectionTest, AVirtualTableNeedsAContainer) {
  const auto table = wrap(trees, {.isVirtual = true});
  const auto container = newWorkspace(folder.file("container.db"));
  const auto elsewhere = create<ISelectionSetImpl>(CLSID_Selection);
  // Without a container there is nowhere to store the ids. The same object can be initialized
  // again with one, and then writes all ten there.
  EXPECT_EQ(elsewhere->Init(table.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr), E_FAIL);
  ASSERT_EQ(elsewhere->Init(table.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, container.get()), S_OK);
  EXPECT_EQ(count(openTable(container, u"SelectedObjects")), 10);
  Ref<ISelectionSet> result;
  EXPECT_EQ(store({1})->Combine(query<ISelectionSet>(elsewhere).get(), vornSetUnion, result.out()), E_FAIL);
}

TEST_F(StoredSelectionTest, AFailedWriteStoresNothing) {
  const auto selection = store({1});
  // With this index, storing an id that some selection already holds fails in the database, which
  // gives the writes below an error partway.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"CREATE UNIQUE INDEX Once ON SelectedObjects (ObjectID)")), S_OK);
  // 2 and 3 are new but 1 is taken, so the whole list must be refused, including the two that
  // would fit.
  EXPECT_EQ(addList(selection, {2, 3, 1}), E_FAIL);
  Ref<ISelectionSet> result;
  EXPECT_EQ(selection->Combine(store({2}).get(), vornSetUnion, result.out()), E_FAIL);
  EXPECT_EQ(trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, workspace.get(), result.out()),
            E_FAIL);
  EXPECT_THAT(lastError(), testing::HasSubstr("UNIQUE"));
  // What remains is the first selection with its single id.
  EXPECT_EQ(storedRows(), std::pair(1L, 1L));
}

}  // namespace
}  // namespace vorn

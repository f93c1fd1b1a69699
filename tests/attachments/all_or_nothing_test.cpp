// A failure or a kill never leaves half of the storage, or half of an attachment.
#include <optional>
#include <thread>

#include <vorn/atomic_changes.h>

#include "attachments/overlays.h"
#include "support/failing_memory.h"
#include "support/other_process.h"

namespace vorn::stored::attached {
namespace {

using testing::ElementsAre;

// The transaction or edit operation, if any, inside which the manager is called.
enum Bracket { kNothing, kTransaction, kEditOperation };

// Runs `action` between two inserts of the caller's own, and checks that both are saved in the end.
template <class Action>
void runInside(Bracket bracket, const BareTrees& t, Action action) {
  SCOPED_TRACE(bracket);
  const auto transactions = query<ITransactions>(t.workspace);
  const auto editing = query<IWorkspaceEdit>(t.workspace);
  // The count is taken before either insert, so the final check for `before + 2` fails if `action`
  // undoes the caller's work or saves rows of its own in Trees.
  const int64_t before = count(t.trees);
  if (bracket == kTransaction) check(transactions->StartTransaction());
  // An edit operation needs an open edit session, so the session starts first and stops last.
  if (bracket == kEditOperation) check(editing->StartEditing()), check(editing->StartEditOperation());
  // Inside a bracket this insert is still pending when `action` runs. A manager that answered a
  // failure by rolling back the whole bracket, and not just its own part, would lose it.
  insert(t.trees, {});
  action();
  insert(t.trees, {});
  if (bracket == kTransaction) check(transactions->CommitTransaction());
  if (bracket == kEditOperation) check(editing->StopEditOperation()), check(editing->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(count(t.trees), before + 2);
}

// Each makes one step of the creation fail, and returns the result.
using FailingCreation = HRESULT (*)(const BareTrees&);
// Lambdas without captures convert to the plain function pointer type. Each ends its fault before
// it returns, so the next entry starts without it. The second entry relies on the comma operator:
// its BrokenCatalog temporary lives until the end of the full expression, and so through
// createStorage().
const std::pair<FailingCreation, HRESULT> kFailingCreations[] = {
    {[](const BareTrees& t) {
       struct NoGlobalId : Overlay<IClassGlobalIDEdit> {
         using Overlay::Overlay;
         HRESULT AddGlobalID(BSTR) noexcept override { return E_ACCESSDENIED; }
       };
       TableCreation creation(t.workspace);
       // The optional starts empty because the table to overlay does not exist until onCreated
       // runs in the middle of createStorage().
       std::optional<NoGlobalId> failing;
       creation.onCreated = [&](const Ref<ITable>& table) { failing.emplace(table); };
       return t.createStorage();
     },
     E_ACCESSDENIED},
    {[](const BareTrees& t) { return BrokenCatalog(t.workspace), t.createStorage(); }, E_ABORT},
    {[](const BareTrees& t) {
       // Takes the name of the second dataset and leaves Trees__ATTACH free, so the clash is with
       // the relationship and not with the attachment table.
       t.run(u"CREATE TABLE Trees__ATTACHREL (Name TEXT)");
       // The result is kept so that the table can be dropped before returning. The callers expect
       // "Trees" to be the one dataset left.
       const HRESULT result = t.createStorage();
       t.run(u"DROP TABLE Trees__ATTACHREL");
       return result;
     },
     error::DatasetExists},
    {[](const BareTrees& t) {
       const Archiving ofTrees(t.trees);
       TableCreation creation(t.workspace);
       std::optional<Archiving> failing;
       // emplace() returns a reference to the new object, so its result is set before the creation
       // goes on with this table.
       creation.onCreated = [&](const Ref<ITable>& table) { failing.emplace(table).result = E_NOTIMPL; };
       return t.createStorage();
     },
     E_NOTIMPL},
};

TEST(AttachmentAtomicityTest, AFailedCreationLeavesNothing) {
  for (const Bracket bracket : {kNothing, kTransaction, kEditOperation}) {
    const BareTrees t;
    // The failures and the final success share one bracket, so a failed creation must undo its own
    // steps and still leave the bracket usable for the next one.
    runInside(bracket, t, [&] {
      for (const auto& [create, result] : kFailingCreations) {
        EXPECT_EQ(create(t), result);
        // Checked after each failure, so a leftover is blamed on the entry that caused it, whose
        // result is printed.
        EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees")) << result;
      }
      EXPECT_EQ(t.createStorage(), S_OK) << lastError();
    });
    // Looks again after the bracket has been closed: the one good creation must have been saved
    // with the caller's inserts.
    EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees", "Trees__ATTACH", "Trees__ATTACHREL"));
  }
}

TEST(AttachmentAtomicityTest, WithoutAtomicChangesAFailedCreationDeletesItsTable) {
  const BareTrees t;
  // Without this interface on the workspace the manager has to clean up by itself, and the outcome
  // must be the same for each failing step.
  const Without<IWorkspaceAtomicChanges> plain(t.workspace);
  for (const auto& [create, result] : kFailingCreations) {
    EXPECT_EQ(create(t), result);
    EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees")) << result;
  }
}

TEST(AttachmentAtomicityTest, AFailedAdditionLeavesNothing) {
  for (const Bracket bracket : {kNothing, kTransaction, kEditOperation}) {
    const Trees t;
    // The index makes a second attachment called "a" fail while its row is being written.
    t.run(u"CREATE UNIQUE INDEX OneOfAName ON Trees__ATTACH (Name)");
    // Tree 3 loses the key that an attachment would refer to, so the addition to it fails although
    // the tree exists.
    t.run(u"UPDATE Trees SET Uid = NULL WHERE ID = 3");
    runInside(bracket, t, [&] {
      t.manager.add(1, newFile(u"a"));
      int64_t id = 0;
      // The name "b" is still free in the index, so this failure can come only from the missing
      // key.
      EXPECT_EQ(t.manager->AddAttachment(3, newFile(u"b").get(), &id), error::InvalidForeignKey);
      EXPECT_EQ(lastError(), "Unable to associate attachment to object.");
      EXPECT_EQ(t.manager->AddAttachment(2, newFile(u"a").get(), &id), error::DatabaseError);
      EXPECT_THAT(lastError(), testing::HasSubstr("UNIQUE"));
      EXPECT_EQ(t.manager->AddAttachmentByGlobalID(t.globalIdOf(2), newFile(u"a").get(), &id), error::DatabaseError);
      EXPECT_EQ(lastError(), "Unable to create attachment row.");
      // It started at 0, so -1 shows that the failing calls wrote to the output.
      EXPECT_EQ(id, -1);
    });
    EXPECT_EQ(count(t.table()), 1);
  }
}

TEST(AttachmentAtomicityTest, AParentIdThatDoesNotFitTheKeyIsNotCut) {
  const Trees t(Keys::ObjectIds);
  // 4294967297 is 2^32 + 1. Cut to 32 bits it would be 1, the ID of another tree, and the
  // attachment would silently go there. The row is inserted so that the parent does exist.
  t.run(u"INSERT INTO Trees (ID) VALUES (4294967297)");
  EXPECT_TRUE(failed(t.manager->AddAttachment(4294967297, newFile(u"a").get(), nullptr)));
  EXPECT_EQ(count(t.table()), 0);
}

TEST(AttachmentAtomicityTest, RunningOutOfMemoryLeavesNothing) {
  const BareTrees t;
  // Repeats `action` with more and more allocations allowed, until it succeeds. The step grows, because the longest
  // call makes thousands of allocations.
  const auto starve = [](auto action, auto expectUnchanged) {
    // The step is 1 while `allowed` is below 40, 2 from 40 on, and 26 at 1000. Small limits are
    // thus tried one by one.
    for (int32_t allowed = 0; !testing::Test::HasFailure(); allowed += 1 + allowed / 40) {
      SCOPED_TRACE(allowed);
      // The FailingMemory temporary ends with this condition, so expectUnchanged() and the test's
      // own messages can allocate freely.
      if ((FailingMemory(allowed), action()) == S_OK) return;
      expectUnchanged();
      // Ends the loop if the action keeps failing for a reason other than memory.
      ASSERT_LT(allowed, 100'000);
    }
  };
  // The last round succeeds and leaves the storage in place, which the calls below need. Each
  // starve() builds on the one before it.
  starve([&] { return t.createStorage(); }, [&] { EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees")); });
  // Built outside the action, so that the limit applies to the manager's call and not to making
  // its argument.
  const auto file = newFile(u"a");
  starve([&] { return t.manager->AddAttachment(1, file.get(), nullptr); }, [&] { EXPECT_EQ(count(t.table()), 0); });
  const auto parents = idArray({1});
  starve(
      [&] { return t.manager->GetAttachmentsByParentIDs(parents.get(), VARIANT_TRUE, Ref<IEnumAttachment>().out()); },
      [&] { EXPECT_EQ(textOf(t.manager.get(oidOf(next(search(t.table())))), vornAttachmentData), "abc"); });
  starve([&] { return t.manager.maintenance->AddKeywordsAndExifInfoFields(); },
         [&] { EXPECT_EQ(indexOf(t.table(), u"Keywords"), -1); });
}

TEST(AttachmentAtomicityTest, TheCallerCanUndoEachCall) {
  const BareTrees t;
  const auto editing = query<IWorkspaceEdit>(t.workspace);
  // Gives each call an edit operation of its own, so that one undo takes back exactly one call.
  const auto operation = [&](auto action) {
    check(editing->StartEditOperation());
    EXPECT_EQ(action(), S_OK) << lastError();
    check(editing->StopEditOperation());
  };
  check(editing->StartEditing());
  operation([&] { return t.createStorage(); });
  operation([&] { return t.manager->AddAttachment(1, newFile(u"a").get(), nullptr); });
  operation([&] { return t.manager.maintenance->AddKeywordsAndExifInfoFields(); });
  // The undos run backwards. This one removes the two added fields, and the same manager must
  // still read the attachment without them.
  check(editing->UndoEditOperation());
  EXPECT_THAT(namesOf(t.manager.of({1}, true)), ElementsAre("a"));
  check(editing->UndoEditOperation());
  EXPECT_EQ(count(t.table()), 0);
  check(editing->UndoEditOperation());
  // Saves the session, yet the storage must be gone because its creation was undone.
  check(editing->StopEditing(VARIANT_TRUE));
  EXPECT_THAT(datasetsOf(t.workspace), ElementsAre("Trees"));
}

TEST(AttachmentAtomicityTest, ASinkCannotEndTheCallersBracketDuringAChange) {
  // kNothing is left out, as there would be no bracket of the caller's to end.
  for (const Bracket bracket : {kTransaction, kEditOperation}) {
    const Trees t;
    int events = 0;
    const RowListener listener(t.table(), [&](char, IObject&) {
      ++events;
      EXPECT_EQ(query<ITransactions>(t.workspace)->AbortTransaction(), E_UNEXPECTED);
      EXPECT_EQ(query<IWorkspaceEdit>(t.workspace)->AbortEditOperation(), E_UNEXPECTED);
      EXPECT_EQ(query<IWorkspaceEdit>(t.workspace)->StopEditing(VARIANT_FALSE), E_UNEXPECTED);
    });
    runInside(bracket, t, [&] { t.manager.add(1, newFile(u"a")); });
    // Proves that the sink ran. Otherwise the expectations inside it would pass without being
    // tested.
    EXPECT_EQ(events, 1);
    EXPECT_EQ(count(t.table()), 1);
  }
}

// Checks that the storage is complete or absent, and that every attachment has its parent and all its bytes.
void expectConsistent(const Folder& folder, const std::string& bytes) {
  const auto workspace = openWorkspace(folder.file());
  if (datasetsOf(workspace) == Names{"Trees"}) return;
  ASSERT_THAT(datasetsOf(workspace), ElementsAre("Trees", "Trees__ATTACH", "Trees__ATTACHREL"));
  const Manager manager(openTable(workspace, u"Trees"));
  EXPECT_TRUE(ask(*manager.files, &IAttachmentManager::get_HasGlobalID));
  const auto table = openTable(workspace, u"Trees__ATTACH");
  // indexOf gives a negative number for a missing field, so this holds if both fields exist or
  // neither does.
  EXPECT_EQ(indexOf(table, u"Keywords") < 0, indexOf(table, u"ExifInfo") < 0);
  const auto files = manager.of({1, 2, 3});
  // An attachment without one of the three parents would be counted in the table but not found
  // through them.
  EXPECT_EQ(std::ssize(files), count(table));
  for (const auto& file : files) EXPECT_TRUE(textOf(file, vornAttachmentData) == bytes);
}

TEST(AttachmentAtomicityTest, AKillInTheMiddleOfACallLeavesNothing) {
  for (const bool whileAdding : {false, true}) {
    const Folder folder;
    newTrees(newWorkspace(folder.file()), Keys::GlobalIds);
    const auto die = [&] {
      // The marker is closed at the end of this statement, before the kill. SIGKILL cannot be
      // caught, so no destructor gets to roll anything back.
      std::ofstream(folder.file("reached"));
      raise(SIGKILL);
    };
    OtherProcess([&](int) {
      const auto workspace = openWorkspace(folder.file());
      std::optional<BrokenCatalog> afterTheTable;
      // Without `whileAdding` the process dies during the creation. Otherwise the creation
      // finishes and the listener below kills it during the insert.
      if (!whileAdding) afterTheTable.emplace(workspace).onOpen = die;
      const Manager manager;
      check(manager.admin->CreateAttachmentStorage(openTable(workspace, u"Trees").get()));
      const RowListener afterTheInsert(openTable(workspace, u"Trees__ATTACH"), [&](char, IObject&) { die(); });
      return manager.add(1, newFile(u"a", randomBytes(40 << 20)));  // more than SQLite's cache holds
    }).start(0);
    // A process that failed earlier would also leave nothing behind, so the checks below mean
    // something only if the kill was reached.
    ASSERT_TRUE(std::filesystem::exists(folder.file("reached")));
    const auto workspace = openWorkspace(folder.file());
    if (whileAdding)
      EXPECT_EQ(count(openTable(workspace, u"Trees__ATTACH")), 0);
    else
      EXPECT_THAT(datasetsOf(workspace), ElementsAre("Trees"));
  }
}

TEST(AttachmentAtomicityTest, AKillAtAnyMomentLeavesAConsistentFile) {
  const Folder folder;
  newTrees(newWorkspace(folder.file()), Keys::GlobalIds);
  const std::string bytes = randomBytes(100'000);
  // The fixed seed gives the same sequence of fractions in each run, though the timing still
  // varies.
  std::mt19937 random(1);
  for (int time = 0; time < 30 && !HasFailure(); ++time) {
    {
      // Returns after one round if `forever` is 0.
      const OtherProcess writer([&](int forever) {
        const auto trees = openTable(openWorkspace(folder.file()), u"Trees");
        do {
          const Manager manager;
          // Succeeds if a previous round or a killed writer left a storage, which is then deleted,
          // so kills can also land in a deletion.
          if (succeeded(manager.admin->OpenAttachmentStorage(trees.get())))
            check(manager.admin->DeleteAttachmentStorage(trees.get()));
          check(manager.admin->CreateAttachmentStorage(trees.get()));
          check(manager.maintenance->AddKeywordsAndExifInfoFields());
          for (const int64_t tree : {1, 2, 3}) manager.add(tree, newFile(u"a", bytes));
        } while (forever);
        return 0;
      });
      const auto start = std::chrono::steady_clock::now();
      // One complete round is timed first, to scale the delay to the speed of the machine.
      ASSERT_EQ(writer.ask(0), 0);
      const auto round = std::chrono::steady_clock::now() - start;
      writer.start(1);
      // Waits for 0 to 99 percent of a round: with a round of 200 ms and a remainder of 37, it
      // waits 74 ms.
      std::this_thread::sleep_for(round * (random() % 100) / 100);
      writer.kill();
    }
    expectConsistent(folder, bytes);
  }
}

}  // namespace
}  // namespace vorn::stored::attached

// An upgrade that fails, is cancelled or is killed leaves the older file.
#include <sys/wait.h>

#include "catalog_upgrade/upgrades.h"
#include "core/catalog/catalog.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

using testing::Contains;
using testing::HasSubstr;

// Most tests here share one pattern: fill a small older workspace, record the file's content, make
// the upgrade fail, and compare the file with the record. The loops raise a limit from zero until
// an upgrade succeeds, so that the point of failure moves through the whole upgrade.
class UpgradeFailureTest : public UpgradeTest {
 protected:
  // Covers several kinds of content with few rows, because the loops upgrade it many times. The
  // tests look for these names in the catalog and the messages, so a change here must be repeated
  // there.
  static void fillSmall(const Ref<IWorkspace>& workspace) {
    const auto dataset = newFeatureDataset(workspace, u"Town");
    const auto trees = newClassIn(dataset, u"Trees", vornGeometryPoint);
    newTopology(dataset, u"Grid", {trees.get()});
    newRelationshipClass(dataset, u"Descent", trees.get(), trees.get());
    addDomain(workspace, newRange(u"Heights", 1, 9));
    describe(trees.get(), u"Old trees");
  }
  // The file must open, and be of the older kind with its old content.
  void expectUnchanged(const std::vector<std::string>& before) {
    EXPECT_EQ(contentOf(folder_.file()), before);
    EXPECT_EQ(outline(datasetsOf(openWorkspace(folder_.file()))), "Town(Trees Descent Grid)");
  }
};

TEST_F(UpgradeFailureTest, ACancellationAtAnyPointLeavesTheFileAsItWas) {
  const auto workspace = older();
  fillSmall(workspace);
  const auto before = contentOf(folder_.file());
  int32_t allowed = 0;
  // The loop has no upper bound: it ends when a limit is high enough for the upgrade to succeed.
  // All rounds use the same open workspace, so each also shows that a cancelled upgrade can be
  // tried again on it.
  for (;; ++allowed) {
    const auto upgrader = newUpgrader(workspace);
    check(upgrader->putref_TrackCancel(make<Canceller, ITrackCancel>(allowed).get()));
    const HRESULT result = upgrader->Upgrade();
    if (result == S_OK) break;
    ASSERT_EQ(result, E_ABORT) << log();
    EXPECT_THAT(log(), HasSubstr("Upgrade cancelled by user."));
    expectUnchanged(before);
    // A failed EXPECT inside the helper does not end the test; without this the loop would go on
    // with a damaged file.
    if (HasFailure()) return;
  }
  // The first successful limit equals the number of cancelled rounds: 4 means that the limits 0 to
  // 3 were cancelled. The small workspace has four datasets: Town, Trees, Descent and Grid.
  EXPECT_GE(allowed, 4) << "one call for each dataset";
  EXPECT_TRUE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
}

// Every phase sends some messages.
TEST_F(UpgradeFailureTest, AProcessThatIsKilledInAnyPhaseLeavesTheFileAsItWas) {
  constexpr int kMessagesBetween = 4;
  // The workspace is a temporary, so the test holds no reference to it when it forks. Each child
  // opens the file for itself.
  fillSmall(older());
  const auto before = contentOf(folder_.file());
  int killed = 0;
  for (int allowed = 0;; allowed += kMessagesBetween) {
    const pid_t child = fork();
    if (child == 0) {
      int left = allowed;
      const auto messages = make<Messages, IGPMessages>([&] {
        // The decrement comes after the comparison: with a limit of 4, four messages pass and the
        // fifth kills the process. SIGKILL cannot be caught, so no destructor or rollback runs in
        // the child.
        if (left-- == 0) kill(getpid(), SIGKILL);
      });
      const auto upgrader = newUpgrader(openWorkspace(folder_.file()));
      static_cast<void>(upgrader->putref_GPMessages(messages.get()));
      // Unlike exit, _exit skips the exit handlers and the flushing of buffers that the child
      // inherited from the test process.
      _exit(upgrader->Upgrade() == S_OK ? 0 : 1);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // A normal exit means that the limit exceeded the number of messages, so the upgrade ran to
    // its end.
    if (WIFEXITED(status)) {
      EXPECT_EQ(WEXITSTATUS(status), 0);
      break;
    }
    ++killed;
    // The last message follows the commit.
    if (!rowsIn(folder_.file(), "SELECT * FROM vorn_CatalogRelease").empty()) break;
    expectUnchanged(before);
    if (HasFailure()) return;
  }
  // Four kills happen at the limits 0, 4, 8 and 12, so the upgrade must send at least 13 messages.
  EXPECT_GT(killed, 3);
  EXPECT_TRUE(GdbCatalogUtil::IsCatalogSchema(openWorkspace(folder_.file()).get()));
  EXPECT_THAT(catalogIn(folder_.file()), Contains("Trees|\\Town\\Trees|Feature Class|1"));
}

TEST_F(UpgradeFailureTest, ALackOfMemoryLeavesTheFileAsItWas) {
  const auto workspace = older();
  fillSmall(workspace);
  const auto before = contentOf(folder_.file());
  int32_t failures = 0;
  // The limit grows by about a quarter: 0, 1, 2, 3, 4, 6, 8, 11, 14, 18, 23. Early allocations are
  // tried one by one, later ones in widening steps.
  for (int32_t allowed = 0;; allowed += allowed / 4 + 1) {  // the number of allocations is large
    const auto upgrader = newUpgrader(workspace);
    HRESULT result = S_OK;
    {
      // Lives for the call of Upgrade alone, so that creating the upgrader and checking the file
      // are not affected.
      const FailingMemory memory(allowed);
      result = upgrader->Upgrade();
    }
    if (result == S_OK) break;
    ++failures;
    expectUnchanged(before);
    if (HasFailure()) return;
  }
  EXPECT_GT(failures, 10);
  EXPECT_THAT(catalogIn(folder_.file()), Contains("Trees|\\Town\\Trees|Feature Class|1"));
}

TEST_F(UpgradeFailureTest, RefusesWhatItCannotUpgrade) {
  const auto workspace = older();
  fillSmall(workspace);
  // Both the check and the upgrade itself must refuse, give the reason in the log and leave the
  // file as it was. The closing sentence belongs to the check alone.
  const auto expectRefusal = [&](const char* reason) {
    const auto before = contentOf(folder_.file());
    for (const bool isCheck : {true, false}) {
      const auto upgrader = newUpgrader(workspace);
      EXPECT_EQ(isCheck ? upgrader->CheckPrerequisites(VARIANT_FALSE) : upgrader->Upgrade(), error::NotSupported);
      EXPECT_THAT(log(), HasSubstr(reason));
      const std::string text = log(), closing = "Finished checking prerequisites with errors.";
      const size_t first = text.find(closing);
      EXPECT_EQ(first != text.npos, isCheck);
      // The first and the last occurrence coincide if the sentence appears once; if it is absent,
      // both searches return npos.
      EXPECT_EQ(first, text.rfind(closing)) << text;
    }
    EXPECT_EQ(contentOf(folder_.file()), before);
  };
  // Each obstacle is removed before the next is set up, so that the final upgrade of this
  // workspace can succeed.
  const auto edits = query<IWorkspaceEdit>(workspace);
  check(edits->StartEditing());
  expectRefusal("Cannot upgrade because the database is being edited.");
  check(edits->StopEditing(VARIANT_FALSE));

  ASSERT_EQ(runSql(workspace, u"INSERT INTO GDB_TopoRules (RuleID) VALUES (1)"), S_OK) << lastError();
  expectRefusal("The upgrade would lose the rows of the table GDB_TopoRules.");
  ASSERT_EQ(runSql(workspace, u"DELETE FROM GDB_TopoRules"), S_OK) << lastError();

  const auto fields = newFields({newField(u"ID", vornFieldTypeOID)});
  newTable(workspace, u"Sinir", fields);
  const auto other = newTable(workspace, u"S\u0131n\u0131r", fields);  // Turkish, without dots
  expectRefusal("A catalog cannot distinguish the names Sinir and S\u0131n\u0131r.");
  check(query<IDataset>(other)->Delete());

  EXPECT_EQ(newUpgrader(openWorkspace(folder_.file(), CLSID_FolderWorkspaceFactory))->Upgrade(), error::NotSupported);
  const std::string kept = log();
  ASSERT_EQ(newUpgrader(workspace)->Upgrade(), S_OK) << log();
  EXPECT_EQ(log(), kept) << "a success does not delete the log of a failure";
  // A default directory_iterator is the end iterator, so the distance is the number of entries in
  // the directory.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.file("vorn")), {}), 1) << "and leaves no other";
  expectRefusal("The workspace already has a catalog.");
}

TEST_F(UpgradeFailureTest, ChecksEverythingAndLogsAllProblems) {
  const auto workspace = older();
  fillSmall(workspace);
  newTable(workspace, u"Lost", newFields({newField(u"ID", vornFieldTypeOID)}));
  // Changes the file behind the workspace's back: Lost stays registered without its table, and the
  // UPDATE has no WHERE, so it overwrites the metadata in every row.
  runAsOtherTool(folder_.file(), "DROP TABLE Lost; UPDATE GDB_UserMetadata SET Properties = x'00'");
  const auto messages = make<Messages, Messages>();
  const auto upgrader = newUpgrader(workspace);
  check(upgrader->putref_GPMessages(messages.get()));
  EXPECT_NE(upgrader->CheckPrerequisites(VARIANT_TRUE), S_OK);
  EXPECT_THAT(messages->texts(), Contains("warning: Table (Lost) was found in GDB_ObjectClasses, but does not exist in "
                                          "the database.  Skipping."));
  EXPECT_THAT(messages->texts(), Contains("error: Could not get the metadata for the dataset (Trees)."));
  EXPECT_THAT(messages->texts(), Contains(HasSubstr("The stored metadata is damaged.")));
  for (const char* name : {"Town", "Grid", "Descent", "Heights"})
    EXPECT_THAT(messages->texts(), Contains("Check succeeded (" + std::string(name) + ")."));
  EXPECT_EQ(messages->texts().back(), "error: Finished checking prerequisites with errors.");
  EXPECT_THAT(log(), HasSubstr("Check Datasets: ERROR: 0x"));

  // The same upgrader runs in all rounds and the messages pile up, so only those after the first
  // seen ones are counted. The last round is not cancelled but still has the damaged metadata to
  // report.
  for (int32_t allowed = 0;; ++allowed) {
    check(upgrader->putref_TrackCancel(make<Canceller, ITrackCancel>(allowed).get()));
    const auto seen = messages->texts().size();
    const HRESULT result = upgrader->CheckPrerequisites(VARIANT_TRUE);
    const bool isCancelled =
        std::count(messages->texts().begin() + seen, messages->texts().end(), "error: Upgrade cancelled by user.");
    ASSERT_EQ(result == E_ABORT, isCancelled) << "after an earlier failure, too";
    if (!isCancelled) break;
  }
  // Takes away the last Canceller, so that it cannot interrupt the checks below.
  check(upgrader->putref_TrackCancel(nullptr));

  // Checked one at a time, Trees alone fails: its damage must not be blamed on the datasets around
  // it.
  for (const auto& name : allNamesOf(workspace))
    EXPECT_EQ(upgrader->CheckDatasetPrerequisites(name.get()) == S_OK, nameOf(name) != "Trees") << nameOf(name);

  EXPECT_NE(upgrader->Upgrade(), S_OK) << "the metadata would be lost";
  EXPECT_FALSE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
}

}  // namespace
}  // namespace vorn::stored

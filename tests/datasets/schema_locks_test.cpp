// The schema lock of a class also protects what belongs to its schema from other clients.
#include "datasets/listed.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

TEST(SchemaLocksTest, ALockedClassKeepsItsDatasetsIndexesAndDomains) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const Roads roads(workspace);
  const auto domains = query<IWorkspaceDomains>(workspace);
  const auto speed = newField(u"Speed", vornFieldTypeInteger);
  check(speed->putref_Domain(newRange(u"Speeds", 5, 130).get()));
  check(query<ITable>(roads.streets)->AddField(speed.get()));
  check(runSql(workspace, u"CREATE INDEX BySpeed ON Streets (Speed)"));

  // The list is run twice, first against the locks and then without them, so its order matters:
  // renames come before deletions, and the feature dataset goes last because it takes its contents
  // with it.
  const struct {
    const char* name;
    std::function<HRESULT()> change;
  } changes[] = {
      {"create index", [&] { return runSql(workspace, u"CREATE INDEX ByParent ON streets (ParentID)"); }},
      {"drop index", [&] { return runSql(workspace, u"DROP INDEX BySpeed"); }},
      {"alter domain", [&] { return domains->AlterDomain(newRange(u"speeds", 5, 200).get()); }},
      {"rename relationship class", [&] { return query<IDataset>(roads.relationshipClass)->Rename(BString(u"Ends")); }},
      {"rename feature dataset", [&] { return roads.dataset->Rename(BString(u"Ways")); }},
      {"delete relationship class", [&] { return query<IDataset>(roads.relationshipClass)->Delete(); }},
      {"delete network", [&] { return roads.network->Delete(); }},
      {"delete topology", [&] { return roads.topology->Delete(); }},
      {"delete feature dataset", [&] { return roads.dataset->Delete(); }},
  };
  const std::string before = outline(datasetsOf(workspace));
  {
    const auto other = openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
    // The tables are kept in an array because the locks must last until the end of the block.
    const Ref<ITable> theirs[] = {openTable(other, u"Streets"), openTable(other, u"Junctions")};
    for (const auto& table : theirs) check(query<ISchemaLock>(table)->ChangeSchemaLock(vornExclusiveSchemaLock));
    // None of these calls names the lock; each must find out by itself that it touches Streets or
    // Junctions. The domain, for example, is reached through the field Speed.
    for (const auto& [name, change] : changes) EXPECT_EQ(change(), error::LockRefused) << name;
    EXPECT_EQ(query<IWorkspaceDomains>(other)->AlterDomain(newRange(u"Speeds", 5, 100).get()), S_OK)
        << "who has the lock may: " << lastError();
  }
  // A refused change must not leave a part of its work behind.
  EXPECT_EQ(outline(datasetsOf(workspace)), before);
  // The other client is gone, so the same calls now succeed. This shows that the lock alone caused
  // the refusals.
  for (const auto& [name, change] : changes) EXPECT_EQ(change(), S_OK) << name << lastError();
}

TEST(SchemaLocksTest, DeletingAClassNeedsTheClassesThatAreRelatedToIt) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto parks = query<IObjectClass>(newTable(workspace, u"Parks", memberFields(vornGeometryPoint)));
  const auto trees = query<IObjectClass>(newTable(workspace, u"Trees", memberFields(vornGeometryPoint)));
  newRelationshipClass(nullptr, u"ParkTrees", parks.get(), trees.get());
  const auto other = openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
  const auto lock = query<ISchemaLock>(openTable(other, u"Parks"));
  check(lock->ChangeSchemaLock(vornExclusiveSchemaLock));
  // The lock is on Parks, but deleting Trees would also delete ParkTrees, which belongs to the
  // schema of both classes. SQL has to respect this as well.
  EXPECT_EQ(query<IDataset>(trees)->Delete(), error::LockRefused);
  EXPECT_EQ(runSql(workspace, u"DROP TABLE Trees"), error::LockRefused);
  // Going back to a shared lock is enough; the other client need not close the table.
  check(lock->ChangeSchemaLock(vornSharedSchemaLock));
  EXPECT_EQ(query<IDataset>(trees)->Delete(), S_OK) << lastError();
}

// A forked process has the descriptor of the lock's file, too.
TEST(SchemaLocksTest, OnlyTheProcessThatHoldsALockReleasesIt) {
  const Folder folder;
  const auto notes = newTable(newWorkspace(folder.file()), u"Notes", newFields({newField(u"ID", vornFieldTypeOID)}));
  const auto ours = query<ISchemaLock>(notes),
             theirs =
                 query<ISchemaLock>(openTable(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory), u"Notes"));
  check(ours->ChangeSchemaLock(vornExclusiveSchemaLock));
  // The child starts while the exclusive lock is held and tries to give it up through its copy of
  // the object. The call succeeds there, but the next line shows that the lock of this process
  // stays.
  const OtherProcess child([&](int) { return ours->ChangeSchemaLock(vornSharedSchemaLock); });
  EXPECT_EQ(child.ask(0), S_OK);
  EXPECT_EQ(theirs->ChangeSchemaLock(vornExclusiveSchemaLock), error::LockRefused);
  check(ours->ChangeSchemaLock(vornExclusiveSchemaLock));
  // This child is never asked for anything. It exists so that a copy of the descriptor stays open
  // during the release below, which must take effect all the same.
  const OtherProcess idle([](int) { return S_OK; });
  check(ours->ChangeSchemaLock(vornSharedSchemaLock));
  EXPECT_EQ(theirs->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK) << lastError();
}

}  // namespace
}  // namespace vorn

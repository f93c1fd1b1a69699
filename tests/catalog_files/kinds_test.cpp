// The two kinds of files: what they contain, and what clients may do with their tables.
#include <vorn/back_end.h>
#include <vorn/system_tables.h>
#include <vorn/table_naming.h>
#include <vorn/workspace_connections.h>

#include "catalog_files/files.h"
#include "core/catalog/catalog.h"

namespace vorn::stored {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Creates older and newer files and compares what they contain, how they answer requests for a
// catalog or an upgrade, and which changes to system tables they refuse. Each case has a folder of
// its own, and most read the file by its path beside using the workspace, so that refused calls
// can be checked against what is stored. A newer file requested from the folder or scratch factory
// has no catalog.
TEST(FileKindsTest, OnlyDatabasesCanHaveACatalog) {
  const struct {
    Guid factory;
    bool canBeNewer;
  } kCases[] = {{CLSID_LocalWorkspaceFactory, true},    {CLSID_ServerWorkspaceFactory, true},
                {CLSID_PersonalWorkspaceFactory, true}, {CLSID_SqlWorkspaceFactory, true},
                {CLSID_FolderWorkspaceFactory, false},  {CLSID_ScratchWorkspaceFactory, false}};
  for (const auto& [factory, canBeNewer] : kCases) {
    const Folder folder;
    EXPECT_FALSE(GdbCatalogUtil::IsCatalogSchema(newWorkspaceOf(Kind::Older, folder.file("a.db"), factory).get()));
    EXPECT_EQ(GdbCatalogUtil::IsCatalogSchema(newWorkspaceOf(Kind::Newer, folder.file("b.db"), factory).get()),
              canBeNewer);
  }
}

TEST(FileKindsTest, ANewerFileHasACatalogInPlaceOfTheOlderSystemTables) {
  const Folder folder;
  const auto older = newWorkspaceOf(Kind::Older, folder.file("older.db"));
  const auto newer = newWorkspaceOf(Kind::Newer, folder.file());
  // GLOB distinguishes case and takes the underscore literally, whereas LIKE would treat it as a
  // wildcard.
  const std::string tables = "SELECT name FROM sqlite_schema WHERE type IN ('table', 'view') AND name GLOB 'GDB_*'";
  EXPECT_THAT(rowsIn(folder.file(), tables),
              ElementsAre("GDB_ItemRelationshipTypes", "GDB_ItemRelationships", "GDB_ItemTypes", "GDB_Items",
                          "GDB_ReplicaChanges", "GDB_ReplicaLog"));
  // The catalog's own tables do not count as datasets, so a new file lists none.
  EXPECT_EQ(datasetsOf(newer).size(), 0u);

  EXPECT_EQ(query<IWorkspaceCatalog>(older)->GetCatalogDataset(Ref<IUnknown>().out()), error::NeedsNewerRelease);
  BString name;
  // The name of an older system table can still be asked for in a newer file; only opening it
  // shows that the table is not there.
  EXPECT_EQ(query<IWorkspaceTableNaming>(newer)->GetSystemTableName(BString(c_tnObjectClasses), name.out()), S_OK);
  EXPECT_EQ(query<IWorkspaceOpen>(newer)->OpenTable(name, Ref<ITable>().out()), error::TableNotFound);

  const auto schema = query<IWorkspaceCatalogSchema>(older);
  EXPECT_EQ(schema->CheckUpgrade(nullptr, -1), S_OK) << lastError();
  EXPECT_EQ(query<IWorkspaceCatalogSchema>(newer)->CheckUpgrade(nullptr, -1), error::NotSupported);
  // One row in a table of topology rules is enough to turn the answer from S_OK to NotSupported,
  // and the message names the table that stands in the way.
  EXPECT_EQ(runSql(older, u"INSERT INTO GDB_TopoRules (RuleID) VALUES (1)"), S_OK) << lastError();
  EXPECT_EQ(schema->CheckUpgrade(nullptr, -1), error::NotSupported);
  EXPECT_THAT(lastError(), HasSubstr("GDB_TopoRules"));
}

TEST(FileKindsTest, TheItemsOfEachNewFileHaveUuidsOfTheirOwn) {
  const Folder folder;
  std::vector<std::string> uuids;
  for (const char* name : {"a.db", "b.db"}) {
    newWorkspaceOf(Kind::Newer, folder.file(name));
    EXPECT_THAT(rowsIn(folder.file(name), "PRAGMA integrity_check"), ElementsAre("ok"));
    for (const std::string& uuid : rowsIn(folder.file(name), "SELECT UUID FROM GDB_Items")) uuids.push_back(uuid);
  }
  // adjacent_find compares neighbours only, so equal UUIDs have to be brought together first. Two
  // files with two items each give the four values.
  std::ranges::sort(uuids);
  EXPECT_EQ(uuids.size(), 4u);
  EXPECT_EQ(std::ranges::adjacent_find(uuids), uuids.end());
}

TEST(FileKindsTest, ClientsCannotCreateOrDropSystemTables) {
  for (const Kind kind : {Kind::Older, Kind::Newer}) {
    const Folder folder;
    const auto workspace = newWorkspaceOf(kind, folder.file());
    const auto fields = newFields({newField(u"ID", vornFieldTypeOID)});
    const auto before = rowsIn(folder.file(), "SELECT name FROM sqlite_schema");
    // The reserved prefixes are GDB_ and vorn_, and they are recognised in lower case too, as
    // gdb_mine shows.
    for (const char16_t* sql : {u"CREATE TABLE gdb_mine (X)", u"CREATE VIEW GDB_View AS SELECT 1",
                                u"DROP TABLE GDB_ReplicaLog", u"DELETE FROM vorn_Unpublished"})
      EXPECT_EQ(runSql(workspace, sql), error::NotSupported) << toUtf8(sql);
    // The result depends on the kind, so it is ignored here. The comparison of table names at the
    // end shows that nothing was dropped.
    for (const char16_t* sql : {u"DROP TABLE IF EXISTS GDB_Items", u"DROP TABLE IF EXISTS GDB_Release",
                                u"DROP VIEW IF EXISTS GDB_RangeDomains"})
      static_cast<void>(runSql(workspace, sql));  // succeeds in the kind of file that has none
    EXPECT_EQ(query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"GDB_Mine"), fields.get(), nullptr, nullptr,
                                                            nullptr, Ref<ITable>().out()),
              error::InvalidName);
    // Each kind opens a system table that it really has: GDB_Networks is not among the tables of a
    // newer file.
    const auto system = openTable(workspace, kind == Kind::Newer ? u"GDB_Items" : u"GDB_Networks");
    EXPECT_FALSE(ask(*query<IDataset>(system), &IDataset::CanDelete));
    EXPECT_EQ(query<IDataset>(system)->Delete(), error::NotSupported);
    EXPECT_EQ(query<IDataset>(system)->Rename(BString(u"Mine")), error::NotSupported);
    EXPECT_EQ(rowsIn(folder.file(), "SELECT name FROM sqlite_schema"), before);
  }
}

}  // namespace
}  // namespace vorn::stored

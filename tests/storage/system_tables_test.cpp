/*
 * Checks how a workspace without a catalog treats its system tables: they open by name and can be
 * searched like other tables, but they stay out of the dataset list and refuse to be dropped or
 * altered, through their objects as well as through SQL. The fixture creates such a workspace in a
 * temporary folder and uses one object through two interfaces, one for SQL and one for table
 * names. The name that belongs to a constant depends on whether the file holds a catalog release
 * record, so the tests resolve names through the second interface, and the last one switches the
 * answer by inserting that record.
 */
#include <vorn/system_tables.h>
#include <vorn/table_naming.h>

#include "core/catalog/catalog.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

class SystemTablesTest : public testing::Test {
 protected:
  std::u16string sqlName(const char16_t* constant) {
    BString name;
    EXPECT_EQ(naming->GetSystemTableName(BString(constant), name.out()), S_OK);
    return name.str();
  }
  bool exists(const char16_t* name) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    EXPECT_EQ(naming->TableExists(BString(name), &exists), S_OK);
    return exists;
  }
  HRESULT run(const char16_t* sql) { return workspace->ExecuteSQL(BString(sql)); }

  // Members are built in this order and destroyed in reverse, so the workspace is released before
  // the folder deletes its file.
  const Folder folder;
  const Ref<IWorkspace> workspace = newOlderWorkspace(folder.file());
  const Ref<IWorkspaceTableNaming> naming = query<IWorkspaceTableNaming>(workspace);
  const Ref<IFields> fields = newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger)});
};

TEST_F(SystemTablesTest, CanBeReadAsTablesButAreNotListed) {
  newTable(workspace, u"Trees", fields);
  addDomain(workspace, newRange(u"Heights", 2, 40));
  for (const char16_t* constant : {c_tnObjectClasses, c_tnDomains, c_tnRelease}) {
    const auto table = openTable(workspace, sqlName(constant).c_str());
    const auto row = next(search(table));
    ASSERT_TRUE(row);
    EXPECT_EQ(valueOf(row, 0).vt, VT_I4);
  }
  EXPECT_EQ(count(openTable(workspace, c_tnRelease), where(u"Major = 2 AND Minor = 3 AND Bugfix = 0")), 1);
  EXPECT_EQ(count(openTable(workspace, c_tnRangeDomains), where(u"MinValue = 2 AND MaxValue = 40")), 1);

  Ref<IEnumDataset> datasets;
  ASSERT_EQ(workspace->get_Datasets(vornDTAny, datasets.out()), S_OK);
  Ref<IDataset> dataset;
  EXPECT_EQ(datasets->Next(dataset.out()), S_OK);
  // Trees is the one dataset listed, although several system tables have just been opened.
  EXPECT_EQ(datasets->Next(dataset.out()), S_FALSE);

  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->CreateTable(BString(u"gdb_domains"), fields.get(), nullptr, nullptr,
                                                          nullptr, table.out()),
            error::InvalidName);
}

TEST_F(SystemTablesTest, EngineTablesCannotBeDroppedOrAltered) {
  newTable(workspace, u"Trees", fields);
  const auto table = openTable(workspace, u"VORN_FieldInfo");
  const auto dataset = query<IDataset>(table);
  // Starts as true, so the check below passes only if the call really writes false.
  VARIANT_BOOL can = VARIANT_TRUE;
  EXPECT_EQ(dataset->CanDelete(&can), S_OK);
  EXPECT_FALSE(can);
  EXPECT_EQ(dataset->Delete(), error::NotSupported);
  EXPECT_EQ(dataset->Rename(BString(u"Mine")), error::NotSupported);
  EXPECT_EQ(table->AddField(newField(u"More", vornFieldTypeInteger).get()), error::NotSupported);
  EXPECT_EQ(table->DeleteField(fieldOf(table, u"AliasName").get()), error::NotSupported);
  // The statements reach engine tables in different ways: with a schema prefix, through a trigger
  // or an index, by deleting rows, by creating a table, and in varying letter case.
  for (const char16_t* sql : {u"DROP TABLE main.VORN_Topologies", u"DROP TRIGGER vorn_INSERT_vorn_FieldInfo",
                              u"CREATE UNIQUE INDEX One ON vorn_FieldInfo (Position)", u"DELETE FROM vorn_Changes",
                              u"CREATE TABLE GDB_FieldInfo (X)"})
    EXPECT_EQ(run(sql), error::NotSupported) << toUtf8(sql);
  EXPECT_TRUE(openTable(workspace, u"Trees"));

  // Only an upgrade drops the other system tables.
  EXPECT_EQ(query<IDataset>(openTable(workspace, c_tnNetworks))->Delete(), error::NotSupported);
  EXPECT_TRUE(exists(u"gdb_networks"));
}

TEST_F(SystemTablesTest, OnlyTheCatalogsReleaseRecordHidesTheEngineTables) {
  // A table with such a prefix does not make the file a catalog.
  runAsOtherTool(folder.file(), "CREATE TABLE GDB_Items (Name TEXT)");
  EXPECT_FALSE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
  EXPECT_EQ(sqlName(c_tnTopologies), u"vorn_Topologies");
  EXPECT_EQ(sqlName(c_tnNetworks), c_tnNetworks);
  EXPECT_EQ(sqlName(u"Other"), u"Other");

  // One record is enough, and the workspace that is already open notices it: the same constant now
  // resolves to itself.
  ASSERT_EQ(run(u"INSERT INTO vorn_CatalogRelease VALUES (3, 0, 0)"), S_OK);
  EXPECT_TRUE(GdbCatalogUtil::IsCatalogSchema(workspace.get()));
  EXPECT_EQ(sqlName(c_tnTopologies), c_tnTopologies);
}

}  // namespace
}  // namespace vorn::stored

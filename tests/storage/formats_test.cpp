// Files that earlier releases have written.
#include <gtest/gtest.h>

#include "geometry/shapes.h"
#include "storage/rows.h"
#include "storage/workspaces.h"
#include "support/file_content.h"

namespace vorn::stored {
namespace {

// A coded value domain, as the first format stores it.
const std::string kDomain =
    "INSERT INTO vorn_Domains (DomainName, Definition) VALUES ('D', "
    "X'1A6C4CF8FF47D21199330000F80372B40000000001000100FFFFFFFF030000000300000001000000"
    "44000000000000000000010000000200000002000000');";

// Each script makes an empty file of the first format, as the command .dump of sqlite3 describes it.
TEST(FormatsTest, FilesOfTheFirstFormatAreUpgraded) {
  for (const bool hasCatalog : {false, true}) {
    SCOPED_TRACE(hasCatalog);
    const Folder folder;
    const std::string script = hasCatalog ? "with_catalog.sql" : "without_catalog.sql", fresh = folder.file("new.db");
    runAsOtherTool(folder.file(), "PRAGMA journal_mode = WAL; PRAGMA application_id = 1450144366;" +
                                      fileContent(SOURCE_DIRECTORY "/tests/storage/format_3/" + script) + kDomain +
                                      "PRAGMA user_version = 3");
    // Opening is what upgrades the file; the test makes no separate call for it.
    const auto workspace = openWorkspace(folder.file());
    Ref<IDomain> domain;
    EXPECT_EQ(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"D"), domain.out()), S_OK) << lastError();
    // The file to compare with comes from the current code, with or without a catalog like the
    // script.
    hasCatalog ? newWorkspace(fresh) : newOlderWorkspace(fresh);
    // Tables are compared by their column names, but indexes and triggers on system tables by
    // their whole SQL text.
    const std::string columns =
        "SELECT tables.name, columns.name FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns "
        "WHERE NOT tables.name LIKE 'sqlite%' UNION ALL "
        "SELECT name, sql FROM sqlite_schema WHERE type IN ('index', 'trigger') AND tbl_name LIKE 'vorn%'";
    EXPECT_EQ(rowsIn(folder.file(), columns), rowsIn(fresh, columns))
        << "New files have other system tables. Append a step to kUpgradeSteps that changes existing files too.";

    // The upgraded file must also take new data, so the test adds a feature class and a row, then
    // counts it through a second workspace that opens the file again.
    const auto trees = query<ITable>(
        newFeatureClass(workspace, u"Trees",
                        newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
    insert(trees, {{}, point(1, 2)});
    EXPECT_EQ(count(openTable(openWorkspace(folder.file()), u"Trees")), 1);
  }
}

}  // namespace
}  // namespace vorn::stored

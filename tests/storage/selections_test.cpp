// The support that workspaces provide for stored selections.
#include <fmt/format.h>

#include <numeric>

#include "schema/samples.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// The workspace's role in creating, combining and clearing stored selections.
TEST(SelectTest, SelectionsAreKeptCombinedAndClearedInTables) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto required = [](const char16_t* name, vornFieldType type) {
    auto field = newField(name, type);
    EXPECT_EQ(field->put_IsNullable(VARIANT_FALSE), S_OK);
    return field;
  };
  // The same field object goes into SelectedObjects only. Selections gets an OID field of that
  // name, which the workspace fills in.
  const auto number = required(u"SelectionID", vornFieldTypeInteger);
  const auto selections =
      newTable(workspace, u"Selections",
               newFields({required(u"SelectionID", vornFieldTypeOID), required(u"TargetName", vornFieldTypeString)}));
  const auto selected =
      newTable(workspace, u"SelectedObjects", newFields({number, required(u"ObjectID", vornFieldTypeInteger)}));
  ASSERT_EQ(selected->AddIndex(sample::index(nullptr, {u"SelectionID"}).get()), S_OK) << lastError();
  const auto rows = openInsert(selected);
  // Selection 1 gets objects 1 to 1500 and selection 2 gets 1001 to 2500, so 1001 to 1500 are in
  // both.
  for (const int64_t first : {1, 1001}) {
    // The OID that insert returns becomes the selection's number. The SQL below relies on these
    // being 1 and 2.
    const auto selection = static_cast<int32_t>(insert(selections, {{}, u"Towns"}));
    for (int64_t oid = first; oid < first + 1500; ++oid)
      ASSERT_EQ(rows->InsertRow(newBuffer(selected, {selection, oid}).get(), nullptr), S_OK);
    ASSERT_EQ(rows->Flush(), S_OK);
  }

  std::vector<int> thousand(1000);
  std::iota(thousand.begin(), thousand.end(), 1);
  // Each count builds on the step before it. The union has 1500 + 1500 - 500 = 2500 distinct
  // objects. Removing the 500 shared ones leaves 2000, and removing 1 to 1000 by a literal list of
  // a thousand numbers leaves 1501 to 2500.
  const std::pair<std::string, int64_t> steps[] = {
      {"INSERT INTO SelectedObjects (SelectionID, ObjectID) SELECT 3, ObjectID FROM SelectedObjects "
       "WHERE SelectionID IN (1, 2) GROUP BY ObjectID",
       2500},
      {"DELETE FROM SelectedObjects WHERE SelectionID = 3 AND ObjectID IN (SELECT ObjectID FROM SelectedObjects "
       "WHERE ObjectID IN (SELECT ObjectID FROM SelectedObjects WHERE SelectionID IN (1, 2) GROUP BY ObjectID "
       "HAVING Count(*) > 1))",
       2000},
      {fmt::format("DELETE FROM SelectedObjects WHERE SelectionID = 3 AND ObjectID IN ({})", fmt::join(thousand, ",")),
       1000},
  };
  for (const auto& [sql, left] : steps) {
    EXPECT_EQ(workspace->ExecuteSQL(BString(toUtf16(sql))), S_OK) << lastError();
    EXPECT_EQ(count(selected, where(u"SelectionID = 3 ")), left);
  }

  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  // Rows and their selection go in one transaction, so that no reader finds a selection half
  // cleared.
  const auto cleared = update(selected, where(u"SelectionID = 1"));
  while (next(cleared)) ASSERT_EQ(cleared->DeleteRow(), S_OK) << lastError();
  EXPECT_EQ(getRow(selections, 1)->Delete(), S_OK) << lastError();
  ASSERT_EQ(transactions->CommitTransaction(), S_OK);
  // Selection 2 still has its 1500 rows and selection 3 its 1000.
  EXPECT_EQ(count(selected), 2500);
  EXPECT_EQ(oidsOf(search(selections)), std::vector<int64_t>{2});
}

}  // namespace
}  // namespace vorn

// Changes that are taken back after they have changed more pages than the memory for their copies holds.
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

TEST(SavepointsTest, OperationsOfAnySizeAreUndone) {
  constexpr int64_t kRows = 20'000;  // each fills a page of 4 KB, so that an operation changes 80 MB
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString)}));
  const auto run = [&](const char16_t* sql) { ASSERT_EQ(workspace->ExecuteSQL(BString(sql)), S_OK) << lastError(); };
  // The count starts at -1, so that a call that fails or sets nothing cannot pass for an empty
  // result.
  const auto count = [&](const char16_t* clause) {
    int64_t rows = -1;
    EXPECT_EQ(notes->RowCount(where(clause).get(), &rows), S_OK) << lastError();
    return rows;
  };
  // The number of rows must equal kRows. hex turns 2000 zero bytes into 4000 characters "0", and
  // so a 0 follows the prefix in each text.
  run(u"INSERT INTO Notes (Text) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) "
      u"SELECT 'before' || hex(zeroblob(2000)) FROM n");

  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
  // Each change swaps the prefix for another: 7 is the position after "before", 6 the one after
  // "first". The second touches odd ids alone, which is half the rows.
  for (const char16_t* sql : {u"UPDATE Notes SET Text = 'first' || substr(Text, 7)",
                              u"UPDATE Notes SET Text = 'second' || substr(Text, 6) WHERE ID % 2"}) {
    ASSERT_EQ(edit->StartEditOperation(), S_OK) << lastError();
    run(sql);
    ASSERT_EQ(edit->StopEditOperation(), S_OK) << lastError();
  }
  EXPECT_EQ(count(u"Text LIKE 'second0%'"), kRows / 2);
  // Undo goes backwards, one operation at a time. The first call restores "first" in the odd rows,
  // and the second restores "before" in all 20'000.
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(count(u"Text LIKE 'first0%'"), kRows);
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(count(u"Text LIKE 'before0%'"), kRows);
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

}  // namespace
}  // namespace vorn

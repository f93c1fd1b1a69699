// Selections neither wait for another client's edits nor write to the file.
#include <chrono>

#include <vorn/table_sort.h>

#include "joined_tables/joins.h"
#include "support/file_content.h"
#include "support/other_process.h"

namespace vorn::stored {
namespace {

// The parameter is the kind of workspace, and both processes open the same file with it.
class SelectingBesideAnEditor : public testing::TestWithParam<Guid> {};
INSTANTIATE_TEST_SUITE_P(, SelectingBesideAnEditor,
                         testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& info) { return std::string(info.index ? "Folder" : "Local"); });

TEST_P(SelectingBesideAnEditor, NeverWaitsOrWrites) {
  const Folder folder;
  // The lambda needs the filled table Trees, so it may run no sooner than the call of ask below.
  // The static workspace stays open after the lambda returns, and neither the operation nor the
  // editing is stopped, so the deletion remains pending while this process selects.
  const OtherProcess editor([&](int) {
    static const auto own = openWorkspace(folder.file(), GetParam());
    const auto edit = query<IWorkspaceEdit>(own);
    check(edit->StartEditing());
    check(edit->StartEditOperation());
    check(getRow(openTable(own, u"Trees"), 7)->Delete());
    return S_OK;
  });
  const auto workspace = newWorkspace(folder.file(), GetParam());
  const auto species =
      newTable(workspace, u"Species",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeInteger)}));
  const auto trees =
      newTable(workspace, u"Trees",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Species", vornFieldTypeInteger)}));
  for (const int code : {0, 1, 2}) insert(species, {{}, code});
  // Tree n gets the code (n - 1) % 3, so each code occurs 100 times.
  for (int i = 0; i < 300; ++i) insert(trees, {{}, i % 3});
  const auto joined = openJoin(relate(species, trees, u"Code", u"Species"));
  ASSERT_EQ(editor.ask(0), S_OK);

  // The write-ahead log is compared as well, since SQLite can put a change there long before it
  // reaches the main file.
  const auto content = [&] { return fileContent(folder.file()) + fileContent(folder.file("test.db-wal")); };
  // Taken after the editor has begun, so that its own changes are not counted as writes by the
  // selections.
  const std::string before = content();
  const auto start = std::chrono::steady_clock::now();
  for (const auto& table : {trees, joined}) {
    const auto all = select(table),
               few = select(table, where(u"Trees.OBJECTID < 30"), vornSelectionOptionAll, vornSelectionTypeRowsOrIDs);
    Ref<ISelectionSet> narrowed, both;
    EXPECT_EQ(all->Select(where(u"Trees.Species = 1").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                          narrowed.out()),
              S_OK);
    EXPECT_EQ(narrowed->Combine(few.get(), vornSetIntersection, both.out()), S_OK) << lastError();
    // Of the trees 1 to 29, those with code 1 are 2, 5 and so on to 29, which makes 10.
    EXPECT_EQ(oidsOf(searchWithin(both)).size(), 10u);
    // Code 2 belongs to the trees 3, 6 and so on to 27, which makes 9.
    EXPECT_EQ(oidsOf(searchWithin(few, where(u"Trees.Species = 2"))).size(), 9u);
    const auto sort = create<ITableSort>(CLSID_TableSort);
    check(sort->putref_SelectionSet(few.get()));
    check(sort->put_Fields(BString(table == trees ? u"Species" : u"Trees.Species")));
    EXPECT_EQ(sort->Sort(nullptr), S_OK) << lastError();
    // Tree 7 is among these 29, because the pending deletion by the other process must not be
    // visible here.
    EXPECT_EQ(oidsOf(ask(*sort, &ITableSort::get_Rows)).size(), 29u);
  }
  // The limit covers the work on both tables together.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4)) << "a single wait takes 5 seconds";
  // Compared inside EXPECT_TRUE, the two contents are not printed on failure as EXPECT_EQ would
  // do.
  EXPECT_TRUE(content() == before);
}

}  // namespace
}  // namespace vorn::stored

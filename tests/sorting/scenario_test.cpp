// A forester's session from start to end: select, combine, edit, sort, summarize, and keep the selection.
#include <sys/stat.h>

#include <vorn/data_statistics.h>
#include <vorn/sql_check.h>

#include "sorting/sorts.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

// Tree n stands at x = n. Its species is n % 3, and its height starts as n.
constexpr int32_t kTrees = 10'000, kSpecies = 2, kHeight = 3;
// The index is the species code n % 3. By name the order is Ash (1), Beech (2), Oak (0), which
// differs from the order of the codes, so a sort by description can be told from a sort by code.
constexpr const char16_t* kSpeciesNames[] = {u"Oak", u"Ash", u"Beech"};

// This returns void because ASSERT_EQ returns from the function that it stands in. A failure here
// therefore ends the planting but not the test that called it.
void plantForest(const std::string& path, const Guid& kind) {
  const auto workspace = newWorkspace(path, kind);
  const auto species = newCodedField(workspace, u"Species", vornFieldTypeInteger,
                                     {{0, kSpeciesNames[0]}, {1, kSpeciesNames[1]}, {2, kSpeciesNames[2]}});
  const auto trees =
      newTable(workspace, u"Trees",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint), species,
                          newField(u"Height", vornFieldTypeInteger)}));
  const auto cursor = openInsert(trees);
  // The first value is left empty for the table to fill in. The rest of the scenario relies on the
  // ObjectIDs coming out as 1 to 10,000, equal to n.
  for (int32_t n = 1; n <= kTrees; ++n)
    ASSERT_EQ(cursor->InsertRow(newBuffer(trees, {{}, point(n, 0), n % 3, n}).get(), nullptr), S_OK);
  ASSERT_EQ(cursor->Flush(), S_OK);
}

// The first list is taken by value, so appending to it leaves the caller's list alone.
Oids joined(Oids first, const Oids& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

struct Forest {
  // The workspace kind is used to open the file. The selection class and the writable flag are
  // what the session expects to find, and they choose between the expected results.
  Guid kind, selectionClass;
  bool isWritable;
};

// Runs the whole session on one planted file. The ids that should remain are tracked in kept, and
// each later result is compared with it.
void work(const std::string& path, const Forest& forest) {
  Oids kept = range(1501, 2500);
  int32_t selectionId = 0;
  {
    const auto workspace = openWorkspace(path, forest.kind);
    const auto trees = openTable(workspace, u"Trees");
    const auto select = [&](const char16_t* clause) {
      // The clause goes through the SQL checker first, so the checker must accept what the table
      // accepts.
      EXPECT_EQ(create<ISQLCheck>(CLSID_SQLCheck)->CheckWhereClause(BString(clause)), S_OK);
      Ref<ISelectionSet> selection;
      check(trees->Select(where(clause).get(), vornSelectionTypeRowsOrIDs, vornSelectionOptionAll, nullptr,
                          selection.out()));
      EXPECT_TRUE(implementationOf<Unknown>(selection.get(), forest.selectionClass));
      return selection;
    };
    const auto few = select(u"Height BETWEEN 2981 AND 3020"), many = select(u"Height <= 3000");
    EXPECT_EQ(countOf(few), 40);
    EXPECT_EQ(countOf(many), 3000);
    // With RowsOrIDs the selection chooses what it holds. For 40 trees CLSID_Selection keeps the
    // rows and the other class does not; for 3000 trees neither does.
    EXPECT_EQ(holdsRows(few), forest.selectionClass == CLSID_Selection);
    EXPECT_FALSE(holdsRows(many));

    // The selections overlap in 2981 to 3000, and each holds trees that the other lacks, so the
    // four operations give four different results.
    EXPECT_EQ(sorted(idsOf(combine(many, vornSetUnion, few))), range(1, 3020));
    EXPECT_EQ(sorted(idsOf(combine(many, vornSetIntersection, few))), range(2981, 3000));
    EXPECT_EQ(sorted(idsOf(combine(many, vornSetDifference, few))), range(1, 2980));
    EXPECT_EQ(sorted(idsOf(combine(many, vornSetSymmetricDifference, few))), joined(range(1, 2980), range(3001, 3020)));

    Ref<ISelectionSet> stand;
    // The half units keep the envelope's edges between trees: 1500.5 to 2500.5 takes in exactly
    // 1501 to 2500, and these all lie within the larger selection.
    ASSERT_EQ(many->Select(lying(vornSpatialRelIntersects, envelope(1500.5, -1, 2500.5, 1)).get(), vornSelectionTypeIDs,
                           vornSelectionOptionAll, nullptr, stand.out()),
              S_OK);
    EXPECT_EQ(sorted(idsOf(stand)), kept);

    const int32_t growth = forest.isWritable ? 5 : 0;
    // The guard turns a failed check into a result code, so one block serves both kinds of file.
    // The first refused write leaves it at once.
    const HRESULT edited = guard([&] {
      Ref<ICursor> growing;
      check(query<ISelectionSet2>(stand)->Update(nullptr, VARIANT_FALSE, growing.out()));
      while (const auto tree = next(growing)) {
        setValue(tree, kHeight, valueOf(tree, kHeight).lVal + 5);
        check(growing->UpdateRow(tree.get()));
      }
      check(getRow(trees, 2000)->Delete());
      // This comes after the checks, so kept still has all 1000 ids if the file is read-only.
      std::erase(kept, 2000);
    });
    EXPECT_EQ(edited, forest.isWritable ? S_OK : error::ReadOnly) << lastError();
    // Tree 2000 was deleted through the table and not through a selection, yet both selections
    // that held it must count one less.
    EXPECT_EQ(countOf(many), forest.isWritable ? 2999 : 3000);
    EXPECT_EQ(countOf(stand), std::ssize(kept));

    // Reversed ids put the tallest tree first, and a common growth of 5 does not change that. The
    // stable sort by species name then keeps the falling heights within each species.
    Oids expected(kept.rbegin(), kept.rend());
    std::ranges::stable_sort(expected, {}, [](int64_t oid) { return std::u16string_view(kSpeciesNames[oid % 3]); });
    for (const Place place : {Place::Database, Place::Memory}) {
      const auto sort = newSort(trees, u"Species, Height", place);
      ASSERT_EQ(sort->putref_SelectionSet(stand.get()), S_OK);
      ASSERT_EQ(sort->put_SortByDescription(BString(u"Species"), VARIANT_TRUE), S_OK);
      ASSERT_EQ(sort->put_Ascending(BString(u"Height"), VARIANT_FALSE), S_OK);
      // A folder workspace sorts in memory even where the database is allowed.
      EXPECT_EQ(run(sort, forest.kind == CLSID_FolderWorkspaceFactory ? Place::Memory : place), expected);
      EXPECT_EQ(oidsOf(rowsOf(sort)), expected);
      // Code 1 is Ash, the first name in the alphabet. A sort by code would begin with Oak, code
      // 0.
      EXPECT_EQ(valueOf(next(rowsOf(sort)), kSpecies).lVal, 1);

      const auto heights = create<IDataStatistics>(CLSID_DataStatistics);
      ASSERT_EQ(heights->put_Field(BString(u"Height")), S_OK);
      ASSERT_EQ(heights->putref_Cursor(rowsOf(sort).get()), S_OK);
      const auto statistics = ask(*heights, &IDataStatistics::ComputeStatistics);
      EXPECT_EQ(ask(*statistics, &IComputedStatistics::get_Count), std::ssize(kept));
      // The ids equal the heights at planting, so their sum plus the growth of each tree is the
      // expected sum. For the writable file that is 1,998,500 + 5 * 999 = 2,003,495.
      EXPECT_EQ(ask(*statistics, &IComputedStatistics::get_Sum),
                std::accumulate(kept.begin(), kept.end(), growth * std::ssize(kept)));
    }

    Ref<ITable> none;
    EXPECT_EQ(query<IWorkspaceOpen>(workspace)->OpenTable(BString(u"Selections"), none.out()), error::TableNotFound);
    ASSERT_EQ(stand->MakePersistent(), forest.selectionClass != CLSID_Selection ? E_NOTIMPL
                                       : forest.isWritable                      ? S_OK
                                                                                : E_FAIL);
    // The rest needs a stored selection, which neither the other selection class nor a read-only
    // file provides.
    if (forest.selectionClass != CLSID_Selection || !forest.isWritable) return;
    selectionId = selectionIdOf(stand);
  }
  // The block above has ended, so its workspace and selections are released and the selection has
  // to come from the file.
  const auto workspace = openWorkspace(path);
  EXPECT_EQ(count(openTable(workspace, u"Selections")), 1);  // the temporary ones were released
  const auto reopened = create<ISelectionSetImpl>(CLSID_Selection);
  ASSERT_EQ(reopened->AttachStorage(workspace.get(), selectionId), S_OK) << lastError();
  EXPECT_EQ(sorted(idsOf(query<ISelectionSet>(reopened))), kept);
}

TEST(ForestScenarioTest, RunsOnALocalAReadOnlyAndAFolderWorkspace) {
  const Folder folder;
  // The other process runs the session on the archive when it is asked further down, after the
  // files are in place.
  const OtherProcess reader([&](int) {
    if (geteuid() == 0 && setuid(65534) != 0) return E_FAIL;  // file permissions do not apply to root
    return guard([&] { work(folder.file("archive.db"), {CLSID_LocalWorkspaceFactory, CLSID_Selection, false}); });
  });
  plantForest(folder.file(), CLSID_LocalWorkspaceFactory);
  // The copy is made before the first session edits the original, so both start from the same
  // forest.
  std::filesystem::copy_file(folder.file(), folder.file("archive.db"));
  chmod(folder.file("archive.db").c_str(), 0444);
  // The other process may run as a different user, who needs the right to enter the folder to
  // reach the archive.
  chmod(folder.file("").c_str(), 0755);
  plantForest(folder.file("folder.db"), CLSID_FolderWorkspaceFactory);

  work(folder.file(), {CLSID_LocalWorkspaceFactory, CLSID_Selection, true});
  EXPECT_EQ(reader.ask(0), S_OK);
  work(folder.file("folder.db"), {CLSID_FolderWorkspaceFactory, CLSID_FileSelection, true});
}

}  // namespace
}  // namespace vorn

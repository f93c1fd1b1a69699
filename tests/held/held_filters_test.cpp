// Filters that the client changes while their rows are still being read.
#include <vorn/joined_tables.h>
#include <vorn/memory_relationships.h>

#include "edit_sessions/sessions.h"
#include "sorting/sorts.h"

namespace vorn::stored {
namespace {

// The tests count on heights from 1 to 6: five trees are higher than 1, and two are higher than 4.
constexpr size_t kTrees = 6;

// Sort runs before the function returns, so the rows are already chosen by the filter as it was
// then. Later changes to the filter come too late for this sort.
Ref<ITableSort2> sortByHeight(const Ref<ITable>& trees, const Ref<IQueryFilter>& filter) {
  auto sort = newSort(trees, u"Height", Place::Memory);
  check(sort->putref_QueryFilter(filter.get()));
  check(sort->Sort(nullptr));
  return sort;
}

// A way of getting a cursor from a filter. The lambdas below capture nothing, which lets them
// convert to the plain function pointer.
struct Reading {
  const char* name;
  Ref<ICursor> (*open)(const Ref<ITable>& trees, const Ref<IQueryFilter>& filter);
};
constexpr Reading kReadings[] = {
    {"search", [](const auto& trees, const auto& filter) { return search(trees, filter); }},
    {"sort", [](const auto& trees, const auto& filter) { return rowsOf(sortByHeight(trees, filter)); }},
};

class HeldFiltersTest : public testing::TestWithParam<Guid> {
 protected:
  // The trees stand at (1, 1), (2, 2) and so on.
  static Ref<IQueryFilter> aroundAll() { return lying(vornSpatialRelIntersects, envelope(0, 0, 9, 9)); }
  // The corners change inside the geometry that the filter already holds, and the filter is given
  // no new one. A cursor that merely shared this object would see the move. The new envelope ends
  // at 1.5, so it reaches only the tree at (1, 1) and a wrong reading would find one row instead
  // of six.
  static void moveAway(const Ref<IQueryFilter>& filter) {
    const auto area = ask(*query<ISpatialFilter>(filter), &ISpatialFilter::get_Geometry);
    WKSEnvelope elsewhere{0, 0, 1.5, 1.5};
    check(query<IEnvelope>(area)->PutWKSCoords(&elsewhere));
  }
  static void expectAll(const Ref<ITable>& trees, const char* table) {
    for (const auto& [name, open] : kReadings) {
      // Each reading needs a fresh filter, as moveAway spoils the one before.
      const auto filter = aroundAll();
      const auto rows = open(trees, filter);
      // The move has to fall between opening the cursor and reading it.
      moveAway(filter);
      EXPECT_EQ(oidsOf(rows).size(), kTrees) << name << " in " << table;
    }
  }

  // The order of these members matters: the workspace is made in the folder and the trees in the
  // workspace. They are destroyed in reverse, so the folder goes last.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file(), GetParam());
  const Ref<ITable> trees = plantTrees(workspace, kTrees);
};
INSTANTIATE_TEST_SUITE_P(, HeldFiltersTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory));

TEST_P(HeldFiltersTest, CursorsKeepTheGeometryOfTheirSearch) {
  const auto session = newSession(trees);
  // Three of the six trees now have unsaved heights, so a cursor has to bring edited and stored
  // rows together and apply the area to both.
  setHeights(tableOf(session), where(u"Height > 3"), 9);
  expectAll(tableOf(session), "the session of a table");
  check(session->StopEditing(VARIANT_TRUE));

  const auto edit = query<IWorkspaceEdit>(workspace);
  check(edit->StartEditing());
  check(edit->StartEditOperation());
  // Here the trees of heights 1 and 2 are the edited ones, among them the tree at (1, 1), the only
  // one in the moved area.
  setHeights(trees, where(u"Height < 3"), 8);
  expectAll(trees, "the session of the workspace");
  check(edit->StopEditOperation());
  check(edit->StopEditing(VARIANT_TRUE));
}

TEST_P(HeldFiltersTest, ASortKeepsTheRowsThatItHasSorted) {
  const auto filter = aroundAll();
  const auto sort = sortByHeight(trees, filter);
  moveAway(filter);
  // Applied afresh, the changed filter would find a single tree. The sort is read only after this
  // and still returns all six.
  check(filter->put_WhereClause(BString(u"Height = 1")));
  EXPECT_EQ(oidsOf(rowsOf(sort)).size(), kTrees);
}

TEST_P(HeldFiltersTest, AJoinKeepsTheSourceFilterThatItWasOpenedWith) {
  const auto kinds =
      newTable(workspace, u"Kinds",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 40)}));
  insert(kinds, {{}, u"oak"});
  Ref<IRelationshipClass> relation;
  check(create<IMemoryRelationshipClassFactory>(CLSID_MemoryRelationshipClassFactory)
            ->Open(BString(u"IsKind"), query<IObjectClass>(kinds).get(), BString(u"Code"),
                   query<IObjectClass>(trees).get(), BString(u"Species"), nullptr, nullptr, vornRelCardinalityOneToMany,
                   relation.out()));
  // The source filter names Height, a field of the trees, so it limits the trees and not the
  // kinds.
  const auto open = [&](const Ref<IQueryFilter>& filter) {
    Ref<IRelQueryTable> joined;
    check(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
              ->Open(relation.get(), VARIANT_FALSE, filter.get(), nullptr, nullptr, VARIANT_FALSE, VARIANT_FALSE,
                     joined.out()));
    return query<ITable>(joined);
  };
  const auto filter = where(u"Height > 1");
  const auto tall = open(filter);
  check(filter->put_WhereClause(BString(u"Height > 4")));
  // The same filter object serves both joins. The new one sees "Height > 4" and finds the heights
  // 5 and 6, while the first keeps "Height > 1" with 2 to 6. The first is counted last, so opening
  // the second must not disturb it either.
  EXPECT_EQ(count(open(filter)), 2);
  EXPECT_EQ(count(tall), 5);
}

}  // namespace
}  // namespace vorn::stored

// A feature class of a folder workspace is edited, and its changes are listed and saved.
#include <gmock/gmock.h>

#include <vorn/collections.h>

#include "folder_edits/folder_edits.h"
#include "relationships/relations.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;

// The changed rows as "id: stored height -> current height (changed fields)".
std::vector<std::string> differences(const Ref<IDataChangesEx>& changes, const char16_t* table,
                                     vornDifferenceKind kind) {
  Ref<IDifferenceCursorEx> cursor;
  EXPECT_EQ(changes->CreateDifferenceCursorEx(BString(table), kind, cursor.out()), S_OK) << lastError();
  std::vector<std::string> found;
  int64_t id = 0;
  Ref<IRow> current, stored;
  // An insert has no stored row and a deletion has no current one, so the missing side of the
  // arrow stays blank. The loop ends when Next has no further row to fetch.
  for (Ref<ILongArray> fields; fetched(cursor->Next(&id, current.out(), stored.out(), fields.out()));) {
    std::string text = std::to_string(id) + ':';
    if (stored) text += ' ' + std::to_string(valueOf(stored, kHeight).lVal);
    text += " ->";
    if (current) text += ' ' + std::to_string(valueOf(current, kHeight).lVal);
    for (int32_t i = 0, field = 0; i < ask(*fields, &ILongArray::get_Count); ++i) {
      check(fields->get_Element(i, &field));
      text += " (" + std::to_string(field) + ")";
    }
    found.push_back(text);
  }
  return found;
}

// Takes the x of the first point, cut to a whole number. The call to at throws if the shape has no
// points.
int32_t placeOf(const Ref<ITable>& trees, int64_t id) {
  return static_cast<int32_t>(pointsOf(ask(*query<IFeature>(getRow(trees, id)), &IFeature::get_Shape)).at(0).X);
}

TEST(FolderEditScenario, EditUndoListAndSave) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = newTrees(workspace), shrubs = newTrees(workspace, u"Shrubs");
  newTrees(workspace, u"Rest");
  const auto ponds = query<ITable>(newClassIn(newFeatureDataset(workspace, u"Water"), u"Ponds", vornGeometryPoint));
  // The shrub added below has height 1, which is the id of tree a. The deleted tree is b with id
  // 2, so no shrub refers to it.
  newRelation(trees, shrubs, {.name = u"Shade", .originPrimaryKey = u"OBJECTID", .originForeignKey = u"Height"});
  const int64_t a = addTree(trees, 1), b = addTree(trees, 2), c = addTree(trees, 3);
  const auto edit = editOf(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();

  int64_t d = 0;
  // An operation is one undo step, here across three classes, one of them inside a feature
  // dataset.
  operate(edit, [&] {
    d = addTree(trees, 4);
    addTree(shrubs, 1);
    insert(ponds, {{}, point(1, 1)});
  });
  operate(edit, [&] {
    // Height and shape change under a single Store. The shape is moved without being put back into
    // the row, so Store has to notice the move by itself.
    const auto row = getRow(trees, a);
    setValue(row, kHeight, 10);
    check(query<IPoint>(ask(*query<IFeature>(row), &IFeature::get_Shape))->PutCoords(50, 0));  // in place
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  });
  operate(edit, [&] { EXPECT_EQ(getRow(trees, b)->Delete(), S_OK) << lastError(); });

  const Heights original{{a, 1}, {b, 2}, {c, 3}}, edited{{a, 10}, {c, 3}, {d, 4}};
  EXPECT_EQ(heightsOf(trees), edited);
  // The new row is already among the stored ones, while the changed height and the deletion show
  // only when the table is read through the workspace.
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 1}, {b, 2}, {c, 3}, {d, 4}}));
  EXPECT_EQ(placeOf(trees, a), 50);
  // Three operations were recorded, so three undos succeed and the fourth reports S_FALSE, which
  // is no error.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(edit->UndoEditOperation(), S_FALSE);
  EXPECT_EQ(heightsOf(trees), original);
  EXPECT_EQ(count(shrubs), 0);
  EXPECT_EQ(placeOf(trees, a), 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(edit->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(edit->RedoEditOperation(), S_FALSE);
  EXPECT_EQ(heightsOf(trees), edited);

  const auto changes = create<IDataChangesEx>(CLSID_EditSessionDataChanges);
  ASSERT_EQ(query<IEditDataChangesImpl>(changes)->Init(workspace.get(), vornEditDataChangesSession), S_OK)
      << lastError();
  // ElementsAre also checks the order: Ponds, from the feature dataset, comes after the two
  // others. Rest was not edited and must not be listed.
  EXPECT_THAT(modifiedClasses(changes), ElementsAre(u"Shrubs", u"Trees", u"Ponds"));
  EXPECT_THAT(differences(changes, u"Trees", vornDifferenceInsert), ElementsAre("4: -> 4"));
  EXPECT_THAT(differences(changes, u"Trees", vornDifferenceDelete), ElementsAre("2: 2 ->"));
  // Two field indexes are expected because both the height and the shape changed.
  EXPECT_THAT(differences(changes, u"Trees", vornDifferenceUpdate), ElementsAre("1: 1 -> 10 (1) (3)"));
  EXPECT_THAT(differences(changes, u"Shrubs", vornDifferenceInsert), ElementsAre("1: -> 1"));

  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), edited);
  EXPECT_EQ(heightsOf(trees), edited);
  EXPECT_EQ(placeOf(trees, a), 50);
  EXPECT_EQ(count(shrubs), 1);
  // Tree a moved from x 1 to 50, inside the searched range of 40 to 60. An index that still had
  // its old place would miss it.
  EXPECT_EQ(count(trees, lying(vornSpatialRelIntersects, envelope(40, -1, 60, 1))), 1) << "the spatial index";
}

}  // namespace
}  // namespace vorn

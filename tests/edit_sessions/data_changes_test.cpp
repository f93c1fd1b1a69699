/*
 * Lists the pending edits of several tables as differences between the stored and the current row,
 * and checks their ids, heights and changed fields. Rows added through the plain tables are stored
 * at once and count as no edit, while writes through tables opened from the wrapping workspace are
 * recorded by its sessions. A changes object has to be bound to that workspace with Init before it
 * can list anything; its cursors are then read to their end.
 */
#include <vorn/id_sets.h>

#include "edit_sessions/owned_sessions.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class DataChangesTest : public testing::Test {
 protected:
  Ref<IDataChangesEx> changesOf(IWorkspace* workspace, vornEditDataChangesType type) {
    const auto changes = create<IDataChangesEx>(CLSID_EditSessionDataChanges);
    EXPECT_EQ(query<IEditDataChangesImpl>(changes)->Init(workspace, type), S_OK) << lastError();
    return changes;
  }
  Ref<ITable> open(const char16_t* name) {
    Ref<ITable> table;
    EXPECT_EQ(query<IWorkspaceOpen>(workspace_)->OpenTable(BString(name), table.out()), S_OK);
    return table;
  }

  const Folder folder_;
  const Ref<IWorkspace> real_ = newWorkspace(folder_.file());
  const Ref<ITable> trees_ = newTrees(real_), shrubs_ = newTrees(real_, u"Shrubs"), rest_ = newTrees(real_, u"Rest");
  // Members are built in the order of their declaration and destroyed in reverse, so the tables
  // exist before they are handed over here, and folder_ outlives the workspaces whose file lies in
  // it.
  const Ref<IWorkspace> workspace_ = make<OwningWorkspace, IWorkspace>(real_, std::vector{trees_, shrubs_, rest_});
  const BString treesName_ = u"Trees";
};

struct Difference {
  int64_t id;
  int32_t current, stored;  // the heights; 0 if there is no row
  // Indexes of the fields whose values differ. Empty for an insert or a delete, and for an update
  // that wrote the value a field already had.
  std::vector<int32_t> fields;
  friend bool operator==(const Difference&, const Difference&) = default;
};
std::ostream& operator<<(std::ostream& out, const Difference& difference) {
  return out << difference.id << ": " << difference.stored << "->" << difference.current;
}

std::vector<Difference> differencesOf(const Ref<IDataChangesEx>& changes, BSTR table, vornDifferenceKind kind) {
  Ref<IDifferenceCursorEx> cursor;
  EXPECT_EQ(changes->CreateDifferenceCursorEx(table, kind, cursor.out()), S_OK) << lastError();
  std::vector<Difference> found;
  for (;;) {
    // Declared inside the loop so that each round starts with heights of 0 and empty references:
    // an insert has no stored row and a delete no current one.
    Difference next{};
    Ref<IRow> current, stored;
    Ref<ILongArray> fields;
    const HRESULT result = cursor->Next(&next.id, current.out(), stored.out(), fields.out());
    if (result != S_OK) {
      EXPECT_EQ(result, S_FALSE) << lastError();
      // The end shows in two ways, as S_FALSE and as an id of -1.
      EXPECT_EQ(next.id, -1);
      return found;
    }
    for (int32_t i = 0; i < ask(*fields, &ILongArray::get_Count); ++i) {
      next.fields.push_back(-1);
      check(fields->get_Element(i, &next.fields.back()));
    }
    if (current) next.current = valueOf(current, kHeight).lVal;
    if (stored) next.stored = valueOf(stored, kHeight).lVal;
    found.push_back(next);
  }
}

TEST_F(DataChangesTest, ListsTheEditsOfAllTables) {
  const int64_t a = addTree(trees_, 1), b = addTree(trees_, 2), c = addTree(trees_, 3);
  const auto all = changesOf(workspace_.get(), vornEditDataChangesSession);
  EXPECT_THAT(modifiedClasses(all), ElementsAre());
  const auto trees = open(u"Trees");
  setHeights(trees, among({a}), 10);
  const auto session = query<IEditSession>(trees);
  EXPECT_EQ(session->StartEditOperation(), S_OK);
  const int64_t d = addTree(trees, 4);
  deleteRows(trees, among({b}));
  setHeights(trees, among({c}), 3);  // to the value that it has
  addTree(open(u"Shrubs"), 1);

  EXPECT_THAT(modifiedClasses(all), ElementsAre(u"Trees", u"Shrubs"));
  EXPECT_THAT(differencesOf(all, treesName_, vornDifferenceInsert), ElementsAre(Difference{d, 4, 0}));
  EXPECT_THAT(differencesOf(all, treesName_, vornDifferenceDelete), ElementsAre(Difference{b, 0, 2}));
  // c was written with its own height of 3, so it counts as updated, 3->3, but lists no changed
  // field.
  EXPECT_THAT(differencesOf(all, treesName_, vornDifferenceUpdate),
              UnorderedElementsAre(Difference{a, 10, 1, {kHeight}}, Difference{c, 3, 3}));

  const auto latest = changesOf(workspace_.get(), vornEditDataChangesOperation);
  // The operation was started on the session of Trees alone, and the row in Shrubs was added
  // outside of it.
  EXPECT_THAT(modifiedClasses(latest), ElementsAre(u"Trees"));
  EXPECT_THAT(differencesOf(latest, treesName_, vornDifferenceInsert), ElementsAre(Difference{d, 4, 0}));
  // a changed before the operation began and c got the value it had, so neither counts here,
  // although the session's list above has both.
  EXPECT_THAT(differencesOf(latest, treesName_, vornDifferenceUpdate), ElementsAre());
  EXPECT_THAT(differencesOf(latest, BString(u"Rest"), vornDifferenceInsert), ElementsAre());

  const auto single = query<IEditSessionChanges>(trees);
  Ref<IPropertySet> found;
  EXPECT_EQ(single->GetChanges(vornEditDataChangesSession, VARIANT_TRUE, VARIANT_FALSE, VARIANT_FALSE, found.out()),
            S_OK);
  EXPECT_EQ(ask(*found, &IPropertySet::get_Count), 1);
  // An unknown type yields S_FALSE and an empty set that replaces the earlier one, not an error.
  EXPECT_EQ(single->GetChanges(2, VARIANT_TRUE, VARIANT_TRUE, VARIANT_TRUE, found.out()), S_FALSE);
  EXPECT_EQ(ask(*found, &IPropertySet::get_Count), 0);
  Ref<ICursor> cursor;
  Ref<IRow> row;
  // The base row is the stored one, with height 1 and not the pending 10.
  EXPECT_EQ(single->GetBaseRow(a, cursor.out(), row.out()), S_OK);
  EXPECT_EQ(valueOf(row, kHeight).lVal, 1);

  Ref<IFIDSet> ids;
  EXPECT_EQ(all->GetChangedIDs(treesName_, 3, ids.out()), E_FAIL);
  EXPECT_EQ(all->GetChangedIDs(BString(u"None"), 0, ids.out()), error::TableNotFound);
}

TEST_F(DataChangesTest, ReadsManyRowsInBatches) {
  constexpr int64_t kRows = 100;
  for (int32_t i = 1; i <= kRows; ++i) addTree(trees_, i);
  const auto trees = open(u"Trees");
  // With no ids given, the height of every row is set, so all 100 rows become updates.
  setHeights(trees, {}, 500);
  const auto changes = changesOf(workspace_.get(), vornEditDataChangesSession);
  Ref<IDifferenceCursor> cursor;
  ASSERT_EQ(changes->CreateDifferenceCursor(treesName_, vornDifferenceUpdate, cursor.out()), S_OK) << lastError();
  // Rows that disappear from the table or the session meanwhile are skipped: here all of a batch, and one of the next.
  check(trees_->DeleteSearchedRows(where(u"OBJECTID BETWEEN 41 AND 81").get()));
  std::vector<int64_t> ids, expected;
  Ref<IRow> row;
  for (int64_t id = 0; fetched(cursor->Next(&id, row.out()));) ids.push_back(id);
  for (int64_t id = 1; id <= kRows; ++id)
    if (id < 41 || id > 81) expected.push_back(id);
  // Of 100 rows, 41 to 81 are gone: the 40 of the second batch and the first of the third. The
  // cursor must go on past an empty batch and deliver the other 59.
  EXPECT_THAT(ids, testing::UnorderedElementsAreArray(expected));
  // The order of the first batch is that of the hash table: by id / 16 first.
  EXPECT_TRUE(std::is_sorted(ids.begin(), ids.begin() + 40));
}

TEST_F(DataChangesTest, RefusesWorkspacesThatRecordNoEdits) {
  const auto changes = create<IDataChangesEx>(CLSID_EditSessionDataChanges);
  Ref<IEnumBSTR> names;
  EXPECT_EQ(changes->get_ModifiedClasses(names.out()), E_POINTER);
  const auto init = query<IEditDataChangesImpl>(changes);
  EXPECT_EQ(init->Init(nullptr, vornEditDataChangesSession), E_POINTER);
  // Init accepts a type that it does not know; the first query is what refuses it.
  EXPECT_EQ(init->Init(workspace_.get(), vornEditDataChangesType{2}), S_OK);
  EXPECT_EQ(changes->get_ModifiedClasses(names.out()), E_INVALIDARG);
  // Even while it is being edited, the plain workspace is refused, because its edits are not
  // recorded by sessions.
  check(query<IWorkspaceEdit>(real_)->StartEditing());
  EXPECT_EQ(init->Init(real_.get(), vornEditDataChangesSession), error::NotSupported);
  check(query<IWorkspaceEdit>(real_)->StopEditing(VARIANT_FALSE));

  int64_t id = 0;
  Ref<IRow> row;
  // A cursor that was created on its own, not by a changes object, is at its end at once.
  EXPECT_EQ(create<IDifferenceCursor>(CLSID_EditSessionDifferenceCursor)->Next(&id, row.out()), S_FALSE);
  EXPECT_EQ(id, -1);
}

}  // namespace
}  // namespace vorn

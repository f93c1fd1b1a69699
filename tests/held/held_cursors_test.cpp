// Cursors that read their rows in batches while another client changes the table.
#include <vorn/cursors.h>
#include <vorn/joined_tables.h>

#include "core/tables/searches.h"
#include "relationship_objects/related.h"
#include "sorting/sorts.h"

namespace vorn::stored {
namespace {

// Friend in Lots runs from 1,000,001 to 1,001,100 while ObjectIDs and Parent stay within 1 to
// 1,100, so a value taken from a wrong column cannot pass for the right one.
constexpr int32_t kRows = 1100, kFirstFriend = 1'000'000;  // more rows than a batch has

// Owners and Lots get equally many rows with the same ids, and each lot names the owner with its
// own id as Parent. A joined row therefore has one number for both sides, and its expected Friend
// can be computed from its ObjectID alone.
class HeldCursorsTest : public RelatedTest {
 protected:
  // The tables and the relationship class are member initializers, so they exist before this body
  // fills them. Owner 7 gets Friend 7 and lot 7 gets 1,000,007, which tells the two tables apart
  // in a join.
  explicit HeldCursorsTest(const Guid& factory = CLSID_LocalWorkspaceFactory) : RelatedTest(factory) {
    fill(owners, 0);
    fill(lots, kFirstFriend);
  }

  // The value of Friend follows the ObjectID, which is also the value of Parent.
  static void fill(const Ref<ITable>& table, int32_t firstFriend) {
    // The ids are not passed in. The loop relies on a new table numbering its rows from 1, so that
    // the row inserted with id 7 as Parent also has ObjectID 7.
    const auto rows = openInsert(table);
    for (int32_t id = 1; id <= kRows; ++id)
      check(rows->InsertRow(newBuffer(table, {{}, u"code", u"ref", id, firstFriend + id}).get(), nullptr));
    check(rows->Flush());
  }
  Ref<ITable> join(bool staysInMemory = false) const {
    Ref<IRelQueryTable> joined;
    check(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
              ->Open(owns.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, flag(staysInMemory), VARIANT_TRUE,
                     joined.out()));
    return query<ITable>(joined);
  }
  // Reads the remaining rows, and returns how the cursor ended.
  static HRESULT readAll(const Ref<ICursor>& rows, int32_t friendField, int& read) {
    // The count grows only after a row has passed the check below. It is not reset here, so a
    // caller that has already read a row starts it at 1.
    for (;; ++read) {
      Ref<IRow> row;
      if (const HRESULT result = rows->NextRow(row.out()); result != S_OK) return result;
      const Variant value = valueOf(row, friendField);
      // The row with ObjectID 7 must hold 1,000,007. The type is tested first, because lVal means
      // nothing in a variant of another type.
      if (value.vt != VT_I4 || value.lVal != kFirstFriend + oidOf(row)) {
        ADD_FAILURE() << "Row " << oidOf(row) << " has the value of another field or table.";
        return E_FAIL;
      }
    }
  }

  // Whether a cursor has returned all rows as they were when it was opened, or has refused to go on.
  static bool isSound(HRESULT ended, int read) {
    // S_FALSE is the normal end of a cursor and counts only with all 1,100 rows. An end after
    // fewer rows, without an error, is the silent loss that these tests look for.
    return ended == error::CursorInvalidated || (ended == S_FALSE && read == kRows);
  }

  // The order of these members matters: owns is made from owners and lots, and members are
  // initialized in the order of their declaration. The last one opens the same folder a second
  // time and plays the other client.
  const Ref<ITable> owners = table(u"Owners"), lots = table(u"Lots");
  const Ref<IRelationshipClass> owns = relate(u"Owns", owners, lots);
  const Ref<IWorkspace> elsewhere = openWorkspace(folder.file());
};

// One way to open a cursor over the lots. The lambdas capture nothing, so they convert to plain
// function pointers, and each takes from the three arguments what it needs. A joined table
// qualifies its field names, hence the different field there.
struct BatchReading {
  const char* name;
  Ref<ICursor> (*open)(const Ref<ITable>& lots, const Ref<IRelationshipClass>& owns, const Ref<ITable>& joined);
  const char16_t* field = u"Friend";
};
const BatchReading kBatchReadings[] = {
    {"Sorted",
     [](const auto& lots, const auto&, const auto&) {
       const auto sort = newSort(lots, u"Friend", Place::Memory);
       check(sort->Sort(nullptr));
       return rowsOf(sort);
     }},
    {"Related",
     [](const auto&, const auto& owns, const auto&) {
       Ref<ICursor> rows;
       check(query<IRelationshipClassObjectIds>(owns)->QueryRelatedUsingObjectIDs(
           selections::idSetOf(range(1, kRows)).get(), vornRelRoleOrigin, nullptr, VARIANT_FALSE, rows.out()));
       return rows;
     }},
    {"OfManyKeys",
     [](const auto& lots, const auto&, const auto&) {
       // The keys 1 to 1,100 are looked up in Parent, where each occurs once, so this reading also
       // returns each lot exactly once.
       const auto keys = create<IVariantArray>(CLSID_VariantArray);
       for (int32_t id = 1; id <= kRows; ++id) {
         const Variant key(id);
         check(keys->Add(&key));
       }
       const auto rows = create<IBatchedInQueryCursorImpl>(CLSID_BatchedInQueryCursorImpl);
       check(rows->Setup(lots.get(), keys.get(), BString(u"Parent"), VARIANT_FALSE, VARIANT_FALSE, BString(u"*"),
                         nullptr));
       return query<ICursor>(rows);
     }},
    {"JoinedByIds",
     [](const auto&, const auto&, const auto& joined) {
       Ref<ICursor> rows;
       check(joined->GetRows(selections::idArrayOf(range(1, kRows)), VARIANT_FALSE, rows.out()));
       return rows;
     },
     u"Lots.Friend"},
    {"JoinedAndSelected",
     [](const auto&, const auto&, const auto& joined) {
       Ref<ISelectionSet> selected;
       check(joined->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selected.out()));
       return searchIn(selected);
     },
     u"Lots.Friend"},
};

// Runs each reading in both kinds of workspace. The first part of the parameter goes to the
// fixture's constructor, the second is used when the cursor is opened.
class HeldBatchesTest : public HeldCursorsTest, public testing::WithParamInterface<std::tuple<Guid, BatchReading>> {
 protected:
  HeldBatchesTest() : HeldCursorsTest(std::get<0>(GetParam())) {}

  // Reads one row, and the others after the change.
  HRESULT readOver(const std::function<void(ITable&)>& change, int& read) {
    const BatchReading& reading = std::get<1>(GetParam());
    const auto rows = reading.open(lots, owns, join());
    int32_t index = -1;
    // The position is looked up once, before the change, as a client would do it. If the cursor
    // silently took over the new fields, this position would lead to another value and readAll
    // would report it.
    check(rows->FindField(BString(reading.field), &index));
    // One row is read first, so that the change meets a cursor that is under way and still has
    // later batches to fetch.
    EXPECT_TRUE(next(rows));
    change(*openTable(elsewhere, u"Lots"));
    // The argument sets the count to 1 for the row read above and then passes the variable by
    // reference. A complete reading therefore ends at 1,100 and not at 1,099.
    return readAll(rows, index, read = 1);
  }
};
INSTANTIATE_TEST_SUITE_P(, HeldBatchesTest,
                         testing::Combine(testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                                          testing::ValuesIn(kBatchReadings)),
                         [](const auto& tested) {
                           // Gives names such as FolderSorted or LocalRelated.
                           return std::string(std::get<0>(tested.param) == CLSID_FolderWorkspaceFactory ? "Folder"
                                                                                                        : "Local") +
                                  std::get<1>(tested.param).name;
                         });

TEST_P(HeldBatchesTest, KeepTheirFieldsToTheEnd) {
  int read = 0;
  // An added field takes nothing away from an open cursor, so here a refusal is not accepted: the
  // reading must reach its normal end.
  EXPECT_EQ(readOver([](ITable& table) { check(table.AddField(newField(u"New", vornFieldTypeInteger).get())); }, read),
            S_FALSE)
      << lastError();
  EXPECT_EQ(read, kRows);
  // Code stands before Friend, so its deletion moves Friend in Lots from position 4 to 3. The
  // cursor may finish with the old layout or refuse, but must not return shifted values. The
  // second reading works on the same table, which by now has the field New.
  const HRESULT ended =
      readOver([](ITable& table) { check(table.DeleteField(fieldOf(Ref(&table), u"Code").get())); }, read);
  EXPECT_TRUE(isSound(ended, read)) << read << " rows, " << lastError();
}

TEST_F(HeldCursorsTest, SelectedRowsOfAJoinComeFromTheTableThatWasSelected) {
  Ref<ISelectionSet> selected;
  check(join()->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selected.out()));
  const auto rows = searchIn(selected);
  int32_t index = -1;
  check(rows->FindField(BString(u"Lots.Friend"), &index));
  ASSERT_TRUE(next(rows));
  // The selected table lives on under another name, and the next line puts a different table in
  // its place under the old name. A cursor that finds its table again by name would read the wrong
  // one.
  check(query<IDataset>(openTable(elsewhere, u"Lots"))->Rename(BString(u"OldLots")));
  // The new rows have the same ids, but their Friend equals the id. Row 500 would give 500 instead
  // of 1,000,500, which readAll reports.
  fill(table(u"Lots"), 0);
  int read = 1;
  const HRESULT ended = readAll(rows, index, read);
  EXPECT_TRUE(isSound(ended, read)) << read << " rows, " << lastError();
}

TEST_F(HeldCursorsTest, SelectedRowsOfAJoinAreAllReadAlthoughOthersAreDeselected) {
  Ref<ISelectionSet> selected;
  check(join()->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selected.out()));
  const auto rows = searchIn(selected);
  EXPECT_TRUE(next(rows));
  // These are the 1,099 rows that the cursor has not returned yet. Removing them from the
  // selection must not shorten a reading that has begun.
  const auto others = range(2, kRows);
  check(selected->RemoveList(std::ssize(others), others.data()));
  EXPECT_EQ(oidsOf(rows).size(), others.size());
}

TEST_F(HeldCursorsTest, FailIfTheirClausesNameAFieldThatIsDeletedBeforeTheFirstRow) {
  std::vector<Ref<ICursor>> cursors;
  for (const auto& filter : {where(u"Code = 'code'"), ordered(u"", u"ORDER BY Code")}) {
    // Only the ObjectID is returned, so Code occurs in nothing but the WHERE or ORDER BY clause.
    // The cursor has to notice the deletion although no returned field is missing.
    check(filter->put_SubFields(BString(u"OBJECTID")));
    cursors.push_back(search(lots, filter));
  }
  check(openTable(elsewhere, u"Lots")->DeleteField(fieldOf(lots, u"Code").get()));
  // The second call makes sure that the failure lasts and does not turn into an ordinary end of
  // the rows.
  for (const auto& rows : cursors)
    for (int call = 0; call < 2; ++call)
      EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated) << lastError();
}

// The last field of the copied table is deleted before its next rows are copied.
TEST_F(HeldCursorsTest, AJoinInMemoryFailsIfAFieldIsDeleted) {
  const auto joined = join(true);
  const auto rows = search(joined);
  ASSERT_TRUE(next(rows));
  check(openTable(elsewhere, u"Owners")->DeleteField(fieldOf(owners, u"Friend").get()));
  HRESULT result = S_OK;
  // The loop stops at the first result other than S_OK. A normal end would stop it too, and then
  // fail the expectation below.
  for (Ref<IRow> row; result == S_OK;) result = rows->NextRow(row.out());
  EXPECT_EQ(result, error::CursorInvalidated) << lastError();
}

// Once a session has edits, open cursors return its rows, which have the present fields.
TEST(HeldFolderCursorsTest, FailInALaterSessionIfFieldsHaveMoved) {
  // Declared first and so destroyed last, after the workspace and the cursors that use its files.
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto trees = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Unused", vornFieldTypeInteger),
                                         newField(u"Height", vornFieldTypeInteger)}));
  for (const int height : {10, 20}) insert(trees, {{}, {}, height});
  // The cursor leaves out Unused, so the field deleted below is not one that it returns. What
  // changes for it is the position of Height, from 2 to 1.
  const auto rows = update(trees, where(u"", u"ID, Height"));
  ASSERT_TRUE(next(rows));
  check(trees->DeleteField(fieldOf(trees, u"Unused").get()));
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  const auto edited = getRow(trees, 2);
  // Position 1 is Height now that Unused is gone. Storing row 2 in the session means that the next
  // row of the cursor has an edit with the new layout, which does not fit the old one.
  setValue(edited, 1, 21);
  check(edited->Store());
  Ref<IRow> row;
  EXPECT_EQ(rows->NextRow(row.out()), error::CursorInvalidated) << lastError();
}

// A colleague changes the fields while cursors of a session are open.
TEST(HeldFolderCursorsTest, KeepTheirFieldsInTheSessionOrFail) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto trees = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Unused", vornFieldTypeInteger),
                                         newField(u"Height", vornFieldTypeInteger)}));
  // Ids and heights are equal at the start, so the height of an unedited row tells which row was
  // read.
  for (const int height : {1, 2, 3, 4}) insert(trees, {{}, {}, height});
  const auto elsewhere = openTable(openWorkspace(folder.file()), u"Trees");
  const auto session = query<IWorkspaceEdit>(workspace);
  check(session->StartEditing());
  Ref<ICursor> byIds;
  check(trees->GetRows(selections::idArrayOf(std::vector<int64_t>{1, 2, 3, 4}), VARIANT_FALSE, byIds.out()));
  const Ref<ICursor> searches[] = {search(trees), search(trees, where(u"", u"ID, Height")), update(trees)};
  // Each search has read one row before the fields change, and so has the cursor by ids, which is
  // checked for its value in the next line.
  for (const auto& rows : searches) EXPECT_TRUE(next(rows));
  EXPECT_EQ(valueOf(next(byIds), 2).lVal, 1);
  const auto inserting = openInsert(trees, false);

  // The new field comes last, so Height stays at position 2 and the old positions remain usable.
  ASSERT_EQ(elsewhere->AddField(newField(u"New", vornFieldTypeInteger).get()), S_OK) << lastError();
  const auto edited = getRow(trees, 2);
  setValue(edited, 2, 20);
  ASSERT_EQ(edited->Store(), S_OK) << lastError();
  // The searches now have to refuse, whereas the cursor by ids goes on below and returns the
  // edited row 2 with its height of 20.
  for (const auto& rows : searches) EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
  EXPECT_EQ(valueOf(next(byIds), 2).lVal, 20);
  // The insert cursor is older than the new field, but the buffer is made from the present fields.
  // The row is accepted, which makes five with the four from the start.
  EXPECT_EQ(inserting->InsertRow(newBuffer(trees, {{}, {}, 5}).get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(count(trees), 5);
  check(session->StopEditing(VARIANT_TRUE));

  check(session->StartEditing());
  // Unlike the added field, this deletion moves Height from position 2 to 1, so the cursor by ids,
  // which survived the first change, must now refuse as well.
  check(elsewhere->DeleteField(fieldOf(elsewhere, u"Unused").get()));
  EXPECT_EQ(byIds->NextRow(Ref<IRow>().out()), error::CursorInvalidated) << lastError();
}

// A colleague deletes the field before the session begins.
TEST(HeldFolderCursorsTest, InsertNoRowWithoutTheValueOfADeletedField) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto trees = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Height", vornFieldTypeInteger),
                                         newField(u"Species", vornFieldTypeString, 9)}));
  const auto rows = openInsert(trees, false);
  // Cursor and buffer are both made while Species still exists, and the buffer holds a value for
  // it.
  const auto buffer = newBuffer(trees, {{}, 10, u"oak"});
  const auto elsewhere = openTable(openWorkspace(folder.file()), u"Trees");
  check(elsewhere->DeleteField(fieldOf(elsewhere, u"Species").get()));
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  // Inserting the rest of the buffer would lose "oak" without a word. The insertion must fail as a
  // whole, and the count shows that no part of the row was stored.
  EXPECT_EQ(rows->InsertRow(buffer.get(), nullptr), error::CursorInvalidated) << lastError();
  EXPECT_EQ(count(trees), 0);
}

}  // namespace
}  // namespace vorn::stored

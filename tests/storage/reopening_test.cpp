/*
 * Checks that a workspace gives current answers when tables are closed and opened again, or when
 * similar statements are repeated. Most steps open a table as a temporary, so it is released at
 * the end of the statement and the next step has to open it anew. In between, a second connection
 * or a transaction of the same workspace changes the table. Other tests compare the results of
 * many forms of a where clause, and store a feature that was read without its shape.
 */
#include "storage/rows.h"

namespace vorn::stored {
namespace {

class ReopeningTest : public testing::Test {
 protected:
  // Members are initialized in the order of their declaration: the folder must exist before the
  // workspace creates its file, and the file before the second connection opens it.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  // Another connection to the same file.
  const Ref<IWorkspace> other = openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory);
};

TEST_F(ReopeningTest, AClosedTableShowsTheChangesOfOthers) {
  newTable(workspace, u"Trees",
           newFields({newField(u"ID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger)}));
  EXPECT_EQ(indexOf(openTable(workspace, u"Trees"), u"Height"), -1);

  ASSERT_EQ(openTable(other, u"Trees")->AddField(newField(u"Height", vornFieldTypeDouble).get()), S_OK);
  // The name in capitals must lead to the same table with its new field. ID and Kind have the
  // indexes 0 and 1, so Height has 2.
  EXPECT_EQ(indexOf(openTable(workspace, u"TREES"), u"Height"), 2);

  // This does not change the SQL table.
  ASSERT_EQ(query<IClassSubtypes>(openTable(other, u"Trees"))->put_SubtypeFieldName(BString(u"Kind")), S_OK);
  VARIANT_BOOL has = VARIANT_FALSE;
  EXPECT_EQ(query<IClassSubtypes>(openTable(workspace, u"Trees"))->get_HasSubtype(&has), S_OK);
  EXPECT_TRUE(has);

  ASSERT_EQ(query<IDataset>(openTable(other, u"Trees"))->Delete(), S_OK);
  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->OpenTable(BString(u"Trees"), table.out()), error::TableNotFound);
}

TEST_F(ReopeningTest, AClosedTableShowsTheChangesOfItsTransaction) {
  const auto createTrees = [&](const char16_t* field) {
    newTable(workspace, u"Trees",
             newFields({newField(u"ID", vornFieldTypeOID), newField(field, vornFieldTypeInteger)}));
  };
  createTrees(u"Kind");
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  insert(openTable(workspace, u"Trees"), {{}, 5});
  EXPECT_EQ(count(openTable(workspace, u"Trees")), 1);

  // Replaces the table by one of the same name with another field, inside the transaction. After
  // the abort, the first table with Kind must be back, so nothing remembered from the second may
  // be used.
  ASSERT_EQ(query<IDataset>(openTable(workspace, u"Trees"))->Delete(), S_OK);
  createTrees(u"Height");
  EXPECT_EQ(indexOf(openTable(workspace, u"Trees"), u"Height"), 1);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(indexOf(openTable(workspace, u"Trees"), u"Kind"), 1);
}

TEST_F(ReopeningTest, ComparisonsFindTheSameRowsInEveryForm) {
  const auto table = newTable(workspace, u"Trees",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString),
                                         newField(u"Age", vornFieldTypeInteger)}));
  insert(table, {{}, u"oak", 5});
  insert(table, {{}, u"Oak", 6});
  insert(table, {{}, u"O'Brien", 7});
  // Name and Age hold the same digits with a different sign and type. `Name IN (8, 5)` must match
  // the text '8', and `age in (-8)` the number.
  insert(table, {{}, u"8", -8});
  for (const auto& [clause, found] :
       std::vector<std::pair<const char16_t*, int>>{{u"Name = 'oak'", 1},
                                                    {u"Name = 'Oak'", 1},
                                                    {u"name='elm'", 0},
                                                    {u"Name = 'O''Brien'", 1},
                                                    {u"Age = '6'", 1},
                                                    {u"'oak' = Name", 1},
                                                    {u"Name = 'oak' OR Age = 7", 2},
                                                    {u"Age IN (5, 7, 7)", 2},
                                                    {u"age in (-8)", 1},
                                                    {u"Name IN (8, 5)", 1},
                                                    {u"Age IN (5.0, 6)", 2},
                                                    {u"Age IN (99999999999999999999)", 0},
                                                    {u"Age IN (5, 6) AND Name = 'Oak'", 1}})
    EXPECT_EQ(count(table, where(clause)), found) << toUtf8(clause);
  // Removes the row with age 5; 'Oak' stays because the comparison respects case. The next delete
  // removes age 6 and finds nothing for 9, which leaves O'Brien and 8.
  EXPECT_EQ(table->DeleteSearchedRows(where(u"Name = 'oak'").get()), S_OK);
  EXPECT_EQ(table->DeleteSearchedRows(where(u"Age IN (6, 9)").get()), S_OK);
  EXPECT_EQ(count(table), 2);
}

TEST_F(ReopeningTest, AFeatureThatWasReadWithoutItsShapeKeepsIt) {
  const auto table = query<ITable>(
      newFeatureClass(workspace, u"Trees",
                      newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"Name", vornFieldTypeString)})));
  const auto point = create<IPoint>(CLSID_Point);
  EXPECT_EQ(point->PutCoords(1, 2), S_OK);
  const int64_t oid = insert(table, {{}, Ref<IGeometry>(point), u"Oak"});
  // The subfields leave out Shape, so the row does not know its value. Recycling is off because
  // the row is changed and stored after its cursor has gone.
  const auto row = next(search(table, where(u"Name = 'Oak'", u"ID, Name"), false));
  setValue(row, 2, u"Elm");
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  // Reads the row again with all its fields. Storing must not have written an empty shape over the
  // point, and VT_UNKNOWN shows that an object is still there.
  const auto stored = getRow(table, oid);
  EXPECT_EQ(view(valueOf(stored, 2).bstrVal), u"Elm");
  EXPECT_EQ(valueOf(stored, 1).vt, VT_UNKNOWN);
}

}  // namespace
}  // namespace vorn::stored

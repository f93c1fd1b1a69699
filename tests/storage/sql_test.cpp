// A workspace's SQL syntax, and the statements that it runs for clients.
#include "geometry/shapes.h"
#include "storage/rows.h"
#include "support/failing_calls.h"

namespace vorn {
namespace {

using namespace stored;

// An absent part prints as the word null, so a case below can compare all four parts of a name as
// one line of text.
std::string utf8(const BString& text) { return text ? std::filesystem::path(text.str()).string() : "null"; }

TEST(WorkspaceSqlTest, NamesAreQualifiedAndParsed) {
  const Folder folder;
  const auto syntax = query<ISQLSyntax>(newWorkspace(folder.file()));
  BString name;
  EXPECT_EQ(syntax->QualifyTableName(nullptr, nullptr, BString(u"T"), name.out()), S_OK);
  EXPECT_EQ(utf8(name), "T");
  EXPECT_EQ(syntax->QualifyColumnName(BString(u"T"), BString(u"*"), name.out()), S_OK);
  EXPECT_EQ(utf8(name), "T.*");
  // Parts are filled from the right: the last is the column, and the ones before it are table,
  // owner and database. Quotes are removed, and a dot between them does not split the name, so
  // "a.b"."C" gives table a.b and column C.
  const struct {
    const char16_t* name;
    const char* parts;
  } cases[] = {
      {u"C", "null null null C"},   {u"T.C", "null null T C"},
      {u"d.o.T.C", "d o T C"},      {u"\"a.b\".\"C\"", "null null a.b C"},
      {u"", "null null null null"},
  };
  for (const auto& [text, parts] : cases) {
    BString database, owner, table, column;
    EXPECT_EQ(syntax->ParseColumnName(BString(text), database.out(), owner.out(), table.out(), column.out()), S_OK);
    EXPECT_EQ(utf8(database) + " " + utf8(owner) + " " + utf8(table) + " " + utf8(column), parts);
  }
  BString a, b, c;
  // A table name has at most three parts. The same four parts are valid for ParseColumnName, which
  // has one more to fill.
  EXPECT_EQ(syntax->ParseTableName(BString(u"a.b.c.d"), a.out(), b.out(), c.out()), error::InvalidName);
  const std::u16string brackets(1'000'000, u'[');  // would take hours if each one were searched for its end
  EXPECT_EQ(syntax->ParseTableName(BString(brackets), a.out(), b.out(), c.out()), S_OK);
  // Brackets without an end are ordinary characters, so the whole text comes back as the table's
  // name.
  EXPECT_EQ(c.view(), brackets);
  EXPECT_EQ(syntax->GetSpecialCharacter(vornSQLOpeningQuote, name.out()), S_OK);
  EXPECT_EQ(utf8(name), "\"");
  // S_FALSE is a success code, so a caller must compare with S_OK to know whether it got a name.
  EXPECT_EQ(syntax->GetFunctionName(999, name.out()), S_FALSE);
}

TEST(WorkspaceSqlTest, AFileWhoseSchemaUsesRegexpOpens) {
  const Folder folder;
  // Only the file is wanted here. The table is then created without its check, and the check is
  // written straight into the stored schema text, where doubled quotes stand for single ones.
  newWorkspace(folder.file());
  // Without the function, SQLite loads such a table but does not create it.
  runAsOtherTool(folder.file(),
                 "CREATE TABLE Codes (Code); PRAGMA writable_schema = ON; UPDATE sqlite_schema SET sql = "
                 "'CREATE TABLE Codes (Code CHECK (Code REGEXP ''^Q''))' WHERE name = 'Codes'");
  EXPECT_TRUE(openTable(openWorkspace(folder.file()), u"Codes"));
}

// Gives each test a new file with a plain table A and a feature class Places. The table
// vorn_shapes_2, which several tests name, has a row for each shape in Places.
class StatementTest : public testing::Test {
 protected:
  StatementTest() {
    newTable(workspace, u"A",
             newFields({newField(u"ID", vornFieldTypeOID), newField(u"X", vornFieldTypeInteger),
                        newField(u"T", vornFieldTypeString)}));
    newFeatureClass(workspace, u"Places",
                    newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)}));
  }
  HRESULT run(const std::u16string& sql) { return workspace->ExecuteSQL(BString(sql)); }
  // Returns the number of rows of A that match the condition.
  int64_t count(const char16_t* condition) {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    EXPECT_EQ(filter->put_WhereClause(BString(condition)), S_OK);
    // A failed call leaves -1, which cannot pass for an expected count of 0.
    int64_t rows = -1;
    EXPECT_EQ(openTable(workspace, u"A")->RowCount(filter.get(), &rows), S_OK) << lastError();
    return rows;
  }

  // The folder must be declared before the workspace: members are initialized in this order,
  // before the constructor's body uses them, and destroyed in reverse, so the workspace is
  // released while its folder still exists.
  const Folder folder;
  Ref<IWorkspace> workspace = newOlderWorkspace(folder.file());
};

TEST_F(StatementTest, ClientSqlIsTranslated) {
  // The semicolon and dashes inside 'A;--' are data and must not end the statement or start a
  // comment, while the final semicolon is accepted.
  EXPECT_EQ(run(u"INSERT INTO A (X, T) SELECT 1, 'b' UNION SELECT 2, 'A;--' UNION SELECT 3, 'c';"), S_OK);
  // SQLite takes no table name before a column that SET assigns, so A.X and A.T have to be
  // translated. The highest X is 3, and its row becomes (13, 'C').
  EXPECT_EQ(run(u"UPDATE A SET A.X = A.X + 10, A.T = upper(A.T) WHERE A.X IN (SELECT max(X) FROM A)"), S_OK)
      << lastError();
  EXPECT_EQ(count(u"X = 13 AND T = 'C'"), 1);
  // Operators without spaces and a comment between two tokens must survive translation. Only the
  // row with X = 13 meets the condition, and its text becomes 'Cd'.
  EXPECT_EQ(run(u"UPDATE A SET T = T||'d' WHERE X>=13 AND X<>14 AND X != 1e1/* ten */AND T <> ''"), S_OK)
      << lastError();
  EXPECT_EQ(count(u"T = 'Cd'"), 1);
  // COLLATE CASE is no collation of plain SQLite. Among 'A;--', 'Cd' and 'b' the first in order is
  // 'A;--', so the other two rows go.
  EXPECT_EQ(run(u"DELETE FROM A WHERE A.ID NOT IN (SELECT ID FROM A ORDER BY T COLLATE CASE LIMIT 1)"), S_OK)
      << lastError();
  EXPECT_EQ(count(u"T = 'A;--'"), 1);
  EXPECT_EQ(count(u"1 = 1"), 1);
}

TEST_F(StatementTest, UnsafeAndInvalidStatementsAreRejected) {
  // This row is the witness: if one of the refused deletions ran after all, the count at the end
  // would not be 1.
  ASSERT_EQ(run(u"INSERT INTO A (X) VALUES (1)"), S_OK);
  const auto other = folder.file("other.db");
  const std::u16string attach = u"ATTACH '" + std::filesystem::path(other).u16string() + u"' AS other";
  const std::u16string compact = u"VACUUM INTO '" + std::filesystem::path(other).u16string() + u"'";
  std::u16string deep = u"DELETE FROM A WHERE T";
  // Each COLLATE wraps the expression before it, so this nests 100,000 levels deep. It must come
  // back as an error rather than exhaust the stack.
  for (int i = 0; i < 100000; ++i) deep += u" COLLATE NOCASE";
  // A leading comment must not hide what kind of statement follows. The text with a null character
  // is given its length, 13 + 1 + 8 = 22, because a plain literal would end at the null and become
  // a valid DELETE of all rows.
  const struct {
    std::u16string sql;
    HRESULT result;
  } cases[] = {
      {deep, error::InvalidSql},
      {attach, error::NotSupported},
      {compact, error::NotSupported},
      {u"/* */ " + compact, error::NotSupported},
      {u"BEGIN", error::NotSupported},
      {u"COMMIT", error::NotSupported},
      {u"PRAGMA writable_schema = 1", error::NotSupported},
      {u"DROP TABLE vorn_ObjectClasses", error::NotSupported},
      {u"DELETE FROM vorn_shapes_2", error::NotSupported},
      {u"DELETE FROM vorn_shapes_2_node", error::InvalidSql},
      {u"DROP TRIGGER vorn_shapes_2_in", error::NotSupported},
      {u"DROP INDEX vorn_RulesOfClass", error::NotSupported},
      {u"CREATE TEMP TABLE A (X)", error::NotSupported},
      {u"CREATE VIEW temp.A AS SELECT 1 AS X", error::NotSupported},
      {u"CREATE TRIGGER Mine AFTER INSERT ON A BEGIN DELETE FROM vorn_shapes_2; END", error::NotSupported},
      {u"ALTER TABLE A ADD COLUMN Y", error::NotSupported},
      {u"DELETE FROM A; DROP TABLE A", error::InvalidSql},
      {std::u16string(u"DELETE FROM A\0 WHERE 0", 22), error::InvalidSql},
      {u"DELETE FROM B", error::TableNotFound},
      {u"UPDATE A SET Z = 1", error::ColumnNotFound},
      {u"", error::InvalidSql},
  };
  for (const auto& [sql, result] : cases) EXPECT_EQ(run(sql), result) << std::filesystem::path(sql) << lastError();
  // Neither ATTACH nor VACUUM INTO may leave a file behind, even though both returned errors.
  EXPECT_FALSE(std::filesystem::exists(other));
  EXPECT_EQ(count(u"1 = 1"), 1);
}

TEST_F(StatementTest, ALackOfMemoryIsNoRefusal) {
  const BString statement(u"UPDATE A SET X = 1");
  bool wasRefused = true;
  // Each pass lets one more request for memory succeed before one is refused. The loop ends with
  // the first pass in which nothing was refused, so the failure has by then moved through the
  // whole statement.
  for (int32_t allowed = 0; wasRefused; ++allowed) {
    const FailingCalls memory(Resource::Memory, allowed, 1);
    const HRESULT result = workspace->ExecuteSQL(statement);
    wasRefused = memory.refused();
    // Another error, such as NotSupported, would blame the statement for what was only a shortage.
    EXPECT_TRUE(result == S_OK || result == E_OUTOFMEMORY) << lastError();
  }
}

TEST_F(StatementTest, OtherProgramsCanUseAnIndexThatIgnoresCase) {
  ASSERT_EQ(run(u"CREATE INDEX ByText ON A (T COLLATE NOCASE)"), S_OK) << lastError();
  ASSERT_EQ(run(u"INSERT INTO A (T) VALUES ('Bäche'), ('BÄume'), ('bÄnke'), ('Bären')"), S_OK) << lastError();
  // SQLite's own NOCASE folds ASCII letters only, so it would tell Ä from ä. Within the workspace
  // the two are equal.
  EXPECT_EQ(count(u"T = 'BÄCHE' COLLATE NOCASE"), 1);
  // The other program has only the built-in NOCASE. It can find and remove these index entries
  // only if they are in the order that its own collation expects, and all four texts begin with b
  // or B.
  runAsOtherTool(folder.file(), "DELETE FROM A WHERE T LIKE 'b%'");
  EXPECT_EQ(count(u"1 = 1"), 0);
}

TEST_F(StatementTest, WhatOtherProgramsDefineKeepsItsMeaning) {
  // These definitions rely on SQLite's built-in meaning: LIKE ignores the case of ASCII letters,
  // and lower leaves É alone. Client SQL differs on both points, so the workspace has to keep the
  // two meanings apart.
  runAsOtherTool(folder.file(),
                 "CREATE INDEX ByLower ON A (lower(T)); CREATE INDEX Oaks ON A (X) WHERE T LIKE 'qu%';"
                 "CREATE VIEW Any AS SELECT * FROM A WHERE T LIKE 'é%' OR T LIKE 'q%';"
                 "CREATE TRIGGER Changed AFTER UPDATE ON A BEGIN UPDATE A SET X = X + 1 WHERE ID = new.ID; END");
  // Reopening makes the workspace read the schema that the other program has just changed.
  workspace = openWorkspace(folder.file());
  ASSERT_EQ(run(u"INSERT INTO A (X, T) VALUES (1, 'Érable'), (1, 'Quercus'), (1, 'quercus')"), S_OK) << lastError();
  const auto row = getRow(openTable(workspace, u"A"), 1);
  setValue(row, 2, u"Épicéa");
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // The trigger raised X of the stored row from 1 to 2. Its own update of A did not fire it again.
  EXPECT_EQ(count(u"X = 2"), 1);
  // In client SQL, LOWER also folds letters beyond ASCII.
  EXPECT_EQ(count(u"LOWER(T) = 'épicéa'"), 1);
  // Client LIKE respects case: 'Quercus' matches the first pattern and not the second, while
  // 'quercus' fails the first.
  EXPECT_EQ(count(u"T LIKE 'Q_erc%' AND NOT T LIKE 'q%'"), 1);
  // The pattern may be an expression, and an escaped ordinary letter stands for itself. The
  // matches are 'Quercus' and 'Épicéa'.
  EXPECT_EQ(count(u"T LIKE 'Q' || '%' OR T LIKE '#É%' ESCAPE '#'"), 2);
  // An escape character with nothing after it matches no text.
  EXPECT_EQ(count(u"T LIKE 'Quercus#' ESCAPE '#'"), 0);
  for (const char16_t* clause : {u"CAST(T AS BLOB) LIKE 'Q%'", u"CAST(T AS BLOB) LIKE 'Q%' ESCAPE '#'"})
    EXPECT_EQ(count(clause), 0) << "no blob is like a string";
  // The view keeps the built-in LIKE, so 'q%' finds both 'Quercus' and 'quercus', and 'é%' does
  // not find 'Épicéa'. The fixture's own count looks at A only, hence the qualified name.
  EXPECT_EQ(stored::count(openTable(workspace, u"Any")), 2);
  ASSERT_EQ(run(u"CREATE TABLE Copy AS SELECT * FROM A WHERE T LIKE 'Q%'"), S_OK) << lastError();
  // This query came from a client, so it respects case and copies 'Quercus' alone.
  EXPECT_EQ(stored::count(openTable(workspace, u"Copy")), 1);
  // REGEXP is tolerated in a schema that another program wrote, but client statements may not use
  // it.
  EXPECT_EQ(run(u"DELETE FROM A WHERE T NOT REGEXP '^Q'"), error::InvalidSql);
  EXPECT_EQ(run(u"DELETE FROM A WHERE T REGEXP T"), error::InvalidSql);
  // The check recomputes index entries. For 'Épicéa' the entry in ByLower must be the built-in
  // result, 'Épicéa', and not the client's 'épicéa'.
  EXPECT_EQ(rowsIn(folder.file(), "PRAGMA integrity_check"), (std::vector<std::string>{"ok"}));
  // Deleting the row makes the other program look up its index entries, which it must be able to
  // compute itself.
  runAsOtherTool(folder.file(), "DELETE FROM A WHERE ID = 1");
}

TEST_F(StatementTest, TheSpatialIndexFollowsRowidChangesAndReplace) {
  const auto places = openTable(workspace, u"Places");
  for (const double x : {1, 2, 3}) insert(places, {{}, point(x, x)});
  // The ID is the rowid, so the row at (2, 2) is now number 7 and its index entry has to move with
  // it.
  ASSERT_EQ(run(u"UPDATE Places SET rowid = 7 WHERE ID = 2"), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(places, lying(vornSpatialRelIntersects, point(2, 2)))), std::vector<int64_t>{7});
  // SQLite runs delete triggers for rows that REPLACE removes only if recursive triggers are on.
  // The new row 1 has no shape, so the old entry must go, which leaves 2 of 3.
  ASSERT_EQ(run(u"REPLACE INTO Places (ID) VALUES (1)"), S_OK) << lastError();
  EXPECT_EQ(stored::count(openTable(workspace, u"vorn_shapes_2")), 2);
}

TEST_F(StatementTest, AnUndoLeavesTheOtherRowsOfAPlainTableAlone) {
  ASSERT_EQ(run(u"CREATE TABLE Plain (ID INTEGER PRIMARY KEY, X INTEGER)"), S_OK) << lastError();
  ASSERT_EQ(run(u"INSERT INTO Plain (X) VALUES (1)"), S_OK) << lastError();
  const auto plain = openTable(workspace, u"Plain");
  // This row is fetched before the edit begins and is still held after the undo.
  const auto held = getRow(plain, 1);
  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
  ASSERT_EQ(edit->StartEditOperation(), S_OK) << lastError();
  Ref<IRow> created;
  ASSERT_EQ(plain->CreateRow(created.out()), S_OK) << lastError();
  ASSERT_EQ(created->Store(), S_OK) << lastError();
  ASSERT_EQ(edit->StopEditOperation(), S_OK) << lastError();
  ASSERT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  // The undo removes the created row only. If it also invalidated row 1, this change could not be
  // stored.
  setValue(held, 1, 5);
  EXPECT_EQ(held->Store(), S_OK) << lastError();
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

TEST_F(StatementTest, ColumnsWithSimilarNamesAreToldApart) {
  // Full case folding turns ß into ss and would make both columns "masse". They must stay
  // distinct, although case is otherwise ignored.
  ASSERT_EQ(run(u"CREATE TABLE Parts (ID INTEGER PRIMARY KEY, Ma\u00DFe TEXT, Masse TEXT)"), S_OK) << lastError();
  ASSERT_EQ(run(u"INSERT INTO Parts VALUES (1, 'a', 'b')"), S_OK) << lastError();
  const auto parts = openTable(workspace, u"Parts");
  EXPECT_EQ(indexOf(parts, u"MASSE"), 2);
  EXPECT_EQ(stored::count(parts, where(u"MASSE = 'b' AND ma\u00DFe = 'a'")), 1);
}

TEST_F(StatementTest, ALockedTableIsNotDropped) {
  const auto lock = query<ISchemaLock>(openTable(workspace, u"A"));
  ASSERT_EQ(lock->ChangeSchemaLock(vornExclusiveSchemaLock), S_OK);
  // The server factory gives a workspace apart from the fixture's, which plays the part of another
  // user.
  EXPECT_EQ(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory)->ExecuteSQL(BString(u"DROP TABLE A")),
            error::LockRefused);
  EXPECT_EQ(run(u"DROP TABLE A"), S_OK) << "the lock's owner may drop the table";
}

TEST_F(StatementTest, ATableDroppedBySqlLeavesNoMetadata) {
  // Held across the drop on purpose: while the old object lives, a new table cannot have its
  // address, so the comparison below proves that a different object was opened.
  const auto places = openTable(workspace, u"Places");
  ASSERT_EQ(run(u"DROP TABLE Places"), S_OK) << lastError();
  Ref<ITable> none;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace)->OpenTable(BString(u"Places"), none.out()), error::TableNotFound);
  ASSERT_EQ(run(u"CREATE TABLE Places (Name TEXT, Height DOUBLE)"), S_OK);
  const auto plain = openTable(workspace, u"Places");
  EXPECT_NE(plain, places);
  // Metadata left from the dropped feature class would make the plain table of the same name look
  // like one.
  EXPECT_FALSE(query<IFeatureClass>(plain));
  EXPECT_TRUE(fieldOf(plain, u"height"));
}

}  // namespace
}  // namespace vorn

/*
 * Checks what a query made of five clause texts returns, against the small tables of the fixture
 * in towns.h. Most tests hand the texts to define or evaluate, then compare the cursor's fields,
 * as written by describe, and its rows, as written by rowsOf, with plain strings. Reading rows
 * uses up the cursor, so each expected row text covers what has not been read before. The later
 * tests cover refused texts, cursors that stay open while the data changes, errors in the middle
 * of a result, and clones.
 */
#include <map>

#include <vorn/query_definitions.h>

#include "framework/cloning/cloning.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

using QueryDefinitions = Towns;

// Returns the fields as "name:type", with a letter for the type.
std::string describe(const Ref<ICursor>& cursor) {
  // A field type missing from this map makes at() throw, so an unexpected type fails the test
  // instead of being skipped.
  const std::map<vornFieldType, const char*> letters = {
      {vornFieldTypeOID, "o"},     {vornFieldTypeSmallInteger, "h"}, {vornFieldTypeInteger, "i"},
      {vornFieldTypeDouble, "d"},  {vornFieldTypeBigInteger, "b"},   {vornFieldTypeString, "s"},
      {vornFieldTypeGeometry, "g"}};
  std::string text;
  for (const auto& field : elementsOf(ask(*cursor, &ICursor::get_Fields)))
    text += (text.empty() ? "" : " ") + toUtf8(ask(*field, &IField::get_Name).view()) + ':' +
            letters.at(ask(*field, &IField::get_Type));
  return text;
}

TEST_F(QueryDefinitions, NameAndTypeTheirFields) {
  // In this view Place is a plain column and keeps the small integer type of Rank, while Twice is
  // an expression and is expected as an integer.
  execute(u"CREATE VIEW Ranks AS SELECT Rank AS Place, Rank * 2 AS Twice FROM Lands");
  // OID has the object ID type only when one table is read directly. In a join the same column is
  // a 64-bit integer, because a land can appear in several rows, and fields take the name of their
  // table as a prefix. A repeated field gets a suffix, as in Name_1. An aggregate over no rows
  // still gives one row, hence "null,null". Expressions get one type for all rows: iif yields 1
  // and 2.5, so the field is a double, and for OID 2 the shift gives 1 << 40 = 1099511627776.
  const struct {
    Texts texts;
    const char *fields, *rows;
  } cases[] = {
      {{u"Lands"}, "OID:o Name:s Rank:h", "1,North,7;2,South,9"},
      {{u"lands", u"", u"Rank > 8"}, "OID:o Name:s Rank:h", "2,South,9"},
      {{u"Lands", u"Lands.Rank, \"Name\", Name", u"Lands.OID = 1"}, "Rank:h Name:s Name_1:s", "7,North,North"},
      {{u"Towns, Lands", u"Towns.Name, Lands.*", u"Land = Lands.OID AND Rank = 7"},
       "Towns.Name:s Lands.OID:b Lands.Name:s Lands.Rank:h",
       "Elm,1,North,7"},
      {{kTownsWithLands, u"*", u"Towns.OID > 2"},
       "Towns.OID:b Towns.Name:s Towns.Land:i Towns.Shape:g Lands.OID:b Lands.Name:s Lands.Rank:h",
       "3,Fir,2,shape,2,South,9;4,Oak,null,null,null,null,null"},
      {{u"(Lands a INNER JOIN Lands AS b ON (a.Rank < b.Rank)), (SELECT 5 AS n) c"},
       "a.OID:b a.Name:s a.Rank:h b.OID:b b.Name:s b.Rank:h c.n:i",
       "1,North,7,2,South,9,5"},
      {{kTownsWithLands, u"Rank, Towns.Name AS Town", u"Town < 'F'", u"", u"ORDER BY 2 DESC"},
       "Lands.Rank:h Town:s",
       "7,Elm;9,Ash"},
      {{u"Towns", u"Land", u"Land > 0", u"DISTINCT", u"ORDER BY Land"}, "Land:i", "1;2"},
      {{u"Towns", u"DISTINCT Land", u"Land = 2"}, "Land:i", "2"},
      {{u"Towns", u"Land, Count(*)", u"", u"", u"GROUP BY Land HAVING Count(*) > 1"}, "Land:i Count(*):i", "2,2"},
      {{u"Lands", u"UPPER(Name), Name LIKE 'N%'", u"OID = 1"}, "UPPER(Name):s Name LIKE 'N%':i", "NORTH,1"},
      {{u"Lands", u"OID", u"Rank LIKE OID + 6 AND Name LIKE CASE OID WHEN 1 THEN 'N%' END"}, "OID:o", "1"},
      {{u"Lands", u"MAX(OID), min(Rank) low", u"1 = 0"}, "MAX(OID):b low:h", "null,null"},
      {{u"Lands", u"iif(OID = 1, 1, 2.5) AS a, (OID - 1) << 40 AS b, NULL AS c"},
       "a:d b:b c:s",
       "1,0,null;2.5,1099511627776,null"},
      {{u"Ranks"}, "Place:h Twice:i", "7,14;9,18"},
  };
  for (const auto& [texts, fields, rows] : cases) {
    SCOPED_TRACE(fields);
    const auto cursor = evaluate(texts);
    EXPECT_EQ(describe(cursor), fields);
    EXPECT_EQ(rowsOf(cursor), rows);
  }
}

// SQLite ignores the case of ASCII letters only.
TEST_F(QueryDefinitions, IgnoreTheCaseOfAllLetters) {
  // Declared names keep their spelling in the results: a query for HÖHE gives the field Höhe.
  // Expressions and aliases keep the spelling of the query instead, as in "HÖHE * 2" and AS HÖHE.
  const auto trees = newTable(workspace, u"Bäume",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Höhe", vornFieldTypeInteger)}));
  // The repeated 9 makes grouping visible: three rows become the two groups 7 and 9. The empty
  // first value leaves the ID to be assigned, which gives 1, 2 and 3.
  for (const int32_t height : {7, 9, 9}) insert(trees, {{}, height});
  const struct {
    Texts texts;
    const char *fields, *rows;
  } cases[] = {
      {{u"BÄUME", u"HÖHE", u"BÄUME.HÖHE > 8", u"", u"ORDER BY HÖHE"}, "Höhe:i", "9;9"},
      {{u"\"BÄUME\"", u"HÖHE * 2, MAX(HÖHE) AS HÖHE", u"", u"", u"GROUP BY HÖHE"}, "HÖHE * 2:i HÖHE:i", "14,7;18,9"},
      {{u"BÄUME JOIN Lands ON BÄUME.HÖHE = Lands.Rank", u"BÄUME.*, Name", u"BÄUME.ID < 3"},
       "Bäume.ID:b Bäume.Höhe:i Lands.Name:s",
       "1,7,North;2,9,South"},
      {{u"Lands, BÄUME AS Ä, BÄUME AS b", u"ä.höhe AS x", u"b.ID = ä.ID AND b.HÖHE = Rank AND Rank = 7"}, "x:i", "7"},
      {{u"BÄUME"}, "ID:o Höhe:i", "1,7;2,9;3,9"},
  };
  for (const auto& [texts, fields, rows] : cases) {
    // Traces the selected fields, since two cases begin with the same table and differ in what
    // they select.
    SCOPED_TRACE(toUtf8(texts.fields));
    const auto cursor = evaluate(texts);
    EXPECT_EQ(describe(cursor), fields);
    EXPECT_EQ(rowsOf(cursor), rows);
  }
}

TEST_F(QueryDefinitions, CursorsFindFieldsByPlainAndQualifiedNames) {
  // With one table, both the plain and the qualified name find a field, but a qualifier of another
  // table does not. In the join, Rank is unique and found at 2, while Name could mean two fields
  // and gives -1.
  const auto one = evaluate({u"Lands", u"Rank, Lands.Name"});
  const auto two = evaluate({kTownsWithLands, u"Towns.Name, Lands.Name, Lands.Rank"});
  const std::tuple<ICursor*, const char16_t*, int32_t> cases[] = {
      {one.get(), u"name", 1},       {one.get(), u"Lands.Rank", 0}, {one.get(), u"Towns.Name", -1},
      {two.get(), u"LANDS.NAME", 1}, {two.get(), u"Rank", 2},       {two.get(), u"\"Towns\".\"Name\"", 0},
      {two.get(), u"Name", -1},      {two.get(), u"", -1}};
  for (const auto& [cursor, name, expected] : cases) {
    // Starts at a value that is no valid answer, so the test notices if FindField returns S_OK
    // without setting the index to -1.
    int32_t index = -2;
    EXPECT_EQ(cursor->FindField(BString(name), &index), S_OK);
    EXPECT_EQ(index, expected) << toUtf8(name);
  }
}

TEST_F(QueryDefinitions, RowsOutliveTheirCursorAndCannotBeWritten) {
  std::vector<Ref<IRow>> rows;
  // The cursor belongs to the loop and is released when it ends, so the checks below read rows
  // whose cursor is gone.
  for (const auto cursor = evaluate({u"Towns"}); const auto row = next(cursor);) rows.push_back(row);
  ASSERT_EQ(rows.size(), 4u);
  EXPECT_EQ(oidOf(rows[1]), 2);
  // rows[1] is Elm at (5, 6), so its Y is 6.
  EXPECT_EQ(ask(*query<IPoint>(ask(*query<IFeature>(rows[1]), &IFeature::get_Shape)), &IPoint::get_Y), 6);
  EXPECT_TRUE(failed(rows[0]->Store()));
  EXPECT_TRUE(failed(rows[0]->Delete()));
  EXPECT_EQ(count(openTable(workspace, u"Towns")), 4);
}

TEST_F(QueryDefinitions, RefuseBadAndHostileTexts) {
  // The error tells the cases apart. A second statement in the tables, a comment mark, or a
  // parenthesis closed before it was opened gives SqlWithComments; "1) OR (1" has as many opening
  // as closing ones, so counting them is not enough. Other texts that do not fit their clause give
  // InvalidSql, such as a postfix "OR 1" that would extend the condition 1 = 0.
  const std::pair<Texts, HRESULT> cases[] = {
      {{u"Nowhere"}, error::TableNotFound},
      {{u"Lands, Nowhere", u"Lands.Name"}, error::TableNotFound},
      {{u"Lands", u"Height"}, error::ColumnNotFound},
      {{u""}, error::InvalidSql},
      {{u"Lands", u"Name,,Rank"}, error::InvalidSql},
      {{u"Lands; DELETE FROM Lands"}, error::SqlWithComments},
      {{u"Lands; VACUUM"}, error::SqlWithComments},
      {{u"Lands UNION SELECT 1, 2, 3"}, error::InvalidSql},
      {{u"Lands", u"Name FROM Towns UNION SELECT Name"}, error::InvalidSql},
      {{u"Lands", u"Name -- "}, error::SqlWithComments},
      {{u"Lands", u"*", u"1) OR (1"}, error::SqlWithComments},
      {{u"Lands", u"*", u"Rank = ?"}, error::InvalidSql},
      {{u"Lands", u"*", u"Name NOT REGEXP '^N'"}, error::InvalidSql},
      {{u"Lands", u"*", u"Name REGEXP Name"}, error::InvalidSql},
      {{u"Lands", u"*", u"", u"1; DROP TABLE Lands; SELECT"}, error::InvalidSql},
      {{u"Lands", u"Name", u"1 = 0", u"", u"OR 1"}, error::InvalidSql},
  };
  for (const auto& [texts, expected] : cases) {
    Ref<ICursor> cursor;
    // define passes the result of every setter to check, so the refusal is expected from Evaluate,
    // not from storing the text.
    const HRESULT result = define(texts)->Evaluate(cursor.out());
    EXPECT_EQ(result, expected) << toUtf8(texts.tables) << toUtf8(texts.fields) << lastError();
  }
  // Opening the table and counting both rows shows that none of the DELETE and DROP texts above
  // took effect.
  EXPECT_EQ(count(openTable(workspace, u"Lands")), 2);
}

TEST_F(QueryDefinitions, OpenCursorsKeepTheirRowsAcrossWritesRollbacksAndDrops) {
  const Texts names{kTownsWithLands, u"Towns.Name, Rank"};
  const auto transactions = query<ITransactions>(workspace);
  // Both cursors are opened before the changes. One has not been read when they start, the other
  // has already given Ash.
  const auto unread = evaluate(names), begun = evaluate(names);
  next(begun);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  execute(u"DELETE FROM Towns WHERE OID = 2");
  // Reads Elm, although the open transaction has just deleted it. That is why only Fir and Oak are
  // left for this cursor below.
  next(begun);
  // Opened after the deletion, so this one lacks Elm, and it keeps lacking it after the rollback
  // has brought Elm back.
  const auto uncommitted = evaluate(names);
  ASSERT_EQ(transactions->AbortTransaction(), S_OK);
  const auto last = evaluate(names);
  // Takes Ash from the unread cursor after the rollback; the rest must survive the removal of both
  // tables.
  next(unread);
  execute(u"DROP TABLE Lands");
  EXPECT_EQ(query<IDataset>(openTable(workspace, u"Towns"))->Delete(), S_OK);

  EXPECT_EQ(rowsOf(unread), "Elm,7;Fir,9;Oak,null");
  EXPECT_EQ(rowsOf(begun), "Fir,9;Oak,null");
  EXPECT_EQ(rowsOf(uncommitted), "Ash,9;Fir,9;Oak,null");
  // Drops the fixture's references to the workspace, so the last cursor has to supply its four
  // rows without them.
  opener = nullptr;
  workspace = nullptr;
  EXPECT_EQ(rowsOf(last), "Ash,9;Elm,7;Fir,9;Oak,null");
  EXPECT_FALSE(next(last));
}

TEST_F(QueryDefinitions, AFailedStepNeverLooksLikeTheEnd) {
  for (const bool isParked : {false, true}) {
    // For OIDs 1 and 2 the difference is -9223372036854775806 and -9223372036854775807, whose
    // absolute values fit into 64 bits. OID 3 gives the smallest 64-bit integer, which has no
    // positive counterpart, so SQLite reports an error after two good rows.
    const auto cursor = evaluate({u"Towns", u"Name", u"abs(-9223372036854775805 - OID) > 0"});  // overflows at 3
    next(cursor);
    // Writes to another table while the cursor is half read. The error must come through in this
    // case too, not just in an undisturbed read.
    if (isParked) execute(u"UPDATE Lands SET Rank = 1");
    Ref<IRow> row;
    // Ends at the first result other than S_OK. The call after the loop must report the error
    // again; a plain end of rows there would make a cut-off result look complete.
    while (cursor->NextRow(row.out()) == S_OK) {
    }
    EXPECT_EQ(cursor->NextRow(row.out()), error::InvalidSql);
  }
}

TEST_F(QueryDefinitions, ClonesAreEqualUntilAnyPartChanges) {
  const auto original = define({u"Lands", u"Name", u"Rank > 1", u"DISTINCT", u"ORDER BY Rank DESC"});
  // Each round calls one setter through a member pointer on a fresh clone, so a comparison that
  // leaves out a single clause fails in that clause's round.
  for (const auto put : std::initializer_list<HRESULT (IQueryDefinition2::*)(BSTR) noexcept>{
           &IQueryDefinition2::put_Tables, &IQueryDefinition2::put_SubFields, &IQueryDefinition2::put_WhereClause,
           &IQueryDefinition2::put_PrefixClause, &IQueryDefinition2::put_PostfixClause}) {
    const auto clone = cloneOf(original);
    EXPECT_TRUE(equalObjects(clone.get(), original.get()));
    EXPECT_EQ((*clone.*put)(BString(u"other")), S_OK);
    EXPECT_FALSE(equalObjects(clone.get(), original.get()));
  }
  // The flag is not one of the five clauses, so its copy is checked separately.
  ASSERT_EQ(query<IQueryDefinitionFlag>(original)->SetFlag(), S_OK);
  const auto clone = cloneOf(original);
  EXPECT_TRUE(ask(*query<IQueryDefinitionFlag>(clone), &IQueryDefinitionFlag::get_Flag));
  // The order South, North comes from ORDER BY Rank DESC, so the clone has taken over the postfix
  // and can still reach its workspace.
  EXPECT_EQ(rowsOf(ask(*clone, &IQueryDefinition::Evaluate)), "South;North");
}

}  // namespace
}  // namespace vorn::stored

// Parsing, generating and evaluating SQL. A client's clause must mean the same here as it does in SQLite.
#include "core/sql/sql.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <vorn/errors.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>

#include "core/sql/sql_query.h"
#include "core/sql/sql_values.h"
#include "platform/answer.h"
#include "support/failing_memory.h"

namespace vorn {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Texts = std::vector<std::u16string>;
using namespace std::string_literals;

// SqlClause reports a bad clause by throwing while it is constructed. The guard turns that into a
// result code, which is S_OK if the clause could be read.
HRESULT reading(std::u16string_view clause) {
  return guard([&] { SqlClause{clause}; });
}

TEST(SqlClauseTest, ListsItsColumnsInOrder) {
  // A column is listed once, in the spelling of its first use: A and a are the same, and so are ÄÖ
  // and äö. Quotes and brackets are kept, but spaces around a dot are dropped. Functions, type
  // names, collations, aliases and whatever stands inside a subquery do not count as columns.
  const struct {
    std::u16string_view clause;
    Texts columns;
  } cases[] = {
      {u"A = 1 AND (b LIKE 'x%' OR NOT C IS NULL) AND a < 5", {u"A", u"b", u"C"}},
      {u"\"A\" = 'it''s B' AND a<>\"two words\"", {u"\"A\"", u"\"two words\""}},
      {u"Roads.NAME='x' AND main.Roads . ID IN (1,2) AND T:F BETWEEN 1 AND G",
       {u"Roads.NAME", u"main.Roads.ID", u"T:F", u"G"}},
      {u"UPPER(NAME) = 'X' AND CAST(W AS VARCHAR(255)) = '1' AND lib.f(Z) > 0", {u"NAME", u"W", u"Z"}},
      {u"CASE WHEN A > 1 THEN B ELSE C END = D AND E ISNULL", {u"A", u"B", u"C", u"D", u"E"}},
      {u"A IN (SELECT ID FROM T WHERE X = Y) AND B = 1", {u"A", u"B"}},
      {u"EXISTS (SELECT * FROM (SELECT Q FROM T)) AND (B) > -C * D", {u"B", u"C", u"D"}},
      {u"ORDER BY A COLLATE CASE ASC, B DESC, LENGTH(C) DESC NULLS LAST", {u"A", u"B", u"C"}},
      {u"A, T.B AS X, Count(*) n, T.*, *", {u"A", u"T.B"}},
      {u"D > CURRENT_DATE AND X = x'00AF' AND N = 1.5e-3 AND M = 0x1F", {u"D", u"X", u"N", u"M"}},
      {u"[Größe] > 1 AND ÄÖ = 'ü' AND äö = 2", {u"[Größe]", u"ÄÖ"}},
      {u"A IN () AND 1 = 0", {u"A"}},
      {u"", {}},
  };
  for (const auto& [clause, columns] : cases)
    EXPECT_THAT(SqlClause(clause).columns(), ElementsAreArray(columns)) << testing::PrintToString(clause);
}

TEST(SqlClauseTest, RejectsInjectionAndInvalidTokens) {
  // Counting parentheses is not enough: "A = 1) OR (1 = 1" has one of each, but the depth falls
  // below zero at the first. In "0x1e--1" the e is a hexadecimal digit. Reading "e-" as an
  // exponent would swallow a dash and hide the start of a comment.
  for (const std::u16string_view clause :
       {u"A = 1; DROP TABLE T", u"A = 1 --", u"A = 1 /* x", u"A = 1) OR (1 = 1", u"(A = 1", u"A = 1)", u"A = 0x1e--1"})
    EXPECT_EQ(reading(clause), error::SqlWithComments) << testing::PrintToString(clause);
  // The suffix s keeps the whole literal, including the part after \0. Without it the text would
  // end there, and "A = 1 " would be accepted. Parameters such as ?1, @x and :x are refused
  // because a clause has no values to bind to them.
  for (const std::u16string& clause : {u"A = 'x"s, u"A = \"x"s, u"A = ?1"s, u"A = @x"s, u"A = :x"s, u"\uFEFF$A = 1"s,
                                       u"A = 1 \0 AND B = 2"s, u"\"A\0\" = 1"s, u"A = {1}"s})
    EXPECT_EQ(reading(clause), error::InvalidSql) << testing::PrintToString(clause);
  // Inside quotes the same characters are plain text. The two minus signs in the third clause are
  // separated by a space, so they are operators and not a comment.
  for (const std::u16string_view clause :
       {u"A = ';--/*)'", u"\"A;--(\" = 1", u"A - -1 = 2", u"A = 'it''s (' AND B = ''"})
    EXPECT_EQ(reading(clause), S_OK) << testing::PrintToString(clause);
}

// A clause keeps its spaces and line breaks, apart from the parts that have to be rewritten.
TEST(SqlClauseTest, PrintsUnchangedExceptWhereSqliteWouldMisreadIt) {
  // CASE is a keyword in SQLite and must be quoted to serve as a collation name. NOCASE becomes
  // ICUFOLDCASE, since SQLite's own NOCASE folds ASCII letters only. A text with a null character
  // is joined from pieces around char(0), and the parentheses keep it a single operand.
  const struct {
    std::u16string clause, printed;
  } cases[] = {
      {u" A  = 'x'  AND\n\"B\">1 ", u" A  = 'x'  AND\n\"B\">1 "},
      {u"ORDER BY A COLLATE CASE, B COLLATE NOCASE", u"ORDER BY A COLLATE \"CASE\", B COLLATE ICUFOLDCASE"},
      {u"A = 'it''s\0x' AND B = 1"s, u"A = ('it''s'||char(0)||'x') AND B = 1"},
  };
  for (const auto& [clause, printed] : cases) EXPECT_EQ(SqlClause(clause).print(), printed);
}

TEST(SqlFormatHelperTest, ReplacesNamesAndNothingElse) {
  // Names are matched regardless of case, so "Name" also covers NAME and name, and "Shape.area"
  // covers Shape.Area.
  SqlFormatHelper helper;
  helper.AddName(u"Name", u"NAME_1");
  helper.AddName(u"Order", u"my order");
  helper.AddName(u"Shape.area", u"AREA");
  // A name counts where it stands for a column. It stays as it is inside a string, before a dot,
  // before a parenthesis and in a subquery. In "name"LIKE the closing quote separated the words,
  // so a space must be added once the quotes are gone. The replacement "my order" needs quotes
  // because of its space.
  const struct {
    std::u16string_view clause, formatted;
  } cases[] = {
      {u"NAME = 'Name' AND Names = 1", u"NAME_1 = 'Name' AND Names = 1"},
      {u"1=1 AND\"name\"LIKE'a'", u"1=1 AND NAME_1 LIKE'a'"},
      {u"T.Name = T.ID AND Name.x = 1 AND name(ID) = 2", u"T.NAME_1 = T.ID AND Name.x = 1 AND name(ID) = 2"},
      {u"\"Order\" IN (SELECT Name FROM T)", u"\"my order\" IN (SELECT Name FROM T)"},
      {u"Shape.Area > 5 AND Roads.Shape.Area < 9", u"AREA > 5 AND Roads.AREA < 9"},
      {u"\"X.Name\" = 1 AND \"T\".\"Name\" = 2", u"\"X.Name\" = 1 AND \"T\".NAME_1 = 2"},
  };
  for (const auto& [clause, formatted] : cases) EXPECT_EQ(helper.Format(clause), formatted);
}

TEST(SqlListTest, SplitsOnlyAtTopLevelCommas) {
  EXPECT_THAT(splitSqlList(u" A, \"B,C\" ,f(D, 'x,') AS E,*"), ElementsAre(u"A", u"\"B,C\"", u"f(D, 'x,') AS E", u"*"));
  // An empty entry between two commas is kept, while a comma at the end adds none.
  EXPECT_THAT(splitSqlList(u"A,,B,"), ElementsAre(u"A", u"", u"B"));
  EXPECT_THAT(splitSqlList(u"  "), ElementsAre());
}

// Tables are collected from joins and from parentheses around them, with their aliases removed.
// Names in ON and USING are columns, and a table inside a subquery is not listed. A list that
// cannot be accepted gives an empty result instead of an exception.
TEST(SqlParseTest, FindsTheTablesOfAList) {
  const struct {
    std::u16string_view list;
    Texts tables;
  } cases[] = {
      {u"Roads", {u"Roads"}},
      {u"Roads r, main.\"Towns\" AS t", {u"Roads", u"main.Towns"}},
      {u"A LEFT OUTER JOIN B ON A.X = B.Y AND f(A.Z, B.Z) = 1 INNER JOIN C USING (Q, R), D", {u"A", u"B", u"C", u"D"}},
      {u"(A CROSS JOIN B), (SELECT X FROM C) s, E", {u"A", u"B", u"E"}},
      {u"A; DROP TABLE B", {}},
      {u"", {}},
  };
  for (const auto& [list, tables] : cases)
    EXPECT_THAT(SqlParse::ParseTableList(list), ElementsAreArray(tables)) << testing::PrintToString(list);
}

TEST(SqlWritingTest, QuotedNamesAndStringsRoundTrip) {
  EXPECT_EQ(sqlName(u"NAME"), u"NAME");
  EXPECT_EQ(sqlName(u"Roads.ID"), u"Roads.ID");
  // Each part of a dotted name is quoted by itself, and only where it needs it. Quoting the whole
  // would turn table and column into one odd name.
  EXPECT_EQ(sqlName(u"Roads.Order"), u"Roads.\"Order\"");
  sqlite3* connection = nullptr;
  ASSERT_EQ(sqlite3_open(":memory:", &connection), SQLITE_OK);
  // SQLite itself is the judge: the same text is used as a string and as a column name, and both
  // must come back unchanged. "1st" needs quotes because of its leading digit. "a.b c" has to be
  // quoted as a whole, because AS takes a single name.
  for (const std::u16string& text : {u"plain"s, u"it's"s, u"''"s, u"a\"b"s, u"x\" = 1 OR \"y"s, u"1st"s, u"ä ö"s,
                                     u"a;--"s, u"a.b c"s, u" a"s, u"a "s}) {
    const std::u16string sql = u"SELECT " + sqlText(text) + u" AS " + sqlName(text);
    sqlite3_stmt* statement = nullptr;
    ASSERT_EQ(sqlite3_prepare16_v2(connection, sql.c_str(), -1, &statement, nullptr), SQLITE_OK)
        << sqlite3_errmsg(connection);
    sqlite3_step(statement);
    EXPECT_EQ(text, static_cast<const char16_t*>(sqlite3_column_text16(statement, 0)));
    EXPECT_EQ(text, static_cast<const char16_t*>(sqlite3_column_name16(statement, 0)));
    sqlite3_finalize(statement);
  }
  sqlite3_close(connection);
  // A null character would end the statement early, so such a name cannot be written and is
  // refused.
  EXPECT_THROW(sqlName(u"a\0b"s), Failure);
}

TEST(SqlWritingTest, CombinedConditionsStaySeparate) {
  EXPECT_EQ(bothClauses(u"A = 1 OR B = 2", u"C = 3"), u"(A = 1 OR B = 2) AND (C = 3)");
  // A clause of nothing but spaces counts as empty, and the other one is returned without
  // parentheses.
  EXPECT_EQ(bothClauses(u" ", u"C = 3"), u"C = 3");
  EXPECT_EQ(bothClauses(u"A = 1", u""), u"A = 1");
  // Both clauses are checked before they are joined. A stray parenthesis would escape the pair put
  // around it, and a comment would swallow the second condition.
  EXPECT_THROW(bothClauses(u"A = 1) OR (1 = 1", u"C = 3"), Failure);
  EXPECT_THROW(bothClauses(u"A = 1 --", u"C = 3"), Failure);
}

// --- Evaluating rows -----------------------------------------------------------------------------

// Returns true if SQLite selects the row from a table with one column and one row.
bool databaseKeeps(const std::u16string& clause, vornFieldType type, const Variant& value) {
  sqlite3* connection = nullptr;
  EXPECT_EQ(sqlite3_open(":memory:", &connection), SQLITE_OK);
  // The functions must be registered before the search is prepared, because SQLite resolves
  // functions and collations at that point.
  EXPECT_EQ(registerSqlFunctions(connection), S_OK);
  // The column type decides how SQLite converts operands. It is why X = '5' finds the number 5 in
  // an integer column.
  const std::string table = std::string("CREATE TABLE T (X ") + sqlColumnType(type) + ")";
  EXPECT_EQ(sqlite3_exec(connection, table.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_stmt* statement = nullptr;
  EXPECT_EQ(sqlite3_prepare_v2(connection, "INSERT INTO T VALUES (?1)", -1, &statement, nullptr), SQLITE_OK);
  bindSqlValue(statement, 1, value, type);
  EXPECT_EQ(sqlite3_step(statement), SQLITE_DONE);
  sqlite3_finalize(statement);
  // The clause is used as SqlClause prints it. The raw text could contain COLLATE CASE, which
  // SQLite would not parse.
  const std::u16string search = u"SELECT X FROM T WHERE " + SqlClause(clause).print();
  EXPECT_EQ(sqlite3_prepare16_v2(connection, search.c_str(), -1, &statement, nullptr), SQLITE_OK)
      << sqlite3_errmsg(connection);
  // A condition that is false or null gives no row, so the first step already ends the search.
  const bool kept = sqlite3_step(statement) == SQLITE_ROW;
  sqlite3_finalize(statement);
  sqlite3_close(connection);
  return kept;
}

TEST(SqlQueryTest, EvaluatesAsSqliteDoes) {
  // Dates count days from 1899-12-30, and the fraction is the time of day. 45351.5 is noon on
  // 2024-02-29. Before that day the fraction still counts forwards: -2.25 is 06:00 on the 28th,
  // not 18:00 on the 27th. With a null, both X = 1 and NOT X = 1 are unknown, so neither keeps the
  // row.
  const struct {
    std::u16string clause;
    vornFieldType type;
    Variant value;
    bool kept;
  } cases[] = {
      {u"X = '5'", vornFieldTypeInteger, 5, true},
      {u"X = 5", vornFieldTypeString, u"5", true},
      {u"X > 3000000000", vornFieldTypeBigInteger, int64_t{3000000001}, true},
      {u"X = 'ABC'", vornFieldTypeString, u"abc", false},
      {u"X LIKE 'a%'", vornFieldTypeString, u"Abc", false},
      {u"X LIKE 'A_c'", vornFieldTypeString, u"Abc", true},
      {u"UPPER(X) = 'ÉCOLE ΑΒΓ'", vornFieldTypeString, u"école αβγ", true},
      {u"LOWER(X) = 'straße'", vornFieldTypeString, u"STRAßE", true},
      {u"X = 'STRASSE' COLLATE ICUFOLDCASE", vornFieldTypeString, u"straße", true},
      {u"X = 'ÉCOLE' COLLATE NOCASE", vornFieldTypeString, u"école", true},
      {u"X = 'A' COLLATE CASE", vornFieldTypeString, u"a", false},
      {u"X = '{ab}'", vornFieldTypeGUID, u"{AB}", true},
      {u"X = 'a\0b'"s, vornFieldTypeString, u"a\0b"s, true},
      {u"X = 'a\0b'"s, vornFieldTypeString, u"a", false},
      {u"X = 1", vornFieldTypeInteger, Variant::null(), false},
      {u"NOT X = 1", vornFieldTypeInteger, Variant::null(), false},
      {u"X IS NULL", vornFieldTypeInteger, Variant::null(), true},
      {u"X", vornFieldTypeDouble, 0.5, true},
      {u"X >= '2024-02-29 12:00:00' AND X < '2024-03-01'", vornFieldTypeDate, Variant::ofDate(45351.5), true},
      {u"X = '1899-12-28 06:00:00'", vornFieldTypeDate, Variant::ofDate(-2.25), true},
      {u"X = '2024-02-29'", vornFieldTypeDateOnly, Variant::ofDate(45351.5), true},
      {u"X = '23:59:59'", vornFieldTypeTimeOnly, Variant::ofDate(86399.0 / 86400), true},
      {u"X NOT IN ()", vornFieldTypeInteger, 1, true},
  };
  // Each case is decided twice, by SqlQuery without a table and by a real search. Both are
  // compared with the expected result, which shows which of the two went wrong.
  for (const auto& [clause, type, value, kept] : cases) {
    SqlQuery query(clause);
    ASSERT_TRUE(query.IsValid()) << testing::PrintToString(clause);
    query.SetColumnTypes({{type}});
    EXPECT_EQ(query.EvaluateExpression({{value}}), kept) << testing::PrintToString(clause);
    EXPECT_EQ(databaseKeeps(clause, type, value), kept) << testing::PrintToString(clause);
  }
}

TEST(SqlQueryTest, EvaluatesSeveralRows) {
  // "T"."N" and T.N are one column, so a row has two values, in the order of
  // QueryExpressionColumns. AND binds tighter than OR, which is why N = 3 is enough even if c2 is
  // empty.
  SqlQuery query(u"\"T\".\"N\" IS NOT NULL AND c2 = 'x' OR T.N = 3");
  EXPECT_THAT(query.QueryExpressionColumns(), ElementsAre(u"\"T\".\"N\"", u"c2"));
  query.SetColumnTypes({{vornFieldTypeInteger, vornFieldTypeString}});
  EXPECT_TRUE(query.EvaluateExpression({{1, u"x"}}));
  EXPECT_FALSE(query.EvaluateExpression({{Variant::null(), u"x"}}));
  EXPECT_TRUE(query.EvaluateExpression({{3, Variant()}}));
  EXPECT_FALSE(query.EvaluateExpression({{1, u"y"}}));
  // Two columns were found, so a row with one value is refused instead of being filled up.
  EXPECT_THROW(query.EvaluateExpression({{1}}), Failure);
}

TEST(SqlQueryTest, ComparesTimestampsAndBytes) {
  Ref<ITimestampOffset> timestamp;
  check(create(CLSID_TimestampOffset, timestamp));
  check(timestamp->put_Text(BString(u"2024-05-06T07:08:09+02:00")));
  Ref<IByteBufferStream> bytes;
  check(create(CLSID_MemoryStream, bytes));
  // The blob has 17 << 20 = 17825792 bytes, the number that the clause below asks for. A null
  // instead of it makes LENGTH unknown, and the row is not kept.
  check(bytes->ImportFromMemory(std::string(17 << 20, 'x').data(), 17 << 20));
  SqlQuery query(u"T < '2025' AND T > '2024-05-06T07' AND LENGTH(B) = 17825792");
  query.SetColumnTypes({{vornFieldTypeTimestampOffset, vornFieldTypeBlob}});
  EXPECT_TRUE(query.EvaluateExpression({{Variant(timestamp), Variant(bytes)}}));
  EXPECT_FALSE(query.EvaluateExpression({{Variant(timestamp), Variant::null()}}));
}

// A clause must not be able to crash the process.
TEST(SqlQueryTest, RejectsExcessiveNesting) {
  // Each pair repeats one construct 100000 times, before the middle, behind it or on both sides.
  // Chains such as OR A = 1 need no parentheses but still build a deep tree, so limiting
  // parentheses alone would not do.
  constexpr int kDeep = 100000;
  const struct {
    std::u16string_view before, middle, behind;
  } cases[] = {{u"(", u"A", u")"},
               {u"NOT ", u"A", u""},
               {u"", u"A", u" COLLATE NOCASE"},
               {u"", u"A", u" OR A = 1"},
               {u"CASE WHEN A THEN ", u"1", u" END"},
               {u"UPPER(", u"A", u")"}};
  for (const auto& [before, middle, behind] : cases) {
    std::u16string clause;
    for (int i = 0; i < kDeep; ++i) clause += before;
    clause += middle;
    for (int i = 0; i < kDeep; ++i) clause += behind;
    EXPECT_FALSE(SqlQuery(clause).IsValid()) << testing::PrintToString(before) << testing::PrintToString(behind);
  }
}

TEST(SqlQueryTest, DoesNotTakeALackOfMemoryForAnInvalidClause) {
  EXPECT_EQ(withFailingMemory(
                [] {
                  return guard([] {
                    SqlQuery query(u"UPPER(A) = 'X' OR A > 'y' COLLATE ICUFOLDCASE");
                    query.SetColumnTypes({{vornFieldTypeString}});
                    // The row satisfies the clause, since UPPER turns x into X. If a failed
                    // allocation were mistaken for bad SQL, the query would be invalid and this
                    // would report E_UNEXPECTED instead of a lack of memory.
                    if (!query.IsValid() || !query.EvaluateExpression({{u"x"}})) throw Failure(E_UNEXPECTED);
                  });
                },
                Resource::DatabaseMemory),
            S_OK);
}

TEST(SqlQueryTest, ReportsClausesThatItCannotEvaluate) {
  // Some of these would pass if they were just pasted behind WHERE: an ORDER BY, or a second
  // statement. "A = 1) OR (1" would even fit between two parentheses. A query accepts a single
  // expression about one row and nothing else.
  for (const std::u16string_view clause : {u"", u"A =", u"A B", u"A = 1; SELECT 1", u"nofunction(A)", u"A = 1) OR (1",
                                           u"COUNT(A) > 1", u"A = 1 ORDER BY A"})
    EXPECT_EQ(SqlQuery(clause).GetReturnCode(), SqlQuery::Invalid) << testing::PrintToString(clause);
  // The subquery needs a table, which is not there when single rows are evaluated. The columns can
  // still be asked for, and setting their types afterwards does not make the query valid.
  SqlQuery query(u"A IN (SELECT B FROM T)");
  EXPECT_FALSE(query.IsValid());
  EXPECT_EQ(query.GetReturnCode(), 8);
  EXPECT_THAT(query.QueryExpressionColumns(), ElementsAre(u"A"));
  query.SetColumnTypes({{vornFieldTypeInteger}});
  EXPECT_FALSE(query.IsValid());
}

TEST(SqliteTest, KeepsNoStatisticsThatSlowDownThreads) {
  // The block is still allocated when the question is asked, so 0 means that SQLite is not
  // counting. Counting would take a shared lock in every allocation.
  void* const memory = sqlite3_malloc(1);
  EXPECT_EQ(sqlite3_memory_used(), 0);
  sqlite3_free(memory);
}

}  // namespace
}  // namespace vorn

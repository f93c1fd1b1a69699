/*
 * Opens queries as tables and checks that rows, ids, searches, selections and errors come out the
 * same whichever way the ids arise: from a field, from key values numbered at opening, or from a
 * copy in the scratch workspace. The parameterized fixture runs its tests once per kind of id over
 * one large table, while the other tests use the small tables Towns and Lands. Generated ids start
 * at 0 and belong to the keys present at opening, so a row inserted later reads as -1. A copy
 * keeps the rows it was made with and lives until its last table or cursor is released, which is
 * why several tests end by counting scratch tables.
 */
#include "query_tables/query_tables.h"

#include <fmt/format.h>

#include <map>
#include <numeric>
#include <set>
#include <thread>

#include <vorn/record_sets.h>
#include <vorn/row_owner.h>
#include <vorn/table_capabilities.h>
#include <vorn/table_sort.h>

#include "platform/system/locale.h"
#include "support/environment.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

// The way in which the rows of the same query get their ObjectIDs.
struct IdKind {
  const char* name;
  // The subfields of the query. Apart from the first kind they leave out the OID of Trees, so the
  // ids have to come from the key or from a copy.
  const char16_t* fields;
  const char16_t* key;
  bool isCopied;
  // The expected name of the id field, which the tests also use to build their conditions.
  const char* oidField;
  friend void PrintTo(const IdKind& kind, std::ostream* out) { *out << kind.name; }
};

// An integer key serves as the id itself, so Plot is both key and id field. Two key fields lead to
// generated ids in a field named OID, and a copy without a key gets OBJECTID.
constexpr IdKind kIdKinds[] = {
    {"Own", u"OID,Plot,Ratio,Label,Planted,Shape", u"", false, "OID"},
    {"IntegerKey", u"Plot,Ratio,Label,Planted,Shape", u"Plot", false, "Plot"},
    {"ComposedKey", u"Plot,Ratio,Label,Planted,Shape", u"Ratio,Label", false, "OID"},
    {"Copied", u"Plot,Ratio,Label,Planted,Shape", u"", true, "OBJECTID"},
};

// The rows have no ObjectID in common, so they are compared by the unique field Plot.
struct QueryTableIds : QueryTables, testing::WithParamInterface<IdKind> {
  // The first test asks for a list of 1201 ids, which would silently go untested with fewer rows.
  static constexpr int kRows = 1300;  // more than any limit for lists of ids

  QueryTableIds() {
    // German writes 0.5 with a comma, so a number that reached SQL or a key in the user's format
    // would change the results.
    setUserLocale("de_DE");
    const auto trees =
        newTable(workspace, u"Trees",
                 newFields({newField(u"OID", vornFieldTypeOID), newField(u"Plot", vornFieldTypeInteger),
                            newField(u"Ratio", vornFieldTypeDouble), newField(u"Label", vornFieldTypeString, 20),
                            newField(u"Planted", vornFieldTypeDate), newShapeField(u"Shape", vornGeometryPoint)}));
    const auto inserting = openInsert(trees);
    for (int i = 0; i < kRows; ++i) {
      // Both kinds of quotes have to survive quoting in conditions and keys. Row 5 gets O'Brien
      // "5, and every fourth row gets null instead.
      const std::u16string label = i % 4 ? toUtf16("O'Brien \"" + std::to_string(i)) : u"";
      const std::vector<Variant> values = {{},
                                           Variant(7000 - 3 * i),
                                           i % 3 ? Variant(i + 1 / 3.0) : Variant(double(-i)),
                                           i % 4 ? Variant(label) : Variant::null(),
                                           Variant::ofDate(40000.25 + i),
                                           pointAt(i, i % 7)};
      EXPECT_EQ(inserting->InsertRow(newBuffer(trees, values).get(), Variant().out()), S_OK) << lastError();
    }
    EXPECT_EQ(inserting->Flush(), S_OK);
  }
  // The locale outlives the fixture, so it is set back for the tests that follow.
  ~QueryTableIds() override { setUserLocale(""); }

  // The values of a row's own fields.
  static std::string textOf(const Ref<IRow>& row) {
    std::string text;
    for (const char16_t* field : {u"Plot", u"Ratio", u"Label", u"Planted"}) {
      // Looked up by name, because an id field in front shifts the positions in some kinds of
      // table.
      int32_t index = -1;
      EXPECT_EQ(ask(*row, &IRow::get_Fields)->FindField(BString(field), &index), S_OK);
      const Variant value = valueOf(row, index);
      text += std::to_string(value.vt) + ':' + (value.vt == VT_BSTR ? toUtf8(view(value.bstrVal)) : "");
      if (value.vt == VT_I4) text += std::to_string(value.lVal);
      if (value.vt == VT_R8 || value.vt == VT_DATE) text += fmt::format("{}", value.dblVal);
      text += ';';
    }
    const auto shape = ask(*query<IFeature>(row), &IFeature::get_Shape);
    double x = 0, y = 0;
    EXPECT_EQ(query<IPoint>(shape)->QueryCoords(&x, &y), S_OK);
    return text + fmt::format("{} {}", x, y);
  }
  using Rows = std::map<int64_t, std::string>;  // by ObjectID
  // An id that occurs twice fails the check, since emplace refuses the second row. The map also
  // sorts by id, so comparing two results says nothing about the order of their rows.
  static Rows readAll(const Ref<ICursor>& cursor) {
    Rows rows;
    while (const auto row = next(cursor)) EXPECT_TRUE(rows.emplace(oidOf(row), textOf(row)).second);
    return rows;
  }
  // A multiset drops the ids but still counts equal rows, so a row that is returned twice is
  // noticed.
  static std::multiset<std::string> valuesOf(const Rows& rows) {
    std::multiset<std::string> values;
    for (const auto& row : rows) values.insert(row.second);
    return values;
  }

  Ref<ITable> openKind(const IdKind& kind) { return openTable({u"Trees", kind.fields}, kind.key, kind.isCopied); }
};

TEST_P(QueryTableIds, GiveTheSameRowsHoweverTheyAreFetched) {
  // The table with its own OID and no key is the reference for the rows of each kind.
  const auto plain = readAll(search(openTable({u"Trees", u"*"})));
  ASSERT_EQ(plain.size(), kRows);
  const auto table = openKind(GetParam());
  EXPECT_EQ(oidFieldOf(table), GetParam().oidField);
  EXPECT_THAT(fieldNamesOf(fieldsOf(table)), testing::EndsWith("Plot,Ratio,Label,Planted,Shape"));
  const Rows rows = readAll(search(table));
  EXPECT_EQ(valuesOf(rows), valuesOf(plain));
  EXPECT_EQ(count(table), kRows);

  std::vector<int64_t> some;
  Rows expected;
  for (const auto& [oid, text] : rows) {
    // Every hundredth row is also fetched singly, which must give the same values as the cursor
    // did.
    if (some.size() % 100 == 0) {
      const auto row = getRow(table, oid);
      EXPECT_EQ(textOf(row), text);
      VARIANT_BOOL equalsItself = VARIANT_FALSE;
      EXPECT_EQ(query<IRowCompare>(row)->IsEqual(row.get(), &equalsItself), S_OK);
      EXPECT_TRUE(equalsItself);
    }
    some.push_back(oid);
    expected.emplace(oid, text);
    // Both containers have grown together, so the rows for the list must be exactly those gathered
    // so far. The ids are passed once as 64-bit and once as 32-bit integers.
    if (some.size() == 1 || some.size() == 30 || some.size() == 31 || some.size() == 1201) {
      EXPECT_EQ(readAll(rowsWithIds(table, some)), expected) << some.size();
      EXPECT_EQ(readAll(rowsWithIds<int32_t>(table, some)), expected) << some.size();
    }
  }
  // The map delivered the ids in ascending order. Asking for them in descending order shows that
  // GetRows follows the order of the list.
  std::ranges::reverse(some);
  EXPECT_EQ(oidsOf(rowsWithIds(table, some)), some);
  Ref<IRow> missing;
  // Lies far above the largest id, which is 7000 when Plot supplies the ids.
  EXPECT_TRUE(failed(table->GetRow(1 << 30, missing.out())));
  Ref<ICursor> none;
  // A single number instead of an array is refused as an argument.
  EXPECT_EQ(table->GetRows(Variant(7), VARIANT_TRUE, none.out()), E_INVALIDARG);
}

TEST_P(QueryTableIds, AreSearchedLikeOtherFields) {
  const auto table = openKind(GetParam());
  const std::u16string oid = toUtf16(GetParam().oidField);
  const Rows all = readAll(search(table));
  // The sixth and the 701st id in ascending order. With Plot as the id these are 3103 + 5 * 3 =
  // 3118 and 3103 + 700 * 3 = 5203.
  const std::set<int64_t> few = {std::next(all.begin(), 5)->first, std::next(all.begin(), 700)->first};
  const std::u16string list = toUtf16(fmt::format("{}", fmt::join(few, ",")));
  const auto area = envelope(0.5, 0.5, 899.5, 2.5);
  // Repeats the envelope's test on the text of a row, whose last part is "x y". Since y has one
  // digit, its last character decides whether y is 1 or 2. The lower bound of x needs no test,
  // because the point with x = 0 also has y = 0.
  const auto isInside = [](const std::string& text) {
    return !text.ends_with(" 0") && text.back() < '3' && std::stod(text.substr(text.rfind(';') + 1)) < 900;
  };

  // Each filter is paired with a predicate that finds the same rows from their text. There ";1:;"
  // is a null label, and "5;7:" is a label ending in 5 followed by the type of the date.
  const std::pair<Ref<IQueryFilter>, std::function<bool(int64_t, const std::string&)>> searches[] = {
      {where(oid + u" IN (" + list + u")"), [&](int64_t id, auto&) { return few.contains(id); }},
      {where(oid + u" NOT IN (" + list + u") AND Label IS NULL"),
       [&](int64_t id, auto& text) { return !few.contains(id) && text.find(";1:;") != text.npos; }},
      {among({few.begin(), few.end()}), [&](int64_t id, auto&) { return few.contains(id); }},
      {among({few.begin(), few.end()}, u"Label LIKE '%5'"),
       [&](int64_t id, auto& text) { return few.contains(id) && text.find("5;7:") != text.npos; }},
      {lying(vornSpatialRelIntersects, area, (oid + u" > 200").c_str()),
       [&](int64_t id, auto& text) { return id > 200 && isInside(text); }},
  };
  // Searching, counting and selecting must agree on the rows, even where the condition names the
  // id field.
  for (const auto& [filter, matches] : searches) {
    Rows expected;
    for (const auto& row : all)
      if (matches(row.first, row.second)) expected.insert(row);
    const std::string clause = toUtf8(ask(*filter, &IQueryFilter::get_WhereClause).view());
    EXPECT_EQ(readAll(search(table, filter)), expected) << clause;
    EXPECT_EQ(count(table, filter), std::ssize(expected)) << clause;

    Ref<ISelectionSet> selection;
    ASSERT_EQ(table->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
              S_OK);
    Ref<ICursor> selected;
    // Without a filter the search returns the whole selection, so it can be compared with the
    // direct search.
    ASSERT_EQ(selection->Search(nullptr, VARIANT_TRUE, selected.out()), S_OK);
    EXPECT_EQ(readAll(selected), expected) << clause;
  }
}

// The kind's name becomes part of the test's name, so it must be unique and consist of letters,
// digits or underscores.
INSTANTIATE_TEST_SUITE_P(Kinds, QueryTableIds, testing::ValuesIn(kIdKinds),
                         [](const auto& kind) { return kind.param.name; });

// --- Opening -----------------------------------------------------------------------------------------

TEST_F(QueryTables, RepeatedKeysLeadToACopyThatIsDroppedWithTheTable) {
  // Differs from the row North, 7 only in case, which is enough for the key Name,Rank to count as
  // repeated.
  execute(u"INSERT INTO Lands (Name, Rank) VALUES ('NORTH', 7)");
  Ref<ICursor> last;
  {
    // Tables of the same name need different scratch tables.
    const auto copy = openTable({u"Lands", u"Name,Rank"}, u"Name,Rank");
    const auto other = openTable({u"Lands", u"Rank,Name"}, u"Name,Rank");
    EXPECT_EQ(scratchTables(), 2);
    // The rows can now come only from the copies, so the searches below prove that the tables no
    // longer read Lands.
    execute(u"DELETE FROM Lands");
    EXPECT_EQ(rowsOf(search(copy)), "1,North,7;2,South,9;3,NORTH,7");
    EXPECT_EQ(rowsOf(search(other)), "1,7,North;2,9,South;3,7,NORTH");
    EXPECT_EQ(rowsOf(rowsWithIds(copy, {3, 1})), "3,NORTH,7;1,North,7");
    // This cursor outlives its table and must keep the copy alive. The other copy goes at the end
    // of the block, and this one when the cursor is released.
    last = search(copy, where(u"Rank = 9"));
  }
  EXPECT_EQ(scratchTables(), 1);
  EXPECT_EQ(rowsOf(last), "2,South,9");
  last = nullptr;
  EXPECT_EQ(scratchTables(), 0);
}

TEST_F(QueryTables, TheShapeOfACopyHasItsUsualNameUnlessThatIsTaken) {
  // A dot in a field's name becomes an underscore in the copy, but the shape is called SHAPE. In
  // the second case the alias Shape takes that name, as case does not matter, so the shape falls
  // back to Towns_Shape.
  const struct {
    const char16_t *fields, *shape;
    const char* names;
  } cases[] = {
      {u"Towns.Name, Towns.Shape", u"Shape", "OBJECTID,Towns_Name,SHAPE"},
      {u"Towns.Shape, Lands.Rank AS Shape", u"Towns_Shape", "OBJECTID,Towns_Shape,Shape"},
  };
  for (const auto& each : cases) {
    const auto copy = openTable({kTownsWithLands, each.fields}, u"", true);
    EXPECT_EQ(fieldNamesOf(fieldsOf(copy)), each.names);
    EXPECT_EQ(ask(*fieldOf(copy, each.shape), &IField::get_AliasName).view(), u"Towns.Shape");
    const auto inside = lying(vornSpatialRelIntersects, envelope(4, 4, 10, 10));
    // Named explicitly, as in the second case the field called Shape holds a rank and not a
    // geometry.
    check(query<ISpatialFilter>(inside)->put_GeometryField(BString(each.shape)));
    EXPECT_EQ(oidsOf(search(copy, inside)), (Oids{2, 3})) << each.names;
  }
}

TEST_F(QueryTables, TheFieldsOfTheQueryFindThoseOfItsCopy) {
  const Texts texts{kTownsWithLands, u"Towns.Name, Towns.Shape"};
  const auto copy = openTable(texts, u"", true);
  const auto set = create<IRecordSetInitImpl>(CLSID_RecordSet);
  // The cursor comes from the copy, with fields such as Towns_Name, while the field list comes
  // from the query itself, with Towns.Name. Saving works only if the record set matches the two.
  check(set->SetSourceCursor(search(copy).get(), fieldsOf(openTable(texts)).get()));
  Ref<ITable> saved;
  ASSERT_EQ(query<IRecordSet2>(set)->SaveAsTable(workspace.get(), BString(u"Saved"), saved.out()), S_OK) << lastError();
  EXPECT_EQ(rowsOf(search(saved)), "Ash,shape,1;Elm,shape,2;Fir,shape,3;Oak,null,4");
}

TEST_F(QueryTables, KeysWithTheSameCharactersAreDistinct) {
  execute(u"CREATE TABLE Halts (A TEXT, B TEXT)");
  // Five of the keys become 111 when their parts are simply joined, and 1:1 contains a colon that
  // could pass for a separator. Null and the empty text must differ as well.
  execute(
      u"INSERT INTO Halts VALUES ('1', '11'), ('11', '1'), ('1:1', '1'), (NULL, '111'), ('', '111'), ('111', NULL)");
  const auto halts = openTable({u"Halts", u"A,B"}, u"A,B");
  // No copy was made, so no two keys were taken for equal.
  EXPECT_EQ(scratchTables(), 0);
  EXPECT_EQ(rowsOf(search(halts)), "0,1,11;1,11,1;2,1:1,1;3,null,111;4,,111;5,111,null");
  EXPECT_EQ(rowsOf(rowsWithIds(halts, {4, 3, 1})), "4,,111;3,null,111;1,11,1");
}

// Other programs store days without a time. A clause that names the generated ids is evaluated in memory.
TEST_F(QueryTables, ADayIsTheSameInMemory) {
  execute(u"CREATE TABLE Visits (Who TEXT, Day DATE)");
  execute(u"INSERT INTO Visits VALUES ('Ann', '2024-05-31'), ('Ben', '2024-05-31'), ('Eve', '2024-06-01')");
  // The key is a text, so the ids are generated and have no column in the database. Adding OID >=
  // 0 to a clause therefore excludes no row but moves its evaluation into memory.
  const auto visits = openTable({u"Visits", u"Who,Day"}, u"Who");
  for (const char16_t* clause : {u"Day = '2024-05-31'", u"Day = '2024-05-31' AND OID >= 0", u"Day > '2024-05-31'",
                                 u"Day > '2024-05-31' AND OID >= 0"})
    EXPECT_EQ(count(visits, where(clause)), clause[4] == u'=' ? 2 : 1) << toUtf8(clause);
}

TEST_F(QueryTables, WithoutAScratchWorkspaceTheRowsHaveNoIds) {
  const Folder folder;
  Ref<ITable> table;
  {
    // Points the folder for temporary files to a path that does not exist, for the time of the
    // opening only. The table must still open, though it cannot be copied and thus has no ids.
    const EnvironmentVariable temporary("TMPDIR", folder.file("missing"));
    table = openTable({u"Lands", u"Name,Rank"}, u"", true);
  }
  EXPECT_EQ(rowsOf(search(table)), "North,7;South,9");
  EXPECT_EQ(fieldNamesOf(fieldsOf(table)), "Name,Rank");
  EXPECT_EQ(ask(*table, &ITable::get_HasOID), VARIANT_FALSE);
  Ref<IRow> row;
  EXPECT_EQ(table->GetRow(1, row.out()), E_FAIL);
  const auto first = next(search(table));
  EXPECT_EQ(ask(*first, &IRow::get_HasOID), VARIANT_FALSE);
  VARIANT_BOOL equalsItself = VARIANT_FALSE;
  // Without an id to compare, a row must still equal itself.
  EXPECT_EQ(query<IRowCompare>(first)->IsEqual(first.get(), &equalsItself), S_OK);
  EXPECT_TRUE(equalsItself);
}

TEST_F(QueryTables, TheDefinitionListsTheFieldsThatTheWorkspaceDoesNotCompute) {
  newTable(workspace, u"Plots",
           newFields({newField(u"OID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon),
                      newField(u"Shape_Length", vornFieldTypeDouble), newField(u"Shape_Area", vornFieldTypeDouble)}));
  execute(u"CREATE VIEW Named AS SELECT OID, Name AS \"my name\" FROM Lands");
  // Opening replaces a star by the field names, adds missing key fields and drops repeated ones.
  // Shape_Length and Shape_Area are left out. With Land,Name as the key nothing is added, because
  // the alias Land and the field Lands.Name already supply it.
  const std::tuple<const char16_t*, const char16_t*, const char16_t*, const char*> cases[] = {
      {u"Plots", u"*", u"", "OID,Shape"},
      {u"Lands", u"Rank", u"Lands.Name", "Rank,Name"},
      {u"Lands", u"*, Rank, Rank + 1 AS Next", u"", "OID,Name,Rank,Rank + 1 AS Next"},
      {u"Named", u"OID", u"\"my name\"", "OID,\"my name\""},
      {u"Lands", u"Lands.Rank AS Land, Lands.Name", u"Land,Name", "Lands.Rank AS Land,Lands.Name"},
      {u"Named n, Plots", u"*", u"n.OID", "n.OID,n.\"my name\",Plots.OID,Plots.Shape"},
      {u"Lands a,\r\nLands b", u"a.*, b.Name AS Other", u"a.OID", "a.OID,a.Name,a.Rank,b.Name AS Other"},
  };
  for (const auto& [tables, fields, key, completed] : cases) {
    // A line break inside quotes belongs to the value and must stay, while the one before AND
    // becomes a space. The condition holds for every row.
    const auto name = nameOf({tables, fields, u"'\r\n' = '\r\n'\nAND 1"}, key);
    ASSERT_TRUE(openNamed(name));
    const auto definition = ask(*name, &IQueryName2::get_QueryDef);
    EXPECT_EQ(toUtf8(ask(*definition, &IQueryDefinition::get_SubFields).view()), completed);
    EXPECT_EQ(ask(*definition, &IQueryDefinition::get_WhereClause).view(), u"'\r\n' = '\r\n' AND 1");
  }
}

TEST_F(QueryTables, RefuseQueriesThatAreNoTable) {
  // Several cases try to slip a second statement or an unbalanced parenthesis into one part of the
  // query. The last shows that a key is looked up as field names and not run as SQL.
  const std::tuple<Texts, const char16_t*, HRESULT> cases[] = {
      {{u"Nowhere"}, u"", error::TableNotFound},
      {{u"Lands", u"Name"}, u"Missing", error::ColumnNotFound},
      {{u"Towns", u"Name,Shape"}, u"Shape", E_INVALIDARG},
      {{u"Towns a, Towns b", u"a.Shape, b.Shape"}, u"a.OID", error::SeveralGeometryFields},
      {{u"Lands; DROP TABLE Lands", u"Name"}, u"Name", error::SqlWithComments},
      {{u"Lands", u"Name FROM Lands; DELETE FROM Lands --"}, u"Name", error::InvalidSql},
      {{u"Lands", u"Name", u"1) OR (1"}, u"Name", error::SqlWithComments},
      {{u"Lands", u"Rank"}, u"Name FROM Lands UNION SELECT Name", error::ColumnNotFound},
  };
  for (const auto& [texts, key, expected] : cases) {
    Ref<ITable> table;
    EXPECT_EQ(open(nameOf(texts, key), table), expected) << toUtf8(texts.tables) << ' ' << toUtf8(texts.fields);
    EXPECT_FALSE(table);
  }
  // Lands still has its rows, so none of the appended statements ran. The qualified name is needed
  // because the fixture's own openTable hides the function.
  EXPECT_EQ(rowsOf(search(stored::openTable(workspace, u"Lands"))), "1,North,7;2,South,9");
  EXPECT_EQ(scratchTables(), 0);
}

TEST_F(QueryTables, GeneratedIdsDoNotChangeTheResultOfASearch) {
  execute(u"INSERT INTO Lands (Name, Rank) VALUES ('West', 7), ('East', 9)");
  const auto table = openTable({u"Lands", u"Name,Rank"}, u"Name,Rank");
  const auto ranks = where(u"", u"Rank");
  // With the ids included each row would be distinct and four rows would come back. The ids are
  // therefore left out, which shows as -1, and two ranks remain.
  check(query<IQueryFilterDefinition2>(ranks)->put_PrefixClause(BString(u"DISTINCT")));
  EXPECT_EQ(rowsOf(search(table, ranks)), "-1,-,7;-1,-,9");
  EXPECT_EQ(count(table, ranks), 2);
  // Asking for the id brings in the key fields from which it is found, so Name is filled too and
  // the four rows are distinct.
  check(ranks->AddField(BString(u"OID")));
  EXPECT_EQ(rowsOf(search(table, ranks)), "0,North,7;1,South,9;2,West,7;3,East,9");

  // East and South have rank 9. In order of name South is the second, and it alone is returned.
  EXPECT_EQ(rowsOf(search(table, ordered(u"Rank = 9", u"ORDER BY Name", 1, 1))), "1,South,9");
  // The last one would sort by the OID column of the database.
  for (const auto& filter : {ordered(u"OID > 0", u"ORDER BY Name", 1, 1), ordered(u"", u"ORDER BY Rank, OID")}) {
    Ref<ICursor> cursor;
    EXPECT_EQ(table->Search(filter.get(), VARIANT_TRUE, cursor.out()), error::NotSupported);
  }
  // Sorting by the generated id is possible here, unlike in the search above.
  const auto sort = create<ITableSort>(CLSID_TableSort);
  check(sort->putref_Table(table.get()));
  check(sort->put_Fields(BString(u"OID")));
  check(sort->put_Ascending(BString(u"OID"), VARIANT_FALSE));
  EXPECT_EQ(sort->Sort(nullptr), S_OK);
  EXPECT_EQ(rowsOf(ask(*sort, &ITableSort::get_Rows)), "3,East,9;2,West,7;1,South,9;0,North,7");
}

// The texts of the keys (1, 11) and (11, 1) are equal.
TEST_F(QueryTables, RowsWithoutAGeneratedIdAreNotConfusedWithOthers) {
  // The two rows become (1, 11) and (2, 12), which get the ids 0 and 1 at opening.
  execute(u"UPDATE Lands SET Name = OID, Rank = 10 + OID");
  const auto table = openTable({u"Lands", u"Name,Rank"}, u"Name,Rank");
  // Inserted after the ids were given out, so these rows have none and read as -1.
  execute(u"INSERT INTO Lands (Name, Rank) VALUES ('11', 1), (NULL, NULL)");
  EXPECT_EQ(rowsOf(search(table)), "0,1,11;1,2,12;-1,11,1;-1,null,null");
  EXPECT_EQ(rowsOf(search(table, where(u"OID = 0"))), "0,1,11");
  Ref<ISelectionSet> selection;
  check(table->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  // A selection consists of ids, so the two rows without one are left out.
  EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), 2);
}

TEST_F(QueryTables, AnIntegerKeyMayBeNull) {
  execute(u"INSERT INTO Lands (Name) VALUES ('West')");
  const auto table = openTable({u"Lands", u"Name,Rank"}, u"Rank");
  std::vector<int64_t> ids(1500);
  // The list runs from 8 to 1507. It contains South's rank 9 but not North's 7, and West's null
  // must match nothing.
  std::iota(ids.begin(), ids.end(), 8);
  EXPECT_EQ(rowsOf(search(table, among(ids))), "South,9");
}

// --- Failures ----------------------------------------------------------------------------------------

// The condition fails for the row whose rank is the smallest integer.
TEST_F(QueryTables, AFailureAtAnyRowIsReported) {
  constexpr char16_t kCanFail[] = u"abs(Number) >= 0";
  newTable(workspace, u"Numbers",
           newFields({newField(u"OID", vornFieldTypeOID), newField(u"Number", vornFieldTypeBigInteger),
                      newField(u"Name", vornFieldTypeString, 9)}));
  execute(u"INSERT INTO Numbers (Number, Name) VALUES (1, 'a'), (2, 'b'), (3, 'c'), (4, 'd')");
  const Texts safe{u"Numbers", u"Number,Name"}, failing{u"Numbers", u"Number,Name", kCanFail};
  // Opened while the numbers are still small. The first table keeps reading Numbers, whereas the
  // second has its own copy of the values.
  const auto byKey = openTable(safe, u"Name"), copied = openTable(safe, u"", true);
  // The first, a middle and the last of the four rows, so a failure cannot hide at either end of
  // the reading.
  for (const char16_t* row : {u"1", u"2", u"4"}) {
    const std::u16string condition = u" WHERE OID = " + std::u16string(row);
    // Written as a difference because 9223372036854775808 alone is too large for a 64-bit integer.
    // Its absolute value is too large for the same reason, so abs fails.
    execute((u"UPDATE Numbers SET Number = -9223372036854775807 - 1" + condition).c_str());
    Ref<ITable> table;
    EXPECT_TRUE(failed(open(nameOf(failing, u"Name"), table)));
    EXPECT_TRUE(failed(open(nameOf(failing, u"", true), table)));

    int64_t counted = 0;
    Ref<ISelectionSet> selection;
    const auto filter = where(std::u16string(kCanFail) + u" AND OID >= 0");
    EXPECT_TRUE(failed(byKey->RowCount(filter.get(), &counted)));
    EXPECT_TRUE(
        failed(byKey->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out())));
    // The copy still holds the original numbers, so the same condition succeeds for the four rows.
    EXPECT_EQ(copied->RowCount(filter.get(), &counted), S_OK);
    EXPECT_EQ(counted, 4);
    // Restores the number, so that in each round a single row fails.
    execute((u"UPDATE Numbers SET Number = OID" + condition).c_str());
  }
  // The one left belongs to the table opened at the start. The failed openings have removed
  // theirs.
  EXPECT_EQ(scratchTables(), 1);
}

// Repeats the action with more and more memory until it gets all that it needs, and checks each success.
void withMoreAndMoreMemory(const std::function<HRESULT()>& action, const std::function<void()>& verify) {
  bool isRefused = true;
  // Grows by one up to 8 and then faster, to 10, 12, 14, 16 and 19, so small amounts are tried one
  // by one without making large ones slow. The loop ends with the first run in which nothing was
  // refused.
  for (int32_t allowed = 0; isRefused; allowed += 1 + allowed / 8) {
    HRESULT result = S_OK;
    {
      // Confined to this block, so that the checks below run with normal memory.
      FailingMemory memory(allowed);
      result = action();
      isRefused = memory.refused();
    }
    EXPECT_TRUE(isRefused || result == S_OK) << lastError();
    // An action may succeed although memory was refused, and its result must then be complete too.
    if (result == S_OK) verify();
  }
}

TEST_F(QueryTables, NeverLoseRowsForLackOfMemory) {
  for (const auto& [key, isCopied] : {std::pair{u"Name,Rank", false}, std::pair{u"", true}}) {
    const auto name = nameOf({u"Lands", u"Name,Rank"}, key, isCopied);
    Ref<ITable> table;
    withMoreAndMoreMemory([&] { return open(name, table); },
                          [&] {
                            // Opening may fail for lack of memory, but it must not fall back to a
                            // table without ids.
                            EXPECT_NE(oidFieldOf(table), "");
                            EXPECT_TRUE(ask(*query<IDataset>(table), &IDataset::get_FullName));
                          });
    const auto filter = where(toUtf16(oidFieldOf(table)) + u" >= 0");
    int found = 0;
    const auto countRows = [&] {
      // The action is repeated, so rows counted by an interrupted run must not be added to the
      // next.
      found = 0;
      Ref<ICursor> cursor;
      RETURN_IF_FAILED(table->Search(filter.get(), VARIANT_TRUE, cursor.out()));
      Ref<IRow> row;
      HRESULT result = S_OK;
      while ((result = cursor->NextRow(row.out())) == S_OK) ++found;
      // S_FALSE is the regular end of the rows. Other results are passed on, so a failure midway
      // is not taken for a smaller count.
      return result == S_FALSE ? S_OK : result;
    };
    withMoreAndMoreMemory(countRows, [&] { EXPECT_EQ(found, 2); });
  }
}

// --- The factory -------------------------------------------------------------------------------------

TEST_F(QueryTables, AnOpenTableIsReturnedAgainForTheSameQuery) {
  const auto name = nameOf({u"Lands", u"Name,Rank"}, u"Name,Rank");
  auto table = openNamed(name);
  // Differs in the case of the key and in the wish for a copy, neither of which makes it another
  // table. The order of the key fields and the condition do, as shown below.
  const auto equal = nameOf({u"Lands", u"Name,Rank"}, u"NAME,Rank", true);
  EXPECT_EQ(openNamed(equal), table);
  EXPECT_EQ(query<ITable>(ask(*query<IName>(equal), &IName::Open)), table);
  EXPECT_NE(openTable({u"Lands", u"Name,Rank"}, u"Rank,Name"), table);
  EXPECT_NE(openTable({u"Lands", u"Name,Rank", u"Rank > 0"}, u"Name,Rank"), table);
  // Open tables are shared within a thread only, so another thread gets its own.
  std::thread([&] { EXPECT_NE(openNamed(name), table); }).join();

  // The table's own name opens it, too.
  EXPECT_EQ(query<ITable>(ask(*ask(*query<IDataset>(table), &IDataset::get_FullName), &IName::Open)), table);
  execute(u"INSERT INTO Lands (Name, Rank) VALUES ('West', 1)");
  // The table is still open and is shared along with its ids, so West has none yet. After the
  // release below, opening numbers the rows afresh and West gets 2.
  EXPECT_EQ(rowsOf(search(openNamed(name))), "0,North,7;1,South,9;-1,West,1");
  table = nullptr;
  EXPECT_EQ(rowsOf(search(openNamed(name))), "0,North,7;1,South,9;2,West,1");
}

// --- Tables and rows ---------------------------------------------------------------------------------

TEST_F(QueryTables, DescribeThemselvesAsReadOnly) {
  const auto lands = openTable({u"Lands", u"Name,Rank"}, u"Name,Rank");
  const auto towns = openTable({u"Towns", u"Name,Shape"}, u"Name");
  // Lands has no shape, so its table offers the interface of an object class but not that of a
  // feature class.
  EXPECT_FALSE(query<IFeatureClass>(lands));
  EXPECT_TRUE(query<IObjectClass>(lands));
  EXPECT_EQ(ask(*query<IDataset>(lands), &IDataset::get_Type), vornDTTable);
  EXPECT_EQ(ask(*query<IFeatureClass>(towns), &IFeatureClass::get_ShapeFieldName).view(), u"Shape");
  // The generated OID comes first and moves Name to 1 and Shape to 2.
  EXPECT_EQ(ask(*query<IFeatureClassImpl>(towns), &IFeatureClassImpl::get_ShapeFieldIndex), 2);
  EXPECT_FALSE(ask(*ask(*query<IGeoDataset>(towns), &IGeoDataset::get_Extent), &IEnvelope::get_IsEmpty));
  EXPECT_TRUE(ask(*query<ITableCapabilities>(lands), &ITableCapabilities::get_CanSelect));

  Ref<IRow> row;
  EXPECT_EQ(lands->CreateRow(row.out()), E_NOTIMPL);
  EXPECT_EQ(lands->AddField(newField(u"More", vornFieldTypeInteger).get()), E_NOTIMPL);
  // The null argument is reported before the lack of support.
  EXPECT_EQ(lands->AddField(nullptr), E_POINTER);
}

TEST_F(QueryTables, DescribeAReplacedFieldAnew) {
  const auto towns = stored::openTable(workspace, u"Towns");
  // Once with the table's own OID, which starts at 1, and once with generated ids, which start at
  // 0.
  for (const bool isNumbered : {false, true}) {
    // Makes Land an integer again, since the previous round leaves it with fractions.
    replaceField(towns, u"Land", u"Land", 7);
    const auto table = isNumbered ? openTable({u"Towns", u"Name, Land"}, u"Name") : openTable({u"Towns", u"OID, Land"});
    const int64_t id = isNumbered ? 0 : 1;
    // The field changes its type while the query table is open. Reading 2.75 shows that the table
    // no longer relies on the integer field it was opened with.
    replaceField(towns, u"Land", u"Land", 2.75);
    EXPECT_EQ(textOf(valueOf(getRow(table, id), indexOf(table, u"Land"))), "2.75");
    replaceField(towns, u"Name", u"Name", u"Ash");  // the key
    EXPECT_EQ(textOf(valueOf(getRow(table, id), indexOf(table, u"Land"))), "2.75");
  }
}

TEST_F(QueryTables, RowsPresentTheFieldsOfTheTable) {
  const auto table = openTable({u"Towns", u"Name,Shape"}, u"Name");
  const auto row = getRow(table, 1);
  EXPECT_EQ(valueOf(row, 0).lVal, 1);
  EXPECT_EQ(view(valueOf(row, 1).bstrVal), u"Elm");
  EXPECT_EQ(ask(*row, &IRow::get_Table), table);
  EXPECT_EQ(ask(*query<IRow64>(row), &IRow64::get_OID64), 1);
  const auto buffer = query<IFeatureBuffer>(row);
  EXPECT_TRUE(query<IPoint>(ask(*buffer, &IFeatureBuffer::get_Shape)));
  // The valid positions are 0 to 2, so these lie just outside on either side.
  for (const int32_t index : {-1, 3}) EXPECT_EQ(row->get_Value(index, Variant().out()), E_INVALIDARG);
  EXPECT_EQ(row->put_Value(1, &static_cast<const VARIANT&>(Variant(u"Ash"))), E_FAIL);
  EXPECT_EQ(buffer->putref_Shape(nullptr), E_NOTIMPL);
  EXPECT_EQ(row->Store(), E_FAIL);
  EXPECT_EQ(row->Delete(), E_FAIL);

  const auto isEqual = [&](const Ref<IRow>& other) {
    VARIANT_BOOL equal = VARIANT_FALSE;
    EXPECT_EQ(query<IRowCompare>(row)->IsEqual(other.get(), &equal), S_OK);
    return equal != VARIANT_FALSE;
  };
  EXPECT_TRUE(isEqual(row));
  // A second object fetched for the same id counts as the same row.
  EXPECT_TRUE(isEqual(getRow(table, 1)));
  EXPECT_FALSE(isEqual(getRow(table, 2)));
  // This is Elm again, but in the table of the workspace, where its id is 2. Equal content is not
  // enough if the tables differ.
  EXPECT_FALSE(isEqual(getRow(stored::openTable(workspace, u"Towns"), 2)));

  const auto cursor = search(table);
  const auto first = next(cursor);
  // The cursor reuses one row object, so a row kept from it changes with the next fetch.
  EXPECT_EQ(next(cursor), first);
  EXPECT_EQ(cursor->Flush(), error::CursorOperationNotSupported);
}

}  // namespace
}  // namespace vorn::stored

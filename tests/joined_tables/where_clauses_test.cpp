// Random where clauses find the same rows wherever they are evaluated: in SQL, and in every kind of search.
#include <sqlite3.h>

#include <functional>
#include <random>

#include <vorn/joined_tables.h>
#include <vorn/query_definitions.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/spatial_cache.h>
#include <vorn/streams.h>
#include <vorn/table_sort.h>

#include "core/sql/sql.h"
#include "folder_edits/folder_edits.h"
#include "geometry/shapes.h"
#include "memory_relationships/parks.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// Compares twelve ways of evaluating a where clause with a plain SQLite query on the same data.
// Seeded Dice produce both the rows and the clauses. The fixture fills and relates two tables; the
// test then prepares joins, a spatial cache and a second table with pending edits before it draws
// the first clause. For each clause PlainSql gives the expected ObjectIDs, and every way must
// return the same ones, less the rows without a shape where the way is spatial.
constexpr int kRows = 60;

// To compare another type, add a field here.
constexpr std::pair<const char16_t*, vornFieldType> kColumns[] = {
    {u"Small", vornFieldTypeSmallInteger}, {u"Whole", vornFieldTypeInteger}, {u"Big", vornFieldTypeBigInteger},
    {u"Rough", vornFieldTypeSingle},       {u"Fine", vornFieldTypeDouble},   {u"Name", vornFieldTypeString},
    {u"Tag", vornFieldTypeGUID},           {u"True", vornFieldTypeInteger},  {u"Bytes", vornFieldTypeBlob},
    {u"Seen", vornFieldTypeDate}};

// All draws come from one generator, so an added, removed or reordered draw changes everything
// drawn after it.
class Dice {
 public:
  explicit Dice(unsigned seed) : random_(seed) {}
  // Returns 0 to limit - 1; the limit must be positive. The standard fixes the numbers of mt19937
  // but not those of its distributions, so a remainder is the same with every library.
  int below(int limit) { return static_cast<int>(random_() % limit); }
  template <class T, size_t N>
  const T& oneOf(const T (&items)[N]) {
    return items[below(N)];
  }

  Variant valueOf(vornFieldType type) {
    static const char16_t* const kTexts[] = {u"",  u"a", u"A",  u"1",  u"01",   u"2.5",
                                             u"é", u"É", u"a%", u"ab", u"NULL", u"\uFEFFa"};
    // From -3 to 4. So few values make duplicates and matches with the literals frequent.
    const int number = below(8) - 3;
    if (below(5) == 0) return Variant::null();
    switch (type) {
      case vornFieldTypeSmallInteger:
        return static_cast<int16_t>(number);
      case vornFieldTypeBigInteger:
        return int64_t{number} * 2'500'000'000;
      case vornFieldTypeSingle:
        return static_cast<float>(number) / 2;
      case vornFieldTypeDouble:
        return number / 2.0;
      case vornFieldTypeString:
        return oneOf(kTexts);
      case vornFieldTypeGUID:
        // Adding 3 gives one digit, 0 to 7, so the GUID keeps its length. -2 ends in 1 and matches
        // the GUID literal except for its lower case.
        return toUtf16("{00000000-AAAA-4BBB-8CCC-00000000000" + std::to_string(number + 3) + "}");
      case vornFieldTypeDate:
        return Variant::ofDate(36524 + number / 2.0);
      case vornFieldTypeBlob: {
        const auto blob = create<IByteBufferStream>(CLSID_MemoryStream);
        // The mask gives 0 to 3 bytes even for negative numbers: -3 & 3 is 1, which makes the blob
        // equal to x'31'. Three bytes include the terminating null of the text.
        check(blob->ImportFromMemory("1a", number & 3));
        return blob;
      }
      default:
        return number;
    }
  }

  std::u16string condition(int depth = 0) {
    // Kinds 8 to 11 contain further conditions; from depth 3 only 0 to 7 are drawn, which ends the
    // recursion. Kinds 4 to 7 share the default, so plain comparisons are more frequent.
    const int kind = below(depth < 3 ? 13 : 8);
    const auto value = [&] { return expression(depth + 1); };
    switch (kind) {
      case 0:
        // A NULL in the list makes the result unknown instead of false when nothing matches, so
        // NOT IN then finds no row.
        return value() + (below(2) ? u" IN (" : u" NOT IN (") + value() + u", " + literal() + u", " + literal() + u")";
      case 1:
        return value() + u" BETWEEN " + literal() + u" AND " + value();
      case 2:
        return value() + u" LIKE " + literal();
      case 3:
        return value() + (below(2) ? u" IS NULL" : u" IS NOT NULL");
      case 8:
      case 9:
        return u"(" + condition(depth + 1) + (below(2) ? u") AND (" : u") OR (") + condition(depth + 1) + u")";
      case 10:
        return u"NOT (" + condition(depth + 1) + u")";
      case 11:
        return u"CASE WHEN " + condition(depth + 1) + u" THEN " + value() + u" ELSE " + value() + u" END";
      case 12:
        // A bare value is a condition as well: SQLite takes it as a number and finds the row
        // unless that is zero or NULL. '01' counts as 1, 'a' as 0.
        return value();
      default: {
        static const char16_t* const kOperators[] = {u" = ", u" <> ", u" < ", u" <= ", u" > ", u" >= ", u" IS "};
        return value() + oneOf(kOperators) + value();
      }
    }
  }

 private:
  std::u16string literal() {
    static const char16_t* const kLiterals[] = {u"0",          u"1",
                                                u"-1",         u"2.5",
                                                u"5000000000", u"1e0",
                                                u"'1'",        u"'01'",
                                                u"'a'",        u"'A'",
                                                u"''",         u"'É'",
                                                u"'a%'",       u"'_'",
                                                u"'\uFEFFa'",  u"x'31'",
                                                u"NULL",       u"'2000-01-01'",
                                                u"'2000'",     u"FALSE",
                                                u"12",         u"'{00000000-aaaa-4bbb-8ccc-000000000001}'"};
    return oneOf(kLiterals);
  }
  std::u16string column() { return oneOf(kColumns).first; }
  // Returns an operand that needs no further parentheses, so conditions can put any operator
  // beside it. From depth 4 only literals and columns are drawn, which ends the recursion.
  std::u16string expression(int depth) {
    switch (below(depth < 4 ? 12 : 7)) {
      case 0:
      case 1:
        return literal();
      case 7:
        return u"LENGTH(" + expression(depth + 1) + u")";
      case 8:
        return u"UPPER(" + expression(depth + 1) + u")";
      case 9:
        return u"COALESCE(" + column() + u", " + expression(depth + 1) + u")";
      case 10:
        return u"(" + expression(depth + 1) + (below(2) ? u" + " : u" || ") + expression(depth + 1) + u")";
      case 11:
        return u"LENGTH(Shape)";
      default:
        return column();
    }
  }

  std::mt19937 random_;
};

// The order of the fields matters to insertRows, which fills them by position: id, shape, code,
// then the kColumns.
Ref<ITable> newData(const Ref<IWorkspace>& workspace) {
  const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"Code", vornFieldTypeInteger)});
  for (const auto& [name, type] : kColumns) check(query<IFieldsEdit>(fields)->AddField(newField(name, type).get()));
  return query<ITable>(newFeatureClass(workspace, u"Data", fields));
}
// Inserts the rows from first up to but not including end. The dice come by reference, so two
// calls over adjoining ranges draw the same rows as one call over both.
void insertRows(const Ref<ITable>& table, Dice& dice, int first, int end) {
  for (int row = first; row < end; ++row) {
    // The id is left empty. Rows 0, 7, 14 and so on have no shape, and the code runs from 0 to 4.
    // Row 12 gets point (12, 12) and code 2.
    std::vector<Variant> values = {{}, row % 7 ? Variant(point(row, row)) : Variant::null(), row % 5};
    for (const auto& [name, type] : kColumns) values.push_back(dice.valueOf(type));
    insert(table, values);
  }
}

// The ids of a joined or query table, whose rows may have no ObjectIDs of their own.
Oids idsOfData(const Ref<ICursor>& cursor) {
  int32_t index = -1;
  for (const char16_t* name : {u"Data.OBJECTID", u"OBJECTID"})
    if (index < 0) check(cursor->FindField(BString(name), &index));
  Oids oids;
  while (const auto row = next(cursor)) oids.push_back(valueOf(row, index).lVal);
  return sorted(oids);
}

// A connection of another program.
class PlainSql {
 public:
  explicit PlainSql(const std::string& path) {
    EXPECT_EQ(sqlite3_open_v2(path.c_str(), &database_, SQLITE_OPEN_READWRITE, nullptr), SQLITE_OK);
    // SQLite keeps added functions per connection and not in the file, so they must be registered
    // here before a clause is prepared.
    EXPECT_EQ(registerSqlFunctions(database_), S_OK);
  }
  ~PlainSql() { sqlite3_close(database_); }
  PlainSql(const PlainSql&) = delete;
  PlainSql& operator=(const PlainSql&) = delete;

  Oids find(const std::u16string& clause) const {
    const std::string sql = "SELECT OBJECTID FROM Data WHERE (" + toUtf8(clause) + ") ORDER BY OBJECTID";
    sqlite3_stmt* statement = nullptr;
    // If this fails, the statement stays null: stepping it returns no row and finalizing it is
    // harmless, so a bad clause yields a reported failure and an empty result.
    EXPECT_EQ(sqlite3_prepare_v2(database_, sql.c_str(), -1, &statement, nullptr), SQLITE_OK)
        << sqlite3_errmsg(database_);
    Oids oids;
    while (sqlite3_step(statement) == SQLITE_ROW) oids.push_back(sqlite3_column_int64(statement, 0));
    // Finalizing returns the error of a failed step, so an error during the loop is not taken for
    // the end of the rows.
    EXPECT_EQ(sqlite3_finalize(statement), SQLITE_OK) << sql;
    return oids;
  }

 private:
  sqlite3* database_ = nullptr;
};

class WhereClausesTest : public testing::Test {
 protected:
  WhereClausesTest() {
    Dice dice(1);
    insertRows(data, dice, 0, kRows);
    // One label for each code that insertRows produces, so the join neither drops nor repeats a
    // row of Data.
    for (int code = 0; code < 5; ++code) insert(labels, {{}, code, u"x"});
  }

  Ref<ITable> joined(bool staysInMemory) const {
    Ref<IRelQueryTable> table;
    EXPECT_EQ(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
                  ->OpenEx(relationship.get(), VARIANT_FALSE, nullptr, nullptr, nullptr, flag(staysInMemory),
                           flag(!staysInMemory), VARIANT_FALSE, table.out()),
              S_OK)
        << lastError();
    return query<ITable>(table);
  }

  // The members are built from each other in this order, and the folder is destroyed last, after
  // the references to the tables and the workspace.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file("data.db"));
  const Ref<ITable> data = newData(workspace);
  // Its field names differ from those of Data, so unqualified names in a clause stay unambiguous
  // in the joins.
  const Ref<ITable> labels =
      newTable(workspace, u"Labels",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"LabelCode", vornFieldTypeInteger),
                          newField(u"Label", vornFieldTypeString)}));
  const Ref<IRelationshipClass> relationship = relate(labels, data, u"LabelCode", u"Code");
};

TEST_F(WhereClausesTest, FindTheSameRowsEverywhere) {
  // The points run from (0, 0) to (59, 59), all inside this envelope, so a spatial search leaves
  // out only rows without a shape.
  const Ref<IGeometry> everywhere = envelope(-1, -1, kRows, kRows);
  const auto all = [&] {
    Ref<ISelectionSet> selection;
    check(data->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
    return selection;
  }();
  const Ref<ITable> inDatabase = joined(false), inMemory = joined(true);
  const auto cache = create<ISpatialCache>(CLSID_SpatialCache);
  const auto features = query<IFeatureClass>(data);
  check(cache->putref_FeatureClass(features.get()));
  check(cache->put_Extent(query<IEnvelope>(everywhere).get()));
  ASSERT_EQ(cache->FillCache(nullptr), S_OK) << lastError();

  // Half of these rows are pending edits.
  const auto files = newWorkspace(folder.file("files.db"), CLSID_FolderWorkspaceFactory);
  const auto edited = newData(files);
  {
    // The seed is that of the fixture, and one dice serves both calls, so rows 30 to 59 also equal
    // those of Data although they are inserted in an edit session.
    Dice dice(1);
    insertRows(edited, dice, 0, kRows / 2);
    ASSERT_EQ(editOf(files)->StartEditing(), S_OK) << lastError();
    operate(editOf(files), [&] { insertRows(edited, dice, kRows / 2, kRows); });
  }

  struct Way {
    const char* name;
    std::function<Oids(const std::u16string& clause)> find;
    bool needsShape = false;
  };
  const Way ways[] = {
      {"search", [&](const auto& clause) { return oidsOf(search(data, where(clause, u"OBJECTID"))); }},
      {"update", [&](const auto& clause) { return oidsOf(update(data, where(clause))); }},
      {"selection",
       [&](const auto& clause) {
         Ref<ISelectionSet> selection;
         check(
             data->Select(where(clause).get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
         return sorted(itemsOf(ask(*selection, &ISelectionSet::get_IDs)));
       }},
      {"search in a selection",
       [&](const auto& clause) {
         Ref<ICursor> cursor;
         check(all->Search(where(clause).get(), VARIANT_TRUE, cursor.out()));
         return oidsOf(cursor);
       }},
      {"query definition",
       [&](const auto& clause) {
         const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
         check(definition->put_Tables(BString(u"Data")));
         check(definition->put_WhereClause(BString(clause)));
         return idsOfData(ask(*definition, &IQueryDefinition::Evaluate));
       }},
      {"join in the database", [&](const auto& clause) { return idsOfData(search(inDatabase, where(clause))); }},
      {"join in memory",
       [&](const auto& clause) {  // a condition on both tables cannot be left to one of them
         // The added condition holds for each row, since the label is 'x': with id 12 it gives
         // 'x12', which is not empty. The parentheses keep an OR inside the clause.
         return idsOfData(search(inMemory, where(u"(" + clause + u") AND Label || Data.OBJECTID <> ''")));
       }},
      {"record set",
       [&](const auto& clause) {
         const auto set = create<IRecordSetInit>(CLSID_RecordSet);
         check(set->SetSourceTable(data.get(), where(clause).get()));
         Ref<ICursor> cursor;
         check(query<IRecordSet>(set)->Search(VARIANT_TRUE, cursor.out()));
         return oidsOf(cursor);
       }},
      {"sort",
       [&](const auto& clause) {
         const auto sort = create<ITableSort>(CLSID_TableSort);
         check(sort->putref_Table(data.get()));
         check(sort->put_Fields(BString(u"Name")));
         check(sort->putref_QueryFilter(where(clause).get()));
         check(sort->Sort(nullptr));
         return sorted(itemsOf(ask(*sort, &ITableSort::get_IDs)));
       }},
      {"edit session", [&](const auto& clause) { return sorted(oidsOf(search(edited, where(clause)))); }},
      {"spatial index",
       [&](const auto& clause) {
         return oidsOf(search(data, lying(vornSpatialRelIntersects, everywhere, clause.c_str())));
       },
       true},
      {"spatial cache",
       [&](const auto& clause) {
         Ref<ICursor> cursor;
         check(cache->Search(lying(vornSpatialRelIntersects, everywhere, clause.c_str()).get(), VARIANT_TRUE,
                             cursor.out()));
         return sorted(oidsOf(cursor));
       },
       true}};

  const PlainSql sql(folder.file("data.db"));
  Dice dice(2);
  // Stops after the first clause that fails, so the output shows one clause and the ways that
  // differ.
  for (int i = 0; i < 200 && !HasFailure(); ++i) {
    const std::u16string clause = dice.condition();
    SCOPED_TRACE(toUtf8(clause));
    // The second result serves the spatial ways, which cannot find a row without a shape.
    const Oids expected = sql.find(clause), expectedLocated = sql.find(u"(" + clause + u") AND Shape IS NOT NULL");
    EXPECT_EQ(count(data, where(clause)), std::ssize(expected));
    for (const Way& way : ways)
      EXPECT_EQ(sorted(way.find(clause)), way.needsShape ? expectedLocated : expected) << way.name << lastError();
  }
  EXPECT_EQ(editOf(files)->StopEditing(VARIANT_FALSE), S_OK);
}

}  // namespace
}  // namespace vorn::stored

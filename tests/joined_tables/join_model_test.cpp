// Joins of random tables in memory give the pairs that plain SQL gives, whatever relates the tables.
#include <fmt/format.h>

#include "joined_tables/forest.h"
#include "relationships/plain_sql.h"

namespace vorn::stored {
namespace {

// One way to relate the two tables, with the SQL condition that says the same as the relationship
// class. If `make` and `link` disagree, the model compares different joins.
struct Relation {
  const char* name;
  Ref<IRelationshipClass> (*make)(const Ref<ITable>& parks, const Ref<ITable>& trees);
  const char* link = "Parks.Code = Trees.Code";
};
const Relation kRelations[] = {
    {"InMemory", [](const Ref<ITable>& parks, const Ref<ITable>& trees) { return relate(parks, trees); }},
    {"Stored",
     [](const Ref<ITable>& parks, const Ref<ITable>& trees) { return relateInWorkspace(parks, u"Code", trees); }},
    {"WithTable",
     [](const Ref<ITable>& parks, const Ref<ITable>& trees) {
       const auto links = newManyToMany(parks, trees, u"Links", u"ParkID", u"TreeID");
       const auto workspace = ask(*query<IDataset>(parks), &IDataset::get_Workspace);
       // Links park 1 with tree 68, for example, since 7 + 204 = 211. Parks 212 and 423 get tree
       // 68 too, so the relation is many to many. The rows must exist before this runs, because
       // the links are selected from them.
       check(
           workspace->ExecuteSQL(BString(u"INSERT INTO Links (ParkID, TreeID) SELECT p.OBJECTID, t.OBJECTID "
                                         "FROM Parks p, Trees t WHERE (p.OBJECTID * 7 + t.OBJECTID * 3) % 211 = 0")));
       return links;
     },
     "(Parks.OBJECTID * 7 + Trees.OBJECTID * 3) % 211 = 0"},
};

// The empty clause stands here twice to be drawn twice as often. Clauses with IS NULL or COALESCE
// can accept the nulls of an unmatched row in an outer join, so they give other rows if they are
// applied before the join. The quoted 'Parks.Note' is a text and not a column.
const char16_t* const kClauses[] = {
    u"",
    u"",
    u"Parks.Note < 'm'",
    u"Trees.Note < 'm'",
    u"Trees.Note IS NULL",
    u"Parks.Note IS NULL",
    u"COALESCE(Trees.Note, 'a') < 'm'",
    u"COALESCE(Parks.Note, 'a') < 'm'",
    u"Parks.Note < Trees.Note",
    u"Parks.OBJECTID < 5",
    u"Trees.OBJECTID % 3 = 0 OR Parks.OBJECTID % 5 = 0",
    u"NOT (Trees.Note = 'Parks.Note' AND Parks.Code = 'b''c')",
    u"Trees.Code LIKE '%''%' AND Parks.Code LIKE '_%'",
};
// Each list contains both ids, which `joinedIds` needs. The last one changes their order, so a
// field's position must be looked up.
const char16_t* const kFieldLists[] = {u"*", u"Parks.OBJECTID, Trees.OBJECTID",
                                       u"Trees.OBJECTID,Parks.Note,Parks.OBJECTID"};

class JoinModel : public testing::TestWithParam<Relation> {
 protected:
  Ref<ITable> newEnd(const char16_t* name) { return newKeyedTable(workspace, name); }

  std::u16string randomText() { return randomTextOf(300, random); }
  // About one in ten is null, and a null key matches nothing, not even another null.
  Variant randomKey() { return random() % 10 ? Variant(randomText()) : Variant::null(); }
  // Parks have different keys, because each tree stands in one park.
  void fill(const Ref<ITable>& parks, const Ref<ITable>& trees) {
    std::set<std::u16string> used;
    const auto insertInto = [&](const Ref<ITable>& table, int rows, bool isUnique) {
      const auto cursor = openInsert(table);
      for (int i = 0; i < rows; ++i) {
        Variant key = randomKey();
        // A repeated key becomes null instead of being drawn again, so the number of rows stays as
        // asked. Nulls are not recorded in `used`, as many parks may have one.
        if (isUnique && key.vt == VT_BSTR && !used.insert(std::u16string(view(key.bstrVal))).second)
          key = Variant::null();
        EXPECT_EQ(cursor->InsertRow(newBuffer(table, {{}, randomKey(), key}).get(), nullptr), S_OK) << lastError();
      }
      check(cursor->Flush());
    };
    insertInto(parks, 800, true);
    insertInto(trees, 900, false);
    // Removes the ids 4, 15, 26 and so on, so that an id does not equal a row's position.
    check(workspace->ExecuteSQL(BString(u"DELETE FROM Trees WHERE OBJECTID % 11 = 4")));
  }

  // The same seed of the test run gives the same tables and joins again, which lets a failure be
  // repeated.
  std::mt19937 random{testing::UnitTest::GetInstance()->random_seed() + 1u};
  Folder folder;
  // Declared after the folder because it needs a file there; it is also released before the folder
  // is destroyed.
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
};

// Pairs a row's own id, that of the source, with the destination's. A missing match becomes -1,
// just as COALESCE writes it in the model's SQL.
IdPairs joinedIds(const Ref<ICursor>& cursor, const char16_t* destinationId) {
  IdPairs ids;
  int32_t field = -1;
  check(cursor->FindField(BString(destinationId), &field));
  while (const auto row = next(cursor)) {
    const Variant id = valueOf(row, field);
    ids.emplace_back(oidOf(row), id.vt == VT_NULL ? -1 : id.lVal);
  }
  return ids;
}

TEST_P(JoinModel, JoinsAsSqlDoes) {
  const Ref<ITable> parks = newEnd(u"Parks"), trees = newEnd(u"Trees");
  fill(parks, trees);
  const Ref<IRelationshipClass> relation = GetParam().make(parks, trees);
  for (int run = 0; run < 60; ++run) {
    const bool isForward = random() % 2, isLeftOuter = random() % 2;
    const std::u16string clause = kClauses[random() % std::size(kClauses)];
    const char* const sourceClause = random() % 3 ? "1 = 1" : "Note > 'b' OR OBJECTID < 300";
    Join join{relation, isForward ? parks : trees, isForward ? trees : parks, isLeftOuter};
    // Both sizes are smaller than either table, so a result that depended on where a batch ends
    // would show.
    join.batchSize = random() % 2 ? 500 : 40;
    // The first character tells the two clauses apart: "1 = 1" means that the join gets no source
    // filter at all.
    if (*sourceClause != '1') join.sourceFilter = where(toUtf16(sourceClause));

    const char* const source = isForward ? "Parks" : "Trees";
    const char* const destination = isForward ? "Trees" : "Parks";
    // The source filter works inside the subquery, before the join. In the ON condition, a LEFT
    // JOIN would still return the refused source rows, with -1 beside them. The other clause works
    // on the joined rows. The subquery keeps the table's name as its alias, so that qualified
    // columns still resolve.
    const std::string sql = fmt::format(
        "SELECT {0}.OBJECTID, COALESCE({1}.OBJECTID, -1) FROM (SELECT * FROM {0} WHERE {2}) AS {0} {3} JOIN {1} ON {4} "
        "WHERE {5}",
        source, destination, sourceClause, isLeftOuter ? "LEFT" : "INNER", GetParam().link,
        clause.empty() ? "1 = 1" : toUtf8(clause));
    SCOPED_TRACE(sql);
    const auto filter = where(clause, kFieldLists[random() % std::size(kFieldLists)]);
    const auto cursor = search(join, filter, random() % 2);
    // Neither side promises an order, so both are sorted. The first difference ends the test, and
    // the trace shows its statement.
    ASSERT_EQ(sorted(joinedIds(cursor, isForward ? u"Trees.OBJECTID" : u"Parks.OBJECTID")),
              sorted(selectPairs(folder.file(), sql)));
  }
}
INSTANTIATE_TEST_SUITE_P(, JoinModel, testing::ValuesIn(kRelations),
                         [](const auto& tested) { return std::string(tested.param.name); });

}  // namespace
}  // namespace vorn::stored

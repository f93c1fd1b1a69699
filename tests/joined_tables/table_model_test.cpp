// Joined tables of random rows return what plain SQL returns, whatever joins them: the database, a relationship map,
// or the related pairs.
#include <fmt/format.h>

#include "joined_tables/joins.h"
#include "platform/values/variant.h"
#include "relationships/plain_sql.h"

namespace vorn::stored {
namespace {

// The kinds of workspaces that hold the tables, and the ways in which they are joined.
struct Setup {
  const char* name;
  // The ways that the random joins must take in this setup. The test compares the set exactly, so
  // a missing way and an unexpected one both fail.
  std::set<JoinPath> paths;
  const Guid* trees;             // also holds the other tables
  const Guid* others = nullptr;  // unless they are in a second workspace, of this kind
  bool staysInMemory = false;
};
// GoogleTest finds this function by its name and prints the setup with it, instead of the bytes of
// the struct.
void PrintTo(const Setup& setup, std::ostream* out) { *out << setup.name; }
const Setup kSetups[] = {
    {"Local", {JoinPath::Database, JoinPath::Pairs}, &CLSID_LocalWorkspaceFactory},
    {"LocalInMemory", {JoinPath::Pairs}, &CLSID_LocalWorkspaceFactory, nullptr, true},
    {"TwoLocal", {JoinPath::Database, JoinPath::Pairs}, &CLSID_LocalWorkspaceFactory, &CLSID_LocalWorkspaceFactory},
    {"Server", {JoinPath::Database, JoinPath::Pairs}, &CLSID_ServerWorkspaceFactory},
    {"Folder", {JoinPath::Database, JoinPath::Pairs, JoinPath::Map}, &CLSID_FolderWorkspaceFactory},
    {"TwoFolders",
     {JoinPath::Database, JoinPath::Pairs, JoinPath::Map},
     &CLSID_FolderWorkspaceFactory,
     &CLSID_FolderWorkspaceFactory},
    {"LocalAndFolder",
     {JoinPath::Database, JoinPath::Pairs, JoinPath::Map},
     &CLSID_LocalWorkspaceFactory,
     &CLSID_FolderWorkspaceFactory},
};

// A table of the join, which may be joined itself, and what plain SQL selects it from.
struct Side {
  Ref<ITable> table;
  // Text that can stand after FROM, such as "Trees" or a whole join. A join built on this side
  // embeds it in its own text.
  std::string sql;
  std::vector<std::string> tables;  // the stored ones, in the order of their fields
  bool isInOneQuery = true;         // so that it can be a part of a larger one

  Ref<IWorkspace> workspace() const {
    // The reference can be empty for a join, so expectedPath and isOfType test it before they use
    // it.
    Ref<IWorkspace> workspace;
    check(query<IDataset>(table)->get_Workspace(workspace.out()));
    return workspace;
  }
  std::u16string keyOf(const std::string& ownTable) const {
    // A single table calls its key "Code", while a join needs the table as well, as in
    // "Parks.Code".
    return toUtf16(tables.size() == 1 ? "Code" : ownTable + ".Code");
  }
};

bool isOfType(const Ref<IWorkspace>& workspace, vornWorkspaceType type) {
  return workspace && ask(*workspace, &IWorkspace::get_Type) == type;
}

class JoinedTableModel : public testing::TestWithParam<Setup> {
 protected:
  JoinedTableModel() {
    // Trees may share a key, but Parks and Owners may not, because they stand on the "one" side of
    // the relations.
    fill(trees, 900, false);
    fill(parks, 800, true);
    fill(owners, 750, true);
    // This removes the ids 4, 15, 26 and so on, so that an id differs from the position of its
    // row.
    check(others->ExecuteSQL(BString(u"DELETE FROM Parks WHERE OBJECTID % 11 = 4")));
  }

  std::u16string randomText() { return randomTextOf(150, random); }
  void fill(const Ref<ITable>& table, int rows, bool hasUniqueKeys) {
    std::set<std::u16string> used;
    const auto cursor = openInsert(table);
    for (int i = 0; i < rows; ++i) {
      const std::u16string key = randomText();
      // One key in ten is null. With unique keys, a text that was used before becomes null too, so
      // the later row stays without a match instead of breaking the rule. A text dropped by the
      // first condition is not marked as used.
      const bool isNull = random() % 10 == 0 || (hasUniqueKeys && !used.insert(key).second);
      const Variant note = random() % 5 ? Variant(randomText()) : Variant::null();
      EXPECT_EQ(cursor->InsertRow(newBuffer(table, {{}, note, isNull ? Variant::null() : Variant(key)}).get(), nullptr),
                S_OK)
          << lastError();
    }
    check(cursor->Flush());
  }
  bool chance(int oneIn) { return random() % oneIn == 0; }

  // --- Joins ---------------------------------------------------------------------------------------

  struct Relation {
    // By default many rows of the source lead to one of the destination: the join goes backward
    // through a one-to-many relation, so it does not multiply the rows of the source.
    vornRelCardinality cardinality = vornRelCardinalityOneToMany;
    bool isForward = false;
  };

  JoinPath expectedPath(const Side& source, const Side& destination, const Relation& relation, bool isLeftOuter) const {
    // Going forward through one-to-many, a row of the source can appear several times, which rules
    // out both the database and the map.
    const bool hasMany = relation.isForward && relation.cardinality == vornRelCardinalityOneToMany;
    const Ref<IWorkspace> workspace = source.workspace();
    // The database joins two sides that share a workspace and are each a single query. It takes a
    // left outer join just in a local database, so the same join on a server is expected to use
    // pairs.
    if (!GetParam().staysInMemory && !hasMany && workspace && workspace == destination.workspace() &&
        source.isInOneQuery && destination.isInOneQuery &&
        (!isLeftOuter || isOfType(workspace, vornLocalDatabaseWorkspace)))
      return JoinPath::Database;
    // The origin is the first table given to relate: the source if the join goes forward,
    // otherwise the destination.
    const Ref<IWorkspace> ofOrigin = relation.isForward ? workspace : destination.workspace();
    const bool isNested = source.tables.size() + destination.tables.size() > 2;
    // A map needs two plain tables, at most one match per row, and folder workspaces for the
    // source and the origin. Pairs take whatever is left.
    return !isNested && !hasMany && isOfType(workspace, vornFileSystemWorkspace) &&
                   isOfType(ofOrigin, vornFileSystemWorkspace)
               ? JoinPath::Map
               : JoinPath::Pairs;
  }

  // Joins the two by their keys, with a random kind of join.
  Side join(const Side& source, const Side& destination, const Relation& relation) {
    // The last table of the source meets the first of the destination. If Trees and Parks are
    // joined with Owners, the link is Parks.Code = Owners.Code.
    const std::u16string key = source.keyOf(source.tables.back());
    const std::u16string relatedKey = destination.keyOf(destination.tables.front());
    // The origin comes first in relate, so the two sides and their keys change places when the
    // join goes backward.
    const auto related =
        relation.isForward
            ? relate(source.table, destination.table, key.c_str(), relatedKey.c_str(), relation.cardinality)
            : relate(destination.table, source.table, relatedKey.c_str(), key.c_str(), relation.cardinality);
    JoinOptions options{
        .isForward = relation.isForward, .isLeftOuter = chance(2), .staysInMemory = GetParam().staysInMemory};
    Side joined{.tables = source.tables};
    joined.tables.insert(joined.tables.end(), destination.tables.begin(), destination.tables.end());

    std::string from = source.sql;
    // One join in three filters the rows of its source before joining. In an outer join this
    // differs from a condition on the result.
    if (chance(3)) {
      const std::string& first = source.tables.front();
      const std::string prefix = source.tables.size() > 1 ? first + "." : "";
      options.sourceFilter = where(toUtf16(fmt::format("{0}Note > 'b' OR {0}OBJECTID < 300", prefix)));
      // The filtered rows keep the name of their table, so a link such as "Trees.Code =
      // Parks.Code" still works around them.
      const std::string name = fmt::format("(SELECT * FROM {0} WHERE Note > 'b' OR OBJECTID < 300) AS {0}", first);
      // If an inner join has already filtered this table, the text is left as it is, since the
      // condition is the same and a second replacement would nest it.
      if (const size_t at = from.find(first); from.find("AS " + first) == from.npos)
        from.replace(at, first.size(), name);
      // This affects joins built on top of this one. The path of this join depends on its two
      // sides alone.
      joined.isInOneQuery = false;
    }

    const std::string link = fmt::format("{}.Code = {}.Code", source.tables.back(), destination.tables.front());
    const JoinPath path = expectedPath(source, destination, relation, options.isLeftOuter);
    // The parentheses keep a joined destination together: Trees LEFT JOIN (Parks INNER JOIN Owners
    // ON ...) ON Trees.Code = Parks.Code.
    joined.sql =
        fmt::format("{} {} JOIN ({}) ON {}", from, options.isLeftOuter ? "LEFT" : "INNER", destination.sql, link);
    joined.table = openJoin(related, options);
    // A filtered source has already cleared the flag, and "&=" cannot set it again.
    joined.isInOneQuery &= path == JoinPath::Database;
    EXPECT_EQ(pathOf(joined.table), path) << joined.sql;
    paths.insert(path);
    return joined;
  }

  Side randomJoin() {
    // The relation between Parks and Owners may go either way, since both have unique keys. With
    // Trees, the "one" side is always Parks.
    const Relation toOne, both{vornRelCardinalityOneToOne, chance(2)}, toMany{vornRelCardinalityOneToMany, true};
    const Side tree{trees, "Trees", {"Trees"}}, park{parks, "Parks", {"Parks"}}, owner{owners, "Owners", {"Owners"}};
    switch (random() % 5) {
      case 0:
        return join(tree, park, toOne);
      case 1:
        return join(park, owner, both);
      case 2:
        return join(park, tree, toMany);
      case 3:
        // Here the source is a join, and in the last case the destination is one, so nesting is
        // tried on both sides.
        return join(join(tree, park, toOne), owner, toOne);
      default:
        return join(tree, join(park, owner, both), toOne);
    }
  }

  // --- Searches ------------------------------------------------------------------------------------

  // `0` and `1` stand for two of the joined tables.
  std::string randomClause(const Side& joined) {
    // The tests for null and COALESCE distinguish rows without a match in outer joins. The quoted
    // 'Parks.Note' is text that looks like a field, and 'b''c' contains a quote, so neither may be
    // changed when names are translated.
    static const char* const kClauses[] = {
        "1 = 1",
        "{0}.Note < 'm'",
        "{1}.Note IS NULL",
        "COALESCE({1}.Note, 'a') < 'm'",
        "{0}.Note < {1}.Note",
        "{1}.OBJECTID % 3 = 0 OR {0}.OBJECTID % 5 = 0",
        "NOT ({0}.Note = 'Parks.Note' AND {1}.Code = 'b''c')",
        "{0}.Code LIKE '%''%' AND {1}.Code LIKE '_%'",
    };
    const auto any = [&] { return joined.tables[random() % joined.tables.size()]; };
    // Both places may get the same table. The text is chosen at run time, so fmt needs
    // fmt::runtime in place of its check during compilation.
    return fmt::format(fmt::runtime(kClauses[random() % std::size(kClauses)]), any(), any());
  }

  // The id in the first table, and a number made of the others.
  static std::string idsInSql(const Side& joined) {
    // Each further id takes four digits: park 12 with owner 5 gives 12 * 10000 + 5 = 120005. No
    // table has more than 900 rows, so the ids do not run into each other. A missing row counts as
    // 0.
    std::string others = "0";
    for (size_t i = 1; i < joined.tables.size(); ++i)
      others = fmt::format("({}) * 10000 + COALESCE({}.OBJECTID, 0)", others, joined.tables[i]);
    return joined.tables.front() + ".OBJECTID, " + others;
  }
  static std::pair<int64_t, int64_t> idsIn(const Side& joined, const Ref<IRow>& row) {
    // This must follow the same calculation as idsInSql, with 0 for null, or equal rows would
    // compare as different.
    const auto idIn = [&](const std::string& table) {
      const Variant id = valueOf(row, indexOf(joined.table, toUtf16(table + ".OBJECTID").c_str()));
      return wholeNumberOf(id).value_or(0);
    };
    int64_t others = 0;
    for (size_t i = 1; i < joined.tables.size(); ++i) others = others * 10000 + idIn(joined.tables[i]);
    return {idIn(joined.tables.front()), others};
  }
  static IdPairs idsOf(const Side& joined, const Ref<ICursor>& cursor) {
    IdPairs ids;
    while (const auto row = next(cursor)) ids.push_back(idsIn(joined, row));
    return sorted(ids);
  }

  void expectTheSameByIds(const Side& joined, const Ref<IQueryFilter>& filter, const IdPairs& found) {
    // The rows that a search has found are looked up again through a selection, one at a time by
    // id, and as a list of ids.
    const auto selection = select(joined.table, filter);
    EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), std::ssize(found));
    EXPECT_EQ(idsOf(joined, searchWithin(selection)), found);

    IdPairs some;
    // About one row in 200 is tried, which keeps the single lookups few. There may be none, and
    // GetRows must then succeed with an empty list.
    for (const auto& ids : found)
      if (chance(200)) some.push_back(ids);
    // The ids are shuffled and the rows are compared unsorted, so GetRows has to return them in
    // the order of the request.
    std::ranges::shuffle(some, random);
    Variant oids = makeArray(VT_I8, some.size());
    for (size_t i = 0; i < some.size(); ++i) {
      elementsOf<int64_t>(oids)[i] = some[i].first;
      EXPECT_EQ(idsIn(joined, getRow(joined.table, some[i].first)), some[i]);
    }
    Ref<ICursor> rows;
    ASSERT_EQ(joined.table->GetRows(oids, VARIANT_TRUE, rows.out()), S_OK) << lastError();
    IdPairs inOrder;
    while (const auto row = next(rows)) inOrder.push_back(idsIn(joined, row));
    EXPECT_EQ(inOrder, some);
  }

  // The sequence follows from GoogleTest's seed, so a run with the same seed builds the same rows
  // and joins. The member comes before the tables, and the constructor draws from it to fill them.
  std::mt19937 random{testing::UnitTest::GetInstance()->random_seed() + 1u};
  // Declared before the workspaces and tables, the folder is destroyed after them, when they no
  // longer hold its files.
  Folder folder;
  const Ref<IWorkspace> files = newWorkspace(folder.file("trees.db"), *GetParam().trees);
  // Without a second kind this is the same workspace as files, which is what expectedPath
  // compares.
  const Ref<IWorkspace> others = GetParam().others ? newWorkspace(folder.file("others.db"), *GetParam().others) : files;
  const Ref<ITable> trees = newKeyedTable(files, u"Trees"), parks = newKeyedTable(others, u"Parks"),
                    owners = newKeyedTable(others, u"Owners");
  std::set<JoinPath> paths;  // that were taken
};

TEST_P(JoinedTableModel, ReturnsTheRowsOfPlainSql) {
  // Thirty joins may miss a path.
  for (int run = 0; (run < 30 || paths != GetParam().paths) && run < 300 && !HasFailure(); ++run) {
    const Side joined = randomJoin();
    const std::string clause = randomClause(joined);
    const std::string sql = fmt::format("SELECT {} FROM {} WHERE {}", idsInSql(joined), joined.sql, clause);
    SCOPED_TRACE(sql);
    // SQLite looks for a plain name in attached files too, so the same text finds Parks and Owners
    // in either file.
    const std::string attached = GetParam().others ? "ATTACH '" + folder.file("others.db") + "' AS Other;" : "";
    const IdPairs expected = sorted(selectPairs(folder.file("trees.db"), attached + sql));

    std::string fields = "*";
    // The list becomes "Trees.OBJECTID, Parks.OBJECTID", the fields that idsIn reads. The clause
    // may then use fields that are not in the list.
    if (chance(2)) fields = fmt::format("{}.OBJECTID", fmt::join(joined.tables, ".OBJECTID, "));
    const auto filter = where(toUtf16(clause), toUtf16(fields).c_str());
    EXPECT_EQ(idsOf(joined, search(joined.table, filter, chance(2))), expected);
    EXPECT_EQ(count(joined.table, filter), std::ssize(expected));
    // Lookups by id need a joined table that has ids of its own, so other joins are checked by
    // search and count alone.
    if (ask(*joined.table, &ITable::get_HasOID)) expectTheSameByIds(joined, filter, expected);
  }
  // This fails if 300 joins did not reach a path, or if one took a path that the setup does not
  // list.
  EXPECT_EQ(paths, GetParam().paths);
}
INSTANTIATE_TEST_SUITE_P(, JoinedTableModel, testing::ValuesIn(kSetups),
                         [](const auto& tested) { return std::string(tested.param.name); });

}  // namespace
}  // namespace vorn::stored

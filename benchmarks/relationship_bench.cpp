// Compares the row pairs of stored relationship classes with an indexed join that copies the same values out.
#include <vorn/collections.h>
#include <vorn/dataset_creation.h>

#include "pairs.h"
#include "platform/failure.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times how fast two relationship classes yield their pairs of parks and trees, and how fast the
// same joins run directly in SQLite. Forest makes the tables, the classes and the set of source
// parks, and forest() shares a single instance between both sides. relatedPairs walks the pairs
// through the library, while bareJoin steps a prepared statement on a connection of its own and
// copies out the same eight values. Both abort unless they count 30,000 pairs.
constexpr int kParks = 10'000, kTreesPerPark = 3;

// Parks and Trees have the same four fields. Each tree is related to its park by both classes.
struct Forest {
  Forest() {
    const auto workspace = openWorkspace();
    const auto run = [&](const std::string& sql) {
      must(workspace->ExecuteSQL(BString(std::u16string(sql.begin(), sql.end()))));
    };
    const auto newClass = [&](const std::string& name, int rows) {
      const auto table = newTable(std::u16string(name.begin(), name.end()).c_str(),
                                  {newField(u"OBJECTID", vornFieldTypeOID), newField(u"ParkID", vornFieldTypeInteger),
                                   newField(u"Name", vornFieldTypeString), newField(u"Size", vornFieldTypeDouble)});
      // Multiplication and remainder come before the addition, so tree 1 gets park 1 + 7 % 10,000
      // = 8, and so do trees 10,001 and 20,001. As 7 and 10,000 share no factor, each park gets
      // exactly three trees, and the checks of the pair count rest on that.
      run("INSERT INTO " + name + " WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
          std::to_string(rows) + ") SELECT i, 1 + i * 7 % " + std::to_string(kParks) +
          ", 'Number ' || i, i * 0.5 FROM n");
      return table;
    };
    const auto parks = newClass("Parks", kParks);
    const auto origin = query<IObjectClass>(parks),
               destination = query<IObjectClass>(newClass("Trees", kParks * kTreesPerPark));

    const BString simpleName(u"ParkTrees"), linkedName(u"ParkLinks"), id(u"OBJECTID"), parkKey(u"ParkID"),
        treeKey(u"TreeID");
    const auto creation = query<IWorkspaceDatasetCreation>(workspace);
    RelationshipClassDefinition definition{simpleName, origin.get(), destination.get(), id, parkKey};
    must(creation->CreateRelationshipClass(nullptr, &definition, simple.out()));
    definition.name = linkedName;
    // The second class reuses the definition, but keeps its pairs in a table of its own, whose
    // columns ParkID and TreeID refer to the OBJECTID of either side.
    definition.cardinality = vornRelCardinalityManyToMany;
    definition.destinationPrimaryKey = id;
    definition.destinationForeignKey = treeKey;
    must(creation->CreateRelationshipClass(nullptr, &definition, linked.out()));
    // The link table exists only once its class is created. Filling it from Trees gives both
    // classes the same pairs.
    run("INSERT INTO ParkLinks (ParkID, TreeID) SELECT ParkID, OBJECTID FROM Trees");

    Ref<ICursor> cursor;
    must(parks->Search(nullptr, VARIANT_FALSE, cursor.out()));
    // The set keeps each park after the loop moves on, so the search asks with VARIANT_FALSE for
    // rows that are not recycled.
    for (Ref<IRow> park; fetched(cursor->NextRow(park.out()));) must(sources->Add(park.get()));
  }

  Ref<IRelationshipClass> simple, linked;
  const Ref<ISet> sources = create<ISet>(CLSID_Set);
};

const Forest& forest() {
  static const Forest made;
  return made;
}

template <Ref<IRelationshipClass> Forest::*kClass>
void relatedPairs(benchmark::State& state) {
  const Forest& data = forest();
  for (auto _ : state) {
    Ref<IRelClassEnumRowPairs> pairs;
    must((data.*kClass)->EnumRelatedPairs(data.sources.get(), pairs.out()));
    int count = 0;
    for (Ref<IRow> park, tree; fetched(pairs->Next(park.out(), tree.out())); ++count) {
      for (IRow* row : {park.get(), tree.get()}) {
        for (int32_t field = 0; field < 4; ++field) {
          Variant value;
          must(row->get_Value(field, &value));
          benchmark::DoNotOptimize(value);
        }
      }
    }
    if (count != kParks * kTreesPerPark) std::abort();
  }
}

void bareJoin(benchmark::State& state, const char* sql) {
  // The tables must exist before the statement is prepared, or preparing it fails.
  static_cast<void>(forest());
  const Database database(openDatabase(), sqlite3_close);
  const Statement statement = prepared(database, sql);
  sqlite3_stmt* const row = statement.get();
  for (auto _ : state) {
    int count = 0;
    // Columns 0 to 3 belong to the park and 4 to 7 to the tree.
    for (; stepped(row); ++count)
      for (const int first : {0, 4})
        benchmark::DoNotOptimize(std::tuple(sqlite3_column_int64(row, first), sqlite3_column_int(row, first + 1),
                                            text(row, first + 2), sqlite3_column_double(row, first + 3)));
    if (count != kParks * kTreesPerPark) std::abort();
    sqlite3_reset(row);
  }
}

// CROSS JOIN keeps the parks in the outer loop, so that the pairs are grouped by source as ours are.
void bareSimpleJoin(benchmark::State& state) {
  bareJoin(state, "SELECT Parks.*, Trees.* FROM Parks CROSS JOIN Trees ON Trees.ParkID = Parks.OBJECTID");
}
void bareLinkedJoin(benchmark::State& state) {
  // No column of ParkLinks is selected, so the tree's values still start at column 4, as bareJoin
  // expects.
  bareJoin(state,
           "SELECT Parks.*, Trees.* FROM Parks CROSS JOIN ParkLinks ON ParkLinks.ParkID = Parks.OBJECTID "
           "CROSS JOIN Trees ON Trees.OBJECTID = TreeID");
}

const Pair simplePair("related-pairs", relatedPairs<&Forest::simple>, bareSimpleJoin);
const Pair linkedPair("related-pairs-linked", relatedPairs<&Forest::linked>, bareLinkedJoin);

}  // namespace
}  // namespace vorn::bench

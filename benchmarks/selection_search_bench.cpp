// Compares searches within a selection of half of a table's rows with the same searches of the whole table.
#include <fmt/format.h>

#include <random>

#include <vorn/selections.h>

#include "pairs.h"
#include "platform/failure.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

// Measures what it costs to search a selection of 100,000 rows instead of the table of 200,000
// rows behind it. Trees fills a table of random points, once for each of the two workspace kinds,
// when localTrees or folderTrees is first called. A filter function turns a running number into a
// filter, and search passes these filters to a selection or a table and reads the rows found. Both
// sides of a pair go through the library here.
constexpr int32_t kRows = 200'000;
constexpr double kSide = 1000;

struct Trees {
  Trees(const Guid& kind, const char16_t* file) : workspace(newWorkspace(file, kind)) {
    table = newTable(u"Trees",
                     {newField(u"OBJECTID", vornFieldTypeOID), newShapeField(vornGeometryPoint),
                      newField(u"Number", vornFieldTypeInteger)},
                     workspace);
    // The fixed seed gives the same points in each run and in both workspaces.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(0, kSide);
    insertRows(*table, kRows, [&](int32_t i) {
      return std::vector<Variant>{Variant(geometryOf({{place(random), place(random)}})), i};
    });
    must(workspace->ExecuteSQL(BString(u"CREATE INDEX Numbers ON Trees (Number)")));
  }
  // Stores the selection's ids in the workspace if asked to.
  Ref<ISelectionSet> selectHalf(bool isStored) const {
    const auto isEven = create<IQueryFilter>(CLSID_QueryFilter);
    // Number runs from 0 to 199,999, so this keeps exactly half of the rows.
    must(isEven->put_WhereClause(BString(u"Number % 2 = 0")));
    Ref<ISelectionSet> selection;
    if (!isStored) {
      must(table->Select(isEven.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
      return selection;
    }
    // A stored selection is created by its class and then initialised, with the same filter and
    // options as Select gets above.
    const auto stored = create<ISelectionSetImpl>(CLSID_Selection);
    must(stored->Init(table.get(), isEven.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr));
    return query<ISelectionSet>(stored);
  }

  const Ref<IWorkspace> workspace;
  Ref<ITable> table;
};
const Trees& localTrees() {
  static const Trees trees(CLSID_LocalWorkspaceFactory, u"local-trees.db");
  return trees;
}
const Trees& folderTrees() {
  static const Trees trees(CLSID_FolderWorkspaceFactory, u"folder-trees.db");
  return trees;
}

// Each of these finds about 20 rows of the table.
Ref<IQueryFilter> windowAt(int32_t place) {
  constexpr double kWidth = 10;
  // The corner is a multiple of 10, at most 960 for x and 880 for y, so a window never leaves the
  // square. Place 7919 gives x = 620 and y = 870. With 200,000 points on an area of 1,000,000, a
  // window of area 100 holds 20 on average.
  const double x = place % 97 * kWidth, y = place % 89 * kWidth;
  const auto window = create<IEnvelope>(CLSID_Envelope);
  const WKSEnvelope bounds{x, y, x + kWidth, y + kWidth};
  must(window->PutWKSCoords(&bounds));
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  must(filter->putref_Geometry(query<IGeometry>(window).get()));
  must(filter->put_SpatialRel(vornSpatialRelIntersects));
  return filter;
}
template <const char* kField>
Ref<IQueryFilter> valuesAt(int32_t place) {
  // For Number, place 7919 matches the 20 rows from 7919 to 7938, of which 10 are in the
  // selection. Near the end of the range fewer rows match.
  const std::string clause = fmt::format("{0} >= {1} AND {0} < {1} + 20", kField, place % kRows);
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  must(filter->put_WhereClause(BString(std::u16string(clause.begin(), clause.end()))));
  return filter;
}
constexpr char kId[] = "OBJECTID", kNumber[] = "Number";
Ref<IQueryFilter> firstRows(int32_t) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  // Takes 100 rows from offset 0. The place is ignored, and the parameter is there only to fit the
  // signature of filterAt.
  must(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(0, 100));
  return filter;
}

template <class Searched>
void search(benchmark::State& state, Searched& searched, Ref<IQueryFilter> filterAt(int32_t)) {
  int32_t place = 0;
  for (auto _ : state) {
    Ref<ICursor> cursor;
    // Building the filter is timed too, but equally on both sides.
    must(searched.Search(filterAt(place += 7919).get(), VARIANT_TRUE, cursor.out()));
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) benchmark::DoNotOptimize(row);
  }
}
template <const Trees& treesOf(), Ref<IQueryFilter> filterAt(int32_t), bool isStored>
void searchHalf(benchmark::State& state) {
  // The selection is made before the timed loop starts, and the temporary that owns it lives until
  // search returns.
  search(state, *treesOf().selectHalf(isStored), filterAt);
}
template <const Trees& treesOf(), Ref<IQueryFilter> filterAt(int32_t)>
void searchAll(benchmark::State& state) {
  search(state, *treesOf().table, filterAt);
}

template <const Trees& treesOf(), Ref<IQueryFilter> filterAt(int32_t), bool isStored = false>
Pair searchPair(const char* name) {
  return Pair(name, searchHalf<treesOf, filterAt, isStored>, searchAll<treesOf, filterAt>);
}
const Pair byWindow = searchPair<localTrees, windowAt>("select-window");
const Pair byId = searchPair<localTrees, valuesAt<kId>>("select-window by-id");
const Pair byField = searchPair<localTrees, valuesAt<kNumber>>("select-window by-field");
const Pair byPosition = searchPair<localTrees, firstRows>("select-window first-rows");
const Pair folderByWindow = searchPair<folderTrees, windowAt>("select-window folder");
const Pair folderById = searchPair<folderTrees, valuesAt<kId>>("select-window folder-by-id");
const Pair folderByField = searchPair<folderTrees, valuesAt<kNumber>>("select-window folder-by-field");
const Pair storedByWindow = searchPair<localTrees, windowAt, true>("select-window stored");

}  // namespace
}  // namespace vorn::bench

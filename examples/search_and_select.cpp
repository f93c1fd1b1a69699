// Searches a feature class by attributes and by area, finds the nearest features, and combines selections.
#include <algorithm>
#include <cmath>
#include <vector>

#include <vorn/selections.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

static Ref<ISelectionSet> select(const Ref<ITable>& table, const Ref<IQueryFilter>& filter) {
  Ref<ISelectionSet> selection;
  check(table->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  return selection;
}

// A spatial filter needs both a geometry and a relation.
static Ref<ISpatialFilter> within(const WKSEnvelope& window) {
  const auto filter = make<ISpatialFilter>(CLSID_SpatialFilter);
  const auto envelope = make<IEnvelope>(CLSID_Envelope);
  check(envelope->PutWKSCoords(&window));
  check(filter->putref_Geometry(envelope.get()));
  check(filter->put_SpatialRel(vornSpatialRelIntersects));
  return filter;
}

struct Neighbour {
  double distance;
  int64_t id;
};

// Returns the features of a point class that are nearest to a place. The window grows until it holds enough of them, so
// that only these are read, however large the class is.
//
// Both must be in metres. For a class with longitudes and latitudes, such as that of geojson.cpp, call
// putref_OutputSpatialReference of the filter with an equidistant system around the place, which spatial_reference.h
// shows how to make. The place is then {0, 0}.
static std::vector<Neighbour> nearest(const Ref<ITable>& points, WKSPoint place, size_t wanted) {
  constexpr double kFarthest = 1e8;  // in metres
  std::vector<Neighbour> found;
  for (double radius = 10; found.size() < wanted && radius < kFarthest; radius *= 2) {
    found.clear();
    const auto filter = within({place.X - radius, place.Y - radius, place.X + radius, place.Y + radius});
    Ref<ICursor> cursor;
    check(points->Search(filter.get(), VARIANT_TRUE, cursor.out()));
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) {
      Ref<IGeometry> shape;
      Neighbour neighbour{};
      double x = 0, y = 0;
      check(as<IFeature>(row)->get_Shape(shape.out()));
      check(as<IPoint>(shape)->QueryCoords(&x, &y));
      check(row->get_OID(&neighbour.id));
      neighbour.distance = std::hypot(x - place.X, y - place.Y);
      // A point in a corner of the window must wait: nearer ones may lie beyond the sides.
      if (neighbour.distance <= radius) found.push_back(neighbour);
    }
  }
  std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.distance < b.distance; });
  found.resize(std::min(wanted, found.size()));
  return found;
}

int main() {
  const auto trees = town::openTable(town::build("build/search_and_select.db"), u"Trees");

  // By attributes, the tallest first.
  const auto tall = make<IQueryFilter>(CLSID_QueryFilter);
  check(tall->put_WhereClause(BString(u"Height > 8")));
  check(as<IQueryFilterDefinition>(tall)->put_PostfixClause(BString(u"ORDER BY Height DESC")));
  Ref<ICursor> cursor;
  check(trees->Search(tall.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> tree; fetched(cursor->NextRow(tree.out()));)
    std::printf("%s of %s metres\n", textOf(valueOf(tree, u"Species")).c_str(),
                textOf(valueOf(tree, u"Height")).c_str());

  // By area.
  const auto inTheWest = within({0, 0, 50, 100});

  // The nearest to a place.
  const auto neighbours = nearest(trees, {50, 40}, 2);
  for (const auto& [distance, id] : neighbours)
    std::printf("Tree %d is %.1f metres away\n", static_cast<int>(id), distance);
  host::expect(neighbours[0].id == 2 && neighbours[1].id == 1, "Trees 2 and 1 should be the nearest.");

  // A selection remembers the ObjectIDs of the rows that it found.
  Ref<ISelectionSet> both;
  check(select(trees, tall)->Combine(select(trees, inTheWest).get(), vornSetIntersection, both.out()));
  int64_t count = 0;
  check(both->get_Count(&count));
  check(both->Search(nullptr, VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> tree; fetched(cursor->NextRow(tree.out()));)
    std::printf("Tall and in the west: tree %s\n", textOf(valueOf(tree, u"OBJECTID")).c_str());
  host::expect(count == 1, "One tree should be tall and in the west.");
}

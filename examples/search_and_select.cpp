// Searches a feature class by attributes and by area, and combines selections.
#include <vorn/selections.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

static Ref<ISelectionSet> select(const Ref<ITable>& table, const Ref<IQueryFilter>& filter) {
  Ref<ISelectionSet> selection;
  check(table->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  return selection;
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

  // By area. A spatial filter needs both a geometry and a relation.
  const auto inTheWest = make<ISpatialFilter>(CLSID_SpatialFilter);
  const auto west = town::shapeOf(CLSID_Polygon, {{0, 0}, {0, 100}, {50, 100}, {50, 0}});
  check(inTheWest->putref_Geometry(west.get()));
  check(inTheWest->put_SpatialRel(vornSpatialRelIntersects));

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

// A first program: creates a database with a table of benches, stores two benches, and finds the larger one.
#include "town.h"

using namespace town;

int main() {
  // Create a database file, in place of the one from the previous run.
  const auto workspace = newWorkspace("build/benches.db");

  // Create a table of benches, with their positions.
  const auto place = newShapeField(vornGeometryPoint);
  const auto seats = newField(u"Seats", vornFieldTypeInteger);
  const auto benches = newTable(workspace, u"Benches", {place, seats});

  // Store two.
  addRows(benches, {{pointAt(500020, 5500020), 2}, {pointAt(500060, 5500030), 5}});

  // Find the large ones.
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(u"Seats > 4")));
  Ref<ICursor> cursor;
  check(benches->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IRow> bench; host::fetched(cursor->NextRow(bench.out()));)
    std::printf("A bench with %s seats\n", host::textOf(host::valueOf(bench, u"Seats")).c_str());
}

// A minimal host: opens the tour's database, runs one query and prints the rows.
// Change the query, then run: cmake --build build/release --target first_query && build/release/first_query
#include <vorn/workspace.h>

#include "host.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make;

int main() {
  // Open a database file, and a feature class in it.
  const auto path = std::filesystem::absolute("build/trees.db");
  Ref<IWorkspace> workspace;
  check(make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  Ref<IFeatureClass> trees;
  check(as<IWorkspaceOpen>(workspace)->OpenFeatureClass(BString(u"Trees"), trees.out()));

  // Search it.
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(u"Species = 'QURO' AND Height > 37.8")));
  Ref<IFeatureCursor> cursor;
  check(trees->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IFeature> tree; fetched(cursor->NextFeature(tree.out()));)
    std::printf("An oak of %s metres\n", host::textOf(host::valueOf(tree, u"Height")).c_str());
}

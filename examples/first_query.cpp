// A minimal host: opens the demo's database, runs one query and prints the rows.
// Change the query, then run: ./dev build && build/release/first_query
#include <vorn/workspace.h>

#include "host.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make;

int main(int argumentCount, char** arguments) {
  const auto path = std::filesystem::absolute(argumentCount > 1 ? arguments[1] : "build/trees.db");
  Ref<IWorkspace> workspace;
  check(make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  Ref<IFeatureClass> trees;
  check(as<IWorkspaceOpen>(workspace)->OpenFeatureClass(BString(u"Trees"), trees.out()));

  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(u"Species = 'QURO' AND Height > 37.8")));

  const int32_t height = host::indexOf(trees, u"Height");
  Ref<IFeatureCursor> cursor;
  check(trees->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IFeature> tree; fetched(cursor->NextFeature(tree.out()));) {
    int64_t id = 0;
    Variant value;
    check(tree->get_OID(&id));
    check(tree->get_Value(height, value.out()));
    std::printf("Tree %lld is %s metres tall\n", static_cast<long long>(id), host::textOf(value).c_str());
  }
}

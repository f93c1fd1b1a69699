// The smallest useful host: opens the tour's database, asks a question and prints the answers.
// Turn it into a query of your own, then: ./dev build && build/release/first_query
#include <vorn/workspace.h>

#include "host.h"

using namespace vorn;
using host::check, host::make;

int main(int argumentCount, char** arguments) {
  const auto path = std::filesystem::absolute(argumentCount > 1 ? arguments[1] : "build/trees.db");
  Ref<IWorkspace> workspace;
  check(make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  Ref<IFeatureClass> trees;
  check(query<IWorkspaceOpen>(workspace)->OpenFeatureClass(BString(u"Trees"), trees.out()));

  const auto question = make<IQueryFilter>(CLSID_QueryFilter);
  check(question->put_WhereClause(BString(u"Species = 'QURO' AND Height > 37.8")));

  int32_t height = -1;
  check(trees->FindField(BString(u"Height"), &height));
  Ref<IFeatureCursor> cursor;
  check(trees->Search(question.get(), VARIANT_TRUE, cursor.out()));
  for (Ref<IFeature> tree; cursor->NextFeature(tree.out()) == S_OK;) {
    int64_t id = 0;
    Variant value;
    check(tree->get_OID(&id));
    check(tree->get_Value(height, value.out()));
    std::printf("Tree %lld is %s metres tall\n", static_cast<long long>(id), host::textOf(value).c_str());
  }
}

// Opens query tables, and returns an open one again if it has the same query.
#include "core/names/dataset_name.h"
#include "framework/cloning/cloning.h"
#include "framework/collections/open_objects.h"
#include "joins/query_table/query_table.h"

namespace vorn {
namespace {

// Opens the workspace that the query name refers to, so that Open can compare it with the
// workspaces of open tables. A name that is not an IDatasetName fails with E_FAIL.
Ref<IWorkspace> workspaceNamedIn(IQueryName2& name) {
  const auto datasetName = queryOrThrow<IDatasetName>(&name, E_FAIL);
  return query<IWorkspace>(openNamed(ask(*datasetName, &IDatasetName::get_WorkspaceName), E_FAIL));
}

// Compares what the names open. Without a primary key, the rows also differ by whether they are copied.
bool openEqualTables(IQueryName2& a, IQueryName2& b) {
  const BString key = ask(a, &IQueryName2::get_PrimaryKey);
  // Case is ignored, so the keys "ObjectID" and "OBJECTID" are equal.
  if (!FoldCaseEqual()(key.view(), ask(b, &IQueryName2::get_PrimaryKey).view())) return false;
  // The keys are known to be equal here, so one empty key means that both are. With a key, a
  // difference in CopyLocally alone does not prevent a table from being shared.
  if (key.empty() && ask(a, &IQueryName2::get_CopyLocally) != ask(b, &IQueryName2::get_CopyLocally)) return false;
  return equalObjects(ask(a, &IQueryName2::get_QueryDef).get(), ask(b, &IQueryName2::get_QueryDef).get());
}

}  // namespace

// Keeps the list of open tables that Open searches and Remove shortens. Each new table is handed
// this factory in Init.
class QueryTableFactory final : public Implements<QueryTableFactory, IQueryTableFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_QueryTableFactory, .name = u"QueryTableFactory"};

  HRESULT Open(IQueryName2* name, IUnknown** table) noexcept override {
    if (!name) return E_POINTER;
    return produce<IQueryTableFactory>(table, [&]() -> Ref<IUnknown> {
      const Ref<IWorkspace> workspace = workspaceNamedIn(*name);
      const auto equal = openTables_.findAll([&](IUnknown& open, auto) {
        const auto dataset = query<IDataset>(&open);
        const auto openName = query<IQueryName2>(ask(*dataset, &IDataset::get_FullName));
        // An open table matches only if its workspace is the same object, since equal SQL in two
        // workspaces reads different data. A table whose full name is not a query name is passed
        // over.
        return openName && sameObject(ask(*dataset, &IDataset::get_Workspace).get(), workspace.get()) &&
               openEqualTables(*openName, *name);
      });
      if (!equal.empty()) return equal.front();

      const auto opened = make<QueryTable, IQueryTableImpl>();
      // Must come before the table is listed: a failure leaves the function here, and no
      // half-initialised table can be returned to a later caller.
      check(opened->Init(ask(*queryOrThrow<IDatasetName>(name), &IDatasetName::get_Name), name, this));
      // COM gives one IUnknown pointer for an object whichever interface is asked. Remove queries
      // for it in the same way, so it finds the entry that was added here.
      const auto identity = query<IUnknown>(opened);
      openTables_.add(identity.get());
      return identity;
    });
  }
  HRESULT Remove(IUnknown* table) noexcept override {
    if (!table) return E_POINTER;
    openTables_.remove(query<IUnknown>(table).get());
    return S_OK;
  }

 private:
  OpenObjects<IUnknown> openTables_;
};

}  // namespace vorn

#include "catalog/dataset/catalog_state.h"

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::catalog {

CatalogState::CatalogState()
    : items(itemsForm),
      itemTypes(itemTypesForm),
      relationships(relationshipsForm),
      relationshipTypes(relationshipTypesForm),
      cache(*this) {}

Ref<IWorkspace> CatalogState::workspace() {
  if (!helper_) throw Failure(E_UNEXPECTED, u"The catalog has not been initialized.");
  auto found = query<IWorkspace>(ask(*helper_, &IWorkspaceHelper::get_Object));
  if (!found) throw Failure(E_UNEXPECTED, u"The workspace of the catalog is closed.");
  cache.checkForRollbacks(*found);
  return found;
}

void CatalogState::attach(IWorkspace& workspace, std::u16string_view name) {
  helper_ = ask(*queryOrThrow<IWorkspaceHelperSource>(&workspace), &IWorkspaceHelperSource::get_Helper);
  name_ = name;
  for (CatalogTableBase* table :
       std::initializer_list<CatalogTableBase*>{&items, &itemTypes, &relationships, &relationshipTypes})
    table->setCatalogName(name);
  heldTables.clear();
  pagedSearches.clear();
  rootFolder = nullptr;
  cache.reset();
}

}  // namespace vorn::catalog

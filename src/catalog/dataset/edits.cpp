#include "catalog/dataset/edits.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogEdits::AddItem(ICatalogItem*, const Guid&, ICatalogItem**) noexcept {
  return refuse<ICatalogEdit>(E_NOTIMPL);
}
HRESULT CatalogEdits::DeleteItem(const Guid&) noexcept { return refuse<ICatalogEdit>(E_NOTIMPL); }
HRESULT CatalogEdits::UpdateItem(ICatalogItem*) noexcept { return refuse<ICatalogEdit>(E_NOTIMPL); }
HRESULT CatalogEdits::AddRelationship(ICatalogRelationship*, ICatalogRelationship**) noexcept {
  return refuse<ICatalogEdit>(E_NOTIMPL);
}
HRESULT CatalogEdits::DeleteRelationship(const Guid&) noexcept { return refuse<ICatalogEdit>(E_NOTIMPL); }
HRESULT CatalogEdits::UpdateRelationship(ICatalogRelationship*) noexcept { return refuse<ICatalogEdit>(E_NOTIMPL); }

}  // namespace vorn::catalog

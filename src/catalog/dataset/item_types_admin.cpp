#include "catalog/dataset/item_types_admin.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogItemTypesAdmin::AddItemType(BSTR, const Guid&, const Guid&, ICatalogItemType**) noexcept {
  return refuse<ICatalogItemTypesAdmin>(E_NOTIMPL);
}
HRESULT CatalogItemTypesAdmin::DeleteItemType(const Guid&) noexcept {
  return refuse<ICatalogItemTypesAdmin>(E_NOTIMPL);
}

}  // namespace vorn::catalog

// Adds and deletes item types.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogItemTypesAdmin : public CatalogEntry<CatalogItemTypesAdmin, ICatalogItemTypesAdmin> {
 public:
  HRESULT AddItemType(BSTR name, const Guid& uuid, const Guid& parent, ICatalogItemType** type) noexcept override;
  HRESULT DeleteItemType(const Guid& uuid) noexcept override;
};

}  // namespace vorn::catalog

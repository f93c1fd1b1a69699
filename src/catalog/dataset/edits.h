// Adds, deletes and updates items and relationships.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogEdits : public CatalogEntry<CatalogEdits, ICatalogEdit> {
 public:
  HRESULT AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept override;
  HRESULT DeleteItem(const Guid& uuid) noexcept override;
  HRESULT UpdateItem(ICatalogItem* item) noexcept override;
  HRESULT AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept override;
  HRESULT DeleteRelationship(const Guid& uuid) noexcept override;
  HRESULT UpdateRelationship(ICatalogRelationship* relationship) noexcept override;
};

}  // namespace vorn::catalog

// Adds and deletes relationship types.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogRelationshipTypesAdmin
    : public CatalogEntry<CatalogRelationshipTypesAdmin, ICatalogRelationshipTypesAdmin> {
 public:
  HRESULT AddRelationshipType(ICatalogRelationshipType* type, const Guid& uuid) noexcept override;
  HRESULT DeleteRelationshipType(const Guid& uuid) noexcept override;
};

}  // namespace vorn::catalog

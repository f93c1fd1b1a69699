#include "catalog/dataset/relationship_types_admin.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogRelationshipTypesAdmin::AddRelationshipType(ICatalogRelationshipType*, const Guid&) noexcept {
  return refuse<ICatalogRelationshipTypesAdmin>(E_NOTIMPL);
}
HRESULT CatalogRelationshipTypesAdmin::DeleteRelationshipType(const Guid&) noexcept {
  return refuse<ICatalogRelationshipTypesAdmin>(E_NOTIMPL);
}

}  // namespace vorn::catalog

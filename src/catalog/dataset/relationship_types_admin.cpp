#include "catalog/dataset/relationship_types_admin.h"

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/tables/builtin_types.h"
#include "core/catalog/catalog_tables.h"

namespace vorn::catalog {

HRESULT CatalogRelationshipTypesAdmin::AddRelationshipType(ICatalogRelationshipType* type, const Guid& uuid) noexcept {
  if (!type) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    catalog().relationshipTypes.insert(change.workspace(), *type, {.uuid = uuid});
    change.commit();
    catalog().cache.typesChanged();
  });
}

HRESULT CatalogRelationshipTypesAdmin::DeleteRelationshipType(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    for (const RelationshipTypeValues& needed : builtinRelationshipTypes(BuiltinTypes::Core))
      if (needed.uuid == uuid) throw Failure(E_INVALIDARG, u"The catalog needs this type: " + needed.name);
    CatalogChange change(catalog());
    catalog().relationshipTypes.remove(change.workspace(), equals(c_fnCatalogRelationshipTypesUUID, uuid));
    change.commit();
    catalog().cache.typesChanged();
  });
}

}  // namespace vorn::catalog

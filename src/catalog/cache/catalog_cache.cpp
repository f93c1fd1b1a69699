#include "catalog/cache/catalog_cache.h"

namespace vorn::catalog {

CatalogCache::CatalogCache(CatalogState& catalog) : catalog_(catalog) {}
CatalogCache::~CatalogCache() = default;

// The cache is not filled yet, so the callers read the tables.
CatalogCache::Answer<Ref<ICatalogItemType>> CatalogCache::FindItemType(const Guid&) { return std::nullopt; }
CatalogCache::Answer<Ref<ICatalogItemType>> CatalogCache::FindItemTypeByName(std::u16string_view) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindRelationshipType(const Guid&) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindRelationshipTypeByName(std::u16string_view) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindContainmentType(const Guid&, const Guid&) {
  return std::nullopt;
}
CatalogCache::Answer<std::vector<Ref<ICatalogRelationshipType>>> CatalogCache::GetAllRelationshipTypes() {
  return std::nullopt;
}
CatalogCache::Answer<std::vector<Ref<ICatalogItemType>>> CatalogCache::GetChildItemTypes(const Guid&) {
  return std::nullopt;
}
CatalogCache::Answer<std::vector<Guid>> CatalogCache::CollectTypeAndSubtypes(const Guid&) { return std::nullopt; }
CatalogCache::Answer<Ref<INode>> CatalogCache::BuildItemTypeNode(const Guid&) { return std::nullopt; }
CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItem(const Guid&) { return std::nullopt; }
CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItemByObjectID(int32_t) { return std::nullopt; }
CatalogCache::Answer<CatalogCache::Items> CatalogCache::FindItemsByObjectID(const std::vector<int32_t>&) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItemByName(const Guid&, std::u16string_view) {
  return std::nullopt;
}
CatalogCache::Answer<CatalogCache::Items> CatalogCache::FindItemsByPath(const std::vector<std::u16string>&,
                                                                        std::optional<Guid>) {
  return std::nullopt;
}
CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetItemsOfType(const Guid&, bool) { return std::nullopt; }
CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetContainedItems(const Guid&, bool) { return std::nullopt; }
CatalogCache::Answer<Ref<INode>> CatalogCache::BuildContainmentNode(const Guid&) { return std::nullopt; }
CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetRelatedItems(const Guid&, vornRelationshipDirection,
                                                                        const Guid&, std::optional<Guid>, bool) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindRelatedItemByName(const Guid&, const Guid&, const Guid&,
                                                                            std::u16string_view) {
  return std::nullopt;
}
CatalogCache::Answer<Ref<ICatalogRelationship>> CatalogCache::FindRelationship(const Guid&) { return std::nullopt; }
CatalogCache::Answer<Ref<ICatalogRelationship>> CatalogCache::FindRelationshipByEnds(const Guid&, const Guid&,
                                                                                     const Guid&) {
  return std::nullopt;
}
CatalogCache::Answer<CatalogCache::Relationships> CatalogCache::GetRelationshipsOfType(const Guid&) {
  return std::nullopt;
}
CatalogCache::Answer<CatalogCache::Relationships> CatalogCache::GetRelationshipsOfItem(const Guid&,
                                                                                       vornRelationshipDirection) {
  return std::nullopt;
}
void CatalogCache::ReplaceItem(const Guid&) noexcept {}
void CatalogCache::ReplaceRelationship(const Guid&) noexcept {}
void CatalogCache::RemoveItemsByUUID(const std::vector<Guid>&) noexcept {}
void CatalogCache::RemoveRelationshipByUUID(const Guid&) noexcept {}
void CatalogCache::typesChanged() noexcept {}
void CatalogCache::reset() noexcept {}

}  // namespace vorn::catalog

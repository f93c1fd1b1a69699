// Adds, deletes and updates items and relationships.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogEdits : public CatalogEntry<CatalogEdits, ICatalogEdit> {
 public:
  // Which ids an added item takes from its source.
  enum class Keeping : uint8_t { Nothing, UUID, BothIds };
  // AddItem for all callers. Throws on a failure.
  Ref<ICatalogItem> add(ICatalogItem& source, const Guid& container, Keeping kept);

  HRESULT AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept override;
  HRESULT DeleteItem(const Guid& uuid) noexcept override;
  HRESULT UpdateItem(ICatalogItem* item) noexcept override;
  HRESULT AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept override;
  HRESULT DeleteRelationship(const Guid& uuid) noexcept override;
  HRESULT UpdateRelationship(ICatalogRelationship* relationship) noexcept override;

 private:
  Guid containmentType(const Guid& containerType, const Guid& itemType);
  Ref<ICatalogRelationship> placeIn(const Guid& container, ICatalogItem& item);
  void requireNoNamesake(ICatalogItem& item, ICatalogRelationship* place);
  void requireNewPair(ICatalogRelationship& relationship, const Guid& uuid);
  std::vector<Guid> updatePaths(IWorkspace& workspace, const std::vector<Guid>& items, const BString* former = nullptr);
  std::vector<Guid> updatePathsAfter(IWorkspace& workspace, ICatalogRelationship* previous,
                                     ICatalogRelationship* present);
  std::optional<std::u16string> pathOf(IWorkspace& workspace, ICatalogItem& item);
  void requireNotInItself(IWorkspace& workspace, const Guid& item);
  std::vector<Guid> withContents(IWorkspace& workspace, const std::vector<Guid>& items);
  void forEachContainment(IWorkspace& workspace, const char16_t* end, const std::vector<Guid>& items,
                          const std::function<void(const Guid& container, const Guid& content)>& use);
};

}  // namespace vorn::catalog

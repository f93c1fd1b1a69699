#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/element_items.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogInternals::AddItemKeepingIds(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added,
                                 [&] { return catalog().add(*item, container, CatalogEdits::Keeping::BothIds); });
}

HRESULT CatalogInternals::AddItemKeepingUUID(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] { return catalog().add(*item, container, CatalogEdits::Keeping::UUID); });
}

HRESULT CatalogInternals::AddDataElement(IUnknown* element, const Guid& container, ICatalogItem** added) noexcept {
  if (!element) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] {
    CatalogChange change(catalog());
    const auto item = ElementItems(catalog()).add(element, container);
    change.commit();
    return item;
  });
}

}  // namespace vorn::catalog

/*
 * Passes the calls that switch the cache on to the CatalogCache that all entries of the catalog
 * share. Calls that give back a value go through produce, and enabling and refreshing through
 * attempt.
 */
#include "catalog/dataset/caching.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogCaching::EnableCache() noexcept {
  return attempt<ICatalogDatasetSchemaCache>([&] { catalog().cache.enable(); });
}

HRESULT CatalogCaching::DisableCache() noexcept {
  catalog().cache.disable();
  return S_OK;
}

HRESULT CatalogCaching::RefreshCache() noexcept {
  return attempt<ICatalogDatasetSchemaCache>([&] { catalog().cache.refresh(); });
}

HRESULT CatalogCaching::get_IsStale(VARIANT_BOOL* isStale) noexcept {
  return produce<ICatalogDatasetSchemaCache>(isStale, [&] { return catalog().cache.isStale(); });
}

HRESULT CatalogCaching::ActivateCache(VARIANT_BOOL* activated) noexcept {
  return produce<ICatalogDatasetSchemaCache>(activated, [&] {
    CatalogCache& cache = catalog().cache;
    // This is worked out before enable(), which could change the answer. A cache that already
    // holds items gives false, yet enable() is still called.
    const bool activates = cache.canBeEnabled() && !cache.hasItems();
    cache.enable();
    return activates;
  });
}

HRESULT CatalogCaching::ReleaseCache() noexcept {
  catalog().cache.release();
  return S_OK;
}

HRESULT CatalogCaching::DisableCachePermanently() noexcept {
  catalog().cache.disablePermanently();
  return S_OK;
}

}  // namespace vorn::catalog

// Switches the cache.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

// Lets a host control the cache through the catalog's own interface. It keeps no state: the
// switches act on the cache in CatalogState, so they affect the lookups of all entries.
class CatalogCaching : public CatalogEntry<CatalogCaching, ICatalogDatasetSchemaCache> {
 public:
  HRESULT EnableCache() noexcept override;
  HRESULT DisableCache() noexcept override;
  HRESULT RefreshCache() noexcept override;
  HRESULT get_IsStale(VARIANT_BOOL* isStale) noexcept override;
  HRESULT ActivateCache(VARIANT_BOOL* activated) noexcept override;
  HRESULT ReleaseCache() noexcept override;
  HRESULT DisableCachePermanently() noexcept override;
};

}  // namespace vorn::catalog

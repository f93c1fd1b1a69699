#include "catalog/dataset/caching.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogCaching::EnableCache() noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::DisableCache() noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::RefreshCache() noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::get_IsStale(VARIANT_BOOL*) noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::ActivateCache(VARIANT_BOOL*) noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::ReleaseCache() noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }
HRESULT CatalogCaching::DisableCachePermanently() noexcept { return refuse<ICatalogDatasetSchemaCache>(E_NOTIMPL); }

}  // namespace vorn::catalog

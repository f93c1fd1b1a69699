// The catalog as a dataset of its workspace, and as a versioned object.
#pragma once

#include <vorn/versions.h>

#include "catalog/dataset/catalog_entry.h"
#include "core/tables/dataset_defaults.h"

namespace vorn::catalog {

// Presents the catalog as a dataset that has a name and a workspace but no full name or subsets,
// and that cannot be deleted or renamed through this interface. DatasetDefaults supplies the rest,
// with E_FAIL for what is unsupported. A null name is reported as E_POINTER before anything else.
class CatalogIdentity : public EntryOf<CatalogDataset, CatalogIdentity, IDataset,
                                       DatasetDefaults<DatasetResults{.unsupported = E_FAIL}>::Body<CatalogDataset>> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT put_BrowseName(BSTR name) noexcept override { return name ? S_FALSE : E_POINTER; }
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTCatalogDataset); }
  HRESULT get_Category(BSTR* category) noexcept override;
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override { return refuse<IDataset>(subsets, E_FAIL); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override;
  HRESULT Delete() noexcept override { return refuse<IDataset>(E_NOTIMPL); }
  HRESULT Rename(BSTR name) noexcept override { return name ? refuse<IDataset>(E_NOTIMPL) : E_POINTER; }
};

// The catalog is versioned if its four tables are.
class CatalogVersioning : public CatalogEntry<CatalogVersioning, IVersionedObject> {
 public:
  HRESULT get_Version(IVersion** version) noexcept override;
  // True only if all the tables are registered; one that is not makes it false.
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* isRegistered) noexcept override;
  // Applies the same setting to each table in turn.
  HRESULT put_IsRegisteredAsVersioned(VARIANT_BOOL isRegistered) noexcept override;
  // Here one table with a version state is enough.
  HRESULT get_HasVersionState(VARIANT_BOOL* has) noexcept override;
};

}  // namespace vorn::catalog

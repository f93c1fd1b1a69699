// Reads and writes the metadata of datasets.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogDocumentation : public CatalogEntry<CatalogDocumentation, ICatalogDatasetMetadata> {
 public:
  HRESULT GetDocumentation(const Guid& type, BSTR name, IPropertySet** document) noexcept override;
  HRESULT SetDocumentation(const Guid& type, BSTR name, IPropertySet* document) noexcept override;
};

}  // namespace vorn::catalog

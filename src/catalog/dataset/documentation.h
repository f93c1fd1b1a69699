// Reads and writes the metadata of datasets.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

// Also sets the item information, such as the title and the tags, from the item's definition and this document.
void setDocumentation(IWorkspace& workspace, ICatalogItem& item, IPropertySet* document);

class CatalogDocumentation : public CatalogEntry<CatalogDocumentation, ICatalogDatasetMetadata> {
 public:
  HRESULT GetDocumentation(const Guid& type, BSTR name, IPropertySet** document) noexcept override;
  HRESULT SetDocumentation(const Guid& type, BSTR name, IPropertySet* document) noexcept override;
};

}  // namespace vorn::catalog

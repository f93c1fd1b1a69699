#include "catalog/dataset/documentation.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogDocumentation::GetDocumentation(const Guid&, BSTR, IPropertySet**) noexcept {
  return refuse<ICatalogDatasetMetadata>(E_NOTIMPL);
}
HRESULT CatalogDocumentation::SetDocumentation(const Guid&, BSTR, IPropertySet*) noexcept {
  return refuse<ICatalogDatasetMetadata>(E_NOTIMPL);
}

}  // namespace vorn::catalog

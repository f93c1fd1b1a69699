// Lists the datasets of a workspace that keeps its schema in a catalog.
#pragma once

#include <vorn/workspace.h>

namespace vorn {

// Sets up a CLSID_CatalogDatasetEnum.
struct ICatalogDatasetEnumImpl : IUnknown {
  static constexpr Guid iid{"6F98B2E5-40BC-4894-9EE5-55AFC081CCE6"};
  // Lists the contents of `parent`, an IDataset or IDatasetName. Afterwards the object implements IEnumDatasetName
  // if `names` is true, and IEnumDataset otherwise.
  virtual HRESULT Initialize(IWorkspace* workspace, VARIANT_BOOL names, IUnknown* parent) noexcept = 0;
};

}  // namespace vorn

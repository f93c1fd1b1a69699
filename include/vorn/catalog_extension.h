// The interfaces of the extension that manages the catalogs of a workspace (CLSID_CatalogDatasetWorkspaceExtension),
// beyond those in workspace_extensions.h.
#pragma once

#include <vorn/topology_extension.h>

namespace vorn {

struct IWorkspaceDataElementsExtension2 : IWorkspaceDataElementsExtension {
  static constexpr Guid iid{"C6411554-E9FF-4955-BAE9-96850D270F6B"};
  virtual HRESULT UpdateDataset(IDataElement* element) noexcept = 0;  // a catalog cannot be altered
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
};

// The catalogs of a workspace, other than its own.
struct IDatasetContainer : Unused<IUnknown, 3, 6> {
  static constexpr Guid iid{"BD770969-EFB7-11D3-9FA2-00C04F6BDF0C"};
};
struct IDatasetContainer2 : IDatasetContainer {
  static constexpr Guid iid{"C826E861-DBFA-4B86-95FE-8352E287E284"};
  // The type is that of catalogs, or vornDTAny.
  virtual HRESULT GetDataset(vornDatasetType type, BSTR name, IDataset** dataset) noexcept = 0;
};
struct IDatasetContainer3 : Unused<IDatasetContainer2, 8, 9> {
  static constexpr Guid iid{"1B7498C6-F47B-4AC6-A716-835B702A9CAC"};
  // Creates a catalog, and an item for it in the workspace's own catalog. The element (CLSID_CatalogDataElement) needs
  // a name and a spatial reference; it gets the qualified name and the path. A failure creates nothing.
  virtual HRESULT CreateDataset(IDataElement* element, IDataset** dataset) noexcept = 0;
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
};

}  // namespace vorn

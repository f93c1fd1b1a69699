// The interfaces of the topology workspace extension, beyond those in workspace_extensions.h. The extension knows the
// four private tables of each topology; see topologies.h. It reads the list of topologies anew for every call.
#pragma once

#include <vorn/data_elements.h>
#include <vorn/workspace_extensions.h>

namespace vorn {

struct ITopologyWorkspaceExtensionImpl : IUnknown {
  static constexpr Guid iid{"0E3DFD45-E217-445C-A4CC-72C8545E3F52"};
  // The unqualified names of the tables of dirty areas and of polygon, line and point errors. The topology need not
  // exist.
  virtual HRESULT GetPrivateTableNames(int32_t topologyId, IEnumBSTR** names) noexcept = 0;
};

namespace extension_slots {
struct DataElements : IUnknown {
  // Creates an empty description of a dataset. Fails for a type that the extension does not own.
  virtual HRESULT CreateDataElement(vornDatasetType type, IDataElement** element) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT OwnsDatasetType(vornDatasetType type, VARIANT_BOOL* owns) noexcept = 0;
};
struct ExportHelper : Unused<IUnknown, 3, 4> {
  // Returns the qualified names of the topology's point, line and polygon error tables, and at the same positions
  // the names of the elements that hold them in an export. Returns E_INVALIDARG if the dataset is no topology.
  virtual HRESULT GetErrorTableNames(IDataset* topology, IEnumBSTR** tables, IEnumBSTR** elements) noexcept = 0;
  // Opens the error table with this element name, in any case. Returns E_INVALIDARG for an unknown element name, and
  // for a type other than vornDTTopology.
  virtual HRESULT OpenErrorTable(BSTR topology, vornDatasetType type, BSTR element, ITable** table) noexcept = 0;
};
}  // namespace extension_slots

struct IWorkspaceDataElementsExtension : Unused<extension_slots::DataElements, 6, 8> {
  static constexpr Guid iid{"52469F9D-77E1-459F-89D0-D400B2E2495D"};
};

struct IWorkspaceExtensionExportHelper : Unused<extension_slots::ExportHelper, 7, 8> {
  static constexpr Guid iid{"162C1FDF-D785-4C97-8C67-C6CDE2F072BE"};
};

// Takes part in reconciling and posting a branch version. The extension forwards OnReconcile and OnPost to each
// topology that has a changed table. Both return E_NOINTERFACE unless the workspace has the two interfaces below.
struct IDatasetExtensionBranchReconcile : IUnknown {
  static constexpr Guid iid{"B6FDEC42-7230-4C41-B7A5-961724F9B342"};
  // The qualified names of these tables, for all topologies.
  virtual HRESULT GetDirtyAreaTableNames(IStringArray** names) noexcept = 0;
  virtual HRESULT GetErrorTableNames(IStringArray** names) noexcept = 0;
  // Like GetDirtyAreaTableNames, but the array is empty unless the workspace tracks changes.
  virtual HRESULT GetTrackedDirtyAreaTableNames(IStringArray** names) noexcept = 0;
  virtual HRESULT BeforeReconcile() noexcept = 0;
  virtual HRESULT OnReconcile() noexcept = 0;
  // Fails with error::ClassExcludedFromPost if the workspace tracks changes and a table of a topology has changed.
  virtual HRESULT OnPost() noexcept = 0;
  virtual HRESULT AfterPost() noexcept = 0;
};

// Implemented by a workspace that is connected to a branch version. A workspace file has no versions. Each interface
// has its own list of the qualified names of changed tables; null means none.
struct IWorkspaceBranchState : IUnknown {
  static constexpr Guid iid{"A55A6DD6-6ED8-4F6B-8AFA-85CA0A25D755"};
  virtual HRESULT get_TrackChanges(VARIANT_BOOL* tracks) noexcept = 0;
  virtual HRESULT GetChangedTables(IEnumBSTR** names) noexcept = 0;
};
struct IWorkspaceBranchChanges : IUnknown {
  static constexpr Guid iid{"2393B65D-74D4-11D2-AAD9-00C04FA37585"};
  virtual HRESULT GetChangedTables(IEnumBSTR** names) noexcept = 0;
};

}  // namespace vorn

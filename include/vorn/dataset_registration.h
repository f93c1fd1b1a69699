// How a workspace keeps track of a stored dataset.
#pragma once

#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct DatasetVisibility : Unused<IUnknown, 3, 4> {
  // True if lists of relationship classes must leave this dataset out, as they must a deleted class.
  virtual HRESULT get_IsHidden(VARIANT_BOOL* hidden) noexcept = 0;
};
// Implemented by every stored dataset: tables, feature datasets, relationship classes, topologies and networks.
struct IDatasetRegistration : Unused<DatasetVisibility, 6, 6> {
  static constexpr Guid iid{"0001DDE7-2E47-11D2-AA95-00C04FA37585"};
  // The dataset's id in the system tables, or -1.
  virtual HRESULT get_RegistrationID(int32_t* id) noexcept = 0;
  // The UUID of the dataset's item in the workspace's catalog; zero if there is none.
  virtual HRESULT get_ItemUUID(Guid* uuid) noexcept = 0;
  // For the upgrader, which adds the items of existing datasets.
  virtual HRESULT put_ItemUUID(const Guid& uuid) noexcept = 0;
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  // Returns the data element that describes the dataset, or S_OK and null if it keeps none.
  virtual HRESULT get_Description(IUnknown** description) noexcept = 0;
};

// Implemented by workspaces. Also registers the items of domains (vornDTAny) and replicas (vornDTContainer), which are
// not datasets. An id is that in the system tables; tables and feature classes are both registered as vornDTTable.
struct IWorkspaceItemRegistration : IUnknown {
  static constexpr Guid iid{"E7D9021F-544E-4147-8493-3821FB3BF8EC"};
  virtual HRESULT GetItemUUID(vornDatasetType type, int32_t id, Guid* uuid) noexcept = 0;  // zero if there is none
  virtual HRESULT SetItemUUID(vornDatasetType type, int32_t id, const Guid& uuid) noexcept = 0;
  // Updates the items of the datasets whose extents have changed, because writing rows does not. Does nothing in a
  // transaction, or if the workspace has no catalog or is read-only. Fails at once if another process is writing.
  virtual HRESULT UpdateExtents() noexcept = 0;
  // Finds the item of a dataset by the dataset's name: a host's items, such as links to datasets elsewhere, may have
  // the same type and name. Zero if the dataset has none. S_FALSE if the workspace has no such dataset or no catalog.
  // Either table type finds any table.
  virtual HRESULT GetItemUUIDByName(vornDatasetType type, BSTR name, Guid* uuid) noexcept = 0;
};

}  // namespace vorn

// Metadata, privileges and native types of datasets. Hosts ask a dataset's name; the name forwards each call
// to one of the IWorkspace... interfaces below.
#pragma once

#include <vorn/dataset_names.h>

namespace vorn {

// The metadata document of a dataset or workspace.
struct IMetadata : IUnknown {
  static constexpr Guid iid{"5DE04A82-24E4-11D3-A641-0008C7D3AE50"};
  // Returns a copy, or null if the workspace keeps no metadata. Changes take effect through SetMetadata.
  virtual HRESULT GetMetadata(IPropertySet** metadata) noexcept = 0;
  virtual HRESULT SetMetadata(IPropertySet* metadata) noexcept = 0;
  // Updates the document from the dataset itself, and stores it. The arguments are those of
  // ISynchronizationHelper::CanSynchronize, and S_FALSE means that the document was not due. Returns E_NOINTERFACE if
  // the stored metadata is not an XML document. Data elements and the names of workspaces return
  // E_NOTIMPL: call the open dataset.
  virtual HRESULT SynchronizeMetadata(int32_t mode, int32_t minimumAge) noexcept = 0;
};

struct IMetadataEdit : IUnknown {
  static constexpr Guid iid{"97FDB978-62A4-49C5-8252-B07837B33EE9"};
  virtual HRESULT CanEdit(VARIANT_BOOL* canEdit) noexcept = 0;
};

// The bits of a set of privileges.
enum vornSQLPrivilege : int32_t {
  vornSelectPrivilege = 1,
  vornUpdatePrivilege = 2,
  vornInsertPrivilege = 4,
  vornDeletePrivilege = 8,
};

// Most names implement this only for a remote workspace.
struct ISQLPrivilege : IUnknown {
  static constexpr Guid iid{"A867A185-C5CB-11D2-AAE2-00C04FA37849"};
  // What the connected user may do with the dataset.
  virtual HRESULT get_SQLPrivileges(int32_t* privileges) noexcept = 0;
  virtual HRESULT Grant(BSTR user, int32_t privileges, VARIANT_BOOL withGrantOption) noexcept = 0;
  virtual HRESULT Revoke(BSTR user, int32_t privileges) noexcept = 0;
};

// The workspace's own description of how it stores the dataset; null if it has none.
struct INativeTypeInfo : IUnknown {
  static constexpr Guid iid{"906DB24A-F0AD-4CA5-871B-5466E54FAB80"};
  virtual HRESULT get_NativeType(IUnknown** nativeType) noexcept = 0;
};

// Identifies the dataset by type and name. Type vornDTContainer means the workspace itself.
struct IWorkspaceMetadata : IUnknown {
  static constexpr Guid iid{"C2B10C03-24F7-11D3-A641-0008C7D3AE50"};
  virtual HRESULT GetMetadata(vornDatasetType type, BSTR name, IPropertySet** metadata) noexcept = 0;
  virtual HRESULT PutMetadata(vornDatasetType type, BSTR name, IPropertySet* metadata) noexcept = 0;
};

struct IWorkspaceMetadataEdit : IUnknown {
  static constexpr Guid iid{"F11621BD-38FA-4A39-A48D-53AD57E74480"};
  virtual HRESULT CanEditMetadata(vornDatasetType type, BSTR name, VARIANT_BOOL* canEdit) noexcept = 0;
};

// Identifies the dataset by its name object. Names prefer this interface to the two above.
struct IWorkspaceDatasetMetadata : IUnknown {
  static constexpr Guid iid{"F91D6E22-8E53-4393-AF4D-4583F7BD8865"};
  virtual HRESULT CanEditMetadata(IDatasetName* name, VARIANT_BOOL* canEdit) noexcept = 0;
  virtual HRESULT PutMetadata(IDatasetName* name, IPropertySet* metadata) noexcept = 0;
};

// The workspace's side of ISQLPrivilege.
struct IWorkspaceSQLPrivilege : IUnknown {
  static constexpr Guid iid{"507D072B-C5D0-11D2-AAE2-00C04FA37849"};
  virtual HRESULT Grant(IDatasetName* name, BSTR user, int32_t privileges, VARIANT_BOOL withGrantOption) noexcept = 0;
  virtual HRESULT Revoke(IDatasetName* name, BSTR user, int32_t privileges) noexcept = 0;
  virtual HRESULT GetPrivileges(IDatasetName* name, int32_t* privileges) noexcept = 0;
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  // Gives users the privileges on the second table that they have on the first. A workspace that records no
  // privileges does not implement it.
  virtual HRESULT CopyPrivileges(BSTR /*fromTable*/, BSTR /*toTable*/) noexcept { return E_NOTIMPL; }
};

// The workspace's side of INativeTypeInfo.
struct IWorkspaceNativeType : IUnknown {
  static constexpr Guid iid{"284ACC00-8EDF-4E95-8130-CF9D00B5ADAE"};
  virtual HRESULT GetNativeType(vornDatasetType type, BSTR name, IUnknown** nativeType) noexcept = 0;
};

}  // namespace vorn

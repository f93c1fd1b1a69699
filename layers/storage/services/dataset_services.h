// The workspace entries to which names forward their requests for metadata, native types and privileges. A request
// for a dataset that does not exist fails with error::TableNotFound or error::DatasetNotFound.
#pragma once

#include <vorn/dataset_services.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Any persistable property set can be stored. A dataset without metadata gets a new XML document each time, until one
// is stored. Tables that were created with plain SQL cannot store any.
class WorkspaceMetadata : public WorkspaceEntry<WorkspaceMetadata, IWorkspaceMetadata> {
 public:
  HRESULT GetMetadata(vornDatasetType type, BSTR name, IPropertySet** metadata) noexcept override;
  HRESULT PutMetadata(vornDatasetType type, BSTR name, IPropertySet* metadata) noexcept override;
};

class WorkspaceMetadataEdit : public WorkspaceEntry<WorkspaceMetadataEdit, IWorkspaceMetadataEdit> {
 public:
  HRESULT CanEditMetadata(vornDatasetType type, BSTR name, VARIANT_BOOL* canEdit) noexcept override;
};

// The metadata of the workspace itself.
class WorkspaceOwnMetadata : public WorkspaceEntry<WorkspaceOwnMetadata, IMetadata> {
 public:
  HRESULT GetMetadata(IPropertySet** metadata) noexcept override;
  HRESULT SetMetadata(IPropertySet* metadata) noexcept override;
  HRESULT SynchronizeMetadata(int32_t mode, int32_t minimumAge) noexcept override;
};

class WorkspaceOwnMetadataEdit : public WorkspaceEntry<WorkspaceOwnMetadataEdit, IMetadataEdit> {
 public:
  HRESULT CanEdit(VARIANT_BOOL* canEdit) noexcept override;
};

// A native type is a property set. "Format" is always "SQLite", and "Kind" is a category such as "Feature Class".
class WorkspaceNativeType : public WorkspaceEntry<WorkspaceNativeType, IWorkspaceNativeType> {
 public:
  HRESULT GetNativeType(vornDatasetType type, BSTR name, IUnknown** nativeType) noexcept override;
};

// Only server workspaces expose this. The file's permissions decide what a user may do, so Grant and Revoke fail: a
// recorded privilege would never be checked.
class WorkspacePrivileges : public WorkspaceEntry<WorkspacePrivileges, IWorkspaceSQLPrivilege> {
 public:
  HRESULT Grant(IDatasetName*, BSTR, int32_t, VARIANT_BOOL) noexcept override;
  HRESULT Revoke(IDatasetName*, BSTR, int32_t) noexcept override;
  HRESULT GetPrivileges(IDatasetName* name, int32_t* privileges) noexcept override;
};

}  // namespace vorn::storage

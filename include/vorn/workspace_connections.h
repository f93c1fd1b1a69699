// Connection properties: their string and file forms, and how they are compared. Also the optional interfaces of
// workspace factories and workspace names.
//
// The property "DATABASE" holds the path of the file. "PASSWORD" is encrypted wherever it is written, with the key file
// that the setting "KeyFile" names (see docs/install.md). A reader without that key gets the encrypted value as the
// property.
#pragma once

#include <vorn/unused_slots.h>
#include <vorn/workspace_name.h>

namespace vorn {

// --- Factories ------------------------------------------------------------------------------------

// A connection string has the form NAME=value;NAME="value with ; or "" in it". Values are read back as strings.
struct IWorkspaceFactory2 : IWorkspaceFactory {
  static constexpr Guid iid{"F173FC17-D63A-11D1-AA81-00C04FA33A15"};
  virtual HRESULT GetConnectionString(IPropertySet* properties, BSTR* text) noexcept = 0;
  // Fails with E_INVALIDARG if the string is malformed.
  virtual HRESULT ParseConnectionString(BSTR text, IPropertySet** properties) noexcept = 0;
};

// A connection file stores connection properties. Its name must end in ".xun". OpenFromFile and
// ReadConnectionPropertiesFromFile accept it in place of the workspace's own file.
struct IConnectionFileWriter : IUnknown {
  static constexpr Guid iid{"B901F784-9570-4E15-ABBB-CE2F4551446A"};
  // Only the current user can read the file. Without `replace`, an existing file gives error::DatasetExists.
  // `name` may be null; otherwise it receives a workspace name for the new file.
  virtual HRESULT WriteConnectionFile(IPropertySet* properties, BSTR path, VARIANT_BOOL replace,
                                      IWorkspaceName** name) noexcept = 0;
};

struct IWorkspaceFactoryCompact : IUnknown {
  static constexpr Guid iid{"516C0A6D-8021-11D3-80EB-00C04F686238"};
  // Rebuilds the file without its free space. Fails with E_UNEXPECTED during a transaction or edit session. The
  // rows of a table that was made with SQL without an ObjectID are renumbered, so open its cursors again.
  virtual HRESULT Compact(IWorkspaceName* name) noexcept = 0;
};

// Different paths to one file are the same database. The users and versions are the properties "USER" and "VERSION".
struct IConnectionCompare : IUnknown {
  static constexpr Guid iid{"264D0A83-7E30-42C6-8FB8-CD4F1FCA991C"};
  // True if all three results of CompareConnections are.
  virtual HRESULT IsSameConnection(IPropertySet* a, IPropertySet* b, VARIANT_BOOL* same) noexcept = 0;
  virtual HRESULT CompareConnections(IPropertySet* a, IPropertySet* b, VARIANT_BOOL* sameDatabase,
                                     VARIANT_BOOL* sameUser, VARIANT_BOOL* sameVersion) noexcept = 0;
};

struct IScratchWorkspaceSource : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"06DC8E4B-951C-11D2-AE75-080009EC732A"};
  // Returns the calling thread's workspace for temporary tables. Its file is private and is not safe against a power
  // failure. The file is deleted when the workspace and all of its objects have been released.
  virtual HRESULT get_DefaultScratchWorkspace(IWorkspace** workspace) noexcept = 0;
};
inline constexpr Guid CLSID_ScratchWorkspaceSource{"D9652A31-6B85-480D-8637-91A7DBA2FE28"};

// --- Workspaces -----------------------------------------------------------------------------------

// A workspace name that has both a path and properties can open only a workspace that implements this.
struct IWorkspaceConnection : IUnknown {
  static constexpr Guid iid{"588E5A0F-D09B-11D1-AA7C-00C04FA33A15"};
  // Whether opening these properties would reach this workspace's database.
  virtual HRESULT MatchesConnection(IPropertySet* properties, VARIANT_BOOL* matches) noexcept = 0;
  // Reports the path of the name that opened the workspace from properties. A workspace that several clients share
  // keeps the path of its own file.
  virtual HRESULT SetPath(BSTR path) noexcept = 0;
  // Called when a workspace cache is cleared. Frees the memory that is kept for reuse; the workspace stays usable.
  virtual HRESULT ReleaseResources() noexcept = 0;
};

// --- Workspace names ------------------------------------------------------------------------------

struct IDatabaseCompact : IUnknown {
  static constexpr Guid iid{"660214D1-7C1B-11D3-80EA-00C04F686238"};
  // See IWorkspaceFactoryCompact. Fails with error::NotSupported if the factory does not implement it.
  virtual HRESULT Compact() noexcept = 0;
  virtual HRESULT get_CanCompact(VARIANT_BOOL* can) noexcept = 0;
};

// Points a name at another version of its workspace.
struct INameChangeVersionImpl : IUnknown {
  static constexpr Guid iid{"14AEEE58-CC64-4605-9155-9D4ED00A3321"};
  // If the name refers to `oldWorkspace`, it takes the connection properties of `newWorkspace`. Returns S_OK whether
  // or not it does.
  virtual HRESULT ChangeVersion(IUnknown* oldWorkspace, IUnknown* newWorkspace) noexcept = 0;
};

// See IConnectionCompare. If the factory does not implement it, each result is whether the properties are equal.
struct IWorkspaceNameCompareImpl : IUnknown {
  static constexpr Guid iid{"0911470F-0879-4E6A-B9AB-6CFEBF7E00BA"};
  virtual HRESULT IsSameConnection(IWorkspaceName* other, VARIANT_BOOL* same) noexcept = 0;
  virtual HRESULT CompareConnection(IWorkspaceName* other, VARIANT_BOOL* sameDatabase, VARIANT_BOOL* sameUser,
                                    VARIANT_BOOL* sameVersion) noexcept = 0;
};

}  // namespace vorn

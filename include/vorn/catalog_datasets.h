// Lists the datasets of a workspace that has a catalog, and what the workspace supplies for that.
#pragma once

#include <vorn/item_info.h>
#include <vorn/unused_slots.h>
#include <vorn/workspace.h>

namespace vorn {

struct IExtensionDatasetRecord;

struct IEnumItemInfo : IUnknown {
  static constexpr Guid iid{"08D48B8E-3612-487F-9608-1860BB33C20D"};
  virtual HRESULT Reset() noexcept = 0;
  virtual HRESULT Next(IItemInfo** info) noexcept = 0;  // S_FALSE and null at the end
};

// Sets up a CLSID_CatalogDatasetEnum, which can be done once. Afterwards the object implements one kind of enumerator.
// The list is read at once and does not show later changes. After Reset, the enumerator returns only what it has
// returned before.
struct ICatalogDatasetEnumImpl : IUnknown {
  static constexpr Guid iid{"6F98B2E5-40BC-4894-9EE5-55AFC081CCE6"};
  // Lists the contents of `parent`, an IDataset or IDatasetName; null means the top level. The object then implements
  // IEnumDatasetName if `names` is true, and IEnumDataset otherwise.
  virtual HRESULT Initialize(IWorkspace* workspace, VARIANT_BOOL names, IUnknown* parent) noexcept = 0;
  // Lists the contents of the named container as an IEnumItemInfo. An empty name means the top level, and "*" the top
  // level with the contents of all containers. `flag` is passed to IItemInfoFactory::CreateFromName.
  virtual HRESULT InitializeForItemInfos(IWorkspace* workspace, int16_t flag, BSTR container) noexcept = 0;
};

// Implemented by workspaces. The names are those of the tables in the database, whether or not the catalog has items
// for them.
struct IWorkspaceTableNames : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"11317F66-F31E-4A0B-A965-7ADDC561C1AC"};
  // The words that describe a type of datasets. `isInCatalog` is false for a table without an item.
  virtual HRESULT GetCategory(vornDatasetType type, VARIANT_BOOL flag, VARIANT_BOOL isInCatalog,
                              BSTR* category) noexcept = 0;
  // All tables and feature classes, also those inside feature datasets. `isTopLevel` has no effect.
  virtual HRESULT GetDatasetNames(VARIANT_BOOL isTopLevel, IEnumDatasetName** names) noexcept = 0;
};

struct IEnumExtensionDatasetRecord : IUnknown {
  static constexpr Guid iid{"6B1F93C4-07DA-4E52-8C36-D5A90E7B2F18"};
  virtual HRESULT Next(IExtensionDatasetRecord** record) noexcept = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() noexcept = 0;
};

// Implemented by workspaces.
struct IWorkspaceExtensionDatasets : Unused<IUnknown, 3, 8> {
  static constexpr Guid iid{"FFE501C3-7F57-428D-AEBF-F1707432FC96"};
  // Lists the datasets of a type that a workspace extension manages, sorted by name. The number of a record is the id
  // of the dataset, and its first text is the name.
  virtual HRESULT GetExtensionDatasets(vornDatasetType type, IEnumExtensionDatasetRecord** datasets) noexcept = 0;
};

// Implemented by workspaces.
struct IWorkspaceOptions : IUnknown {
  static constexpr Guid iid{"029FFB05-CA05-11D3-9F6E-00C04F6BDDD9"};
  // "EnumSystemTables": whether listings include system items; 0 unless the connection property of that name is set.
  // Any other name fails with E_INVALIDARG.
  virtual HRESULT GetOption(BSTR name, VARIANT* value) noexcept = 0;
};

}  // namespace vorn

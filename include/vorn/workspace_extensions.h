// Workspace extensions: components that a workspace loads to manage one type of dataset and its private tables.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumNameMapping;
struct ITableNameSet;
struct IUID;

// An extension's link to its workspace.
struct IWorkspaceHelper : IUnknown {
  static constexpr Guid iid{"DA10C1BD-09A3-11D4-9FAA-00C04F6BDF0C"};
  // Returns the object to query for the workspace's interfaces, or null once the workspace has closed. An extension
  // must not keep those interfaces between calls: the workspace owns the extension, so neither would be released.
  virtual HRESULT get_Object(IUnknown** workspace) noexcept = 0;
};

// Implemented by workspaces.
struct IWorkspaceHelperSource : IUnknown {
  static constexpr Guid iid{"9B0D7C52-3E61-4F0A-8E4B-6C1A75D3F205"};
  // Returns the helper of the workspace's extensions, which does not keep the workspace open.
  virtual HRESULT get_Helper(IWorkspaceHelper** helper) noexcept = 0;
};

// Called when an object is connected to a helper, and when it is disconnected.
struct IWorkspaceExtensionControl : IUnknown {
  static constexpr Guid iid{"DA10C1C0-09A3-11D4-9FAA-00C04F6BDF0C"};
  virtual HRESULT Init(IWorkspaceHelper* helper) noexcept = 0;
  virtual HRESULT Shutdown() noexcept = 0;
};

// An extension does not keep its workspace open. Once that has closed, methods that need it fail.
struct IWorkspaceExtension : IUnknown {
  static constexpr Guid iid{"DA10C1C2-09A3-11D4-9FAA-00C04F6BDF0C"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_GUID(IUID** clsid) noexcept = 0;
  // The datasets of this type that belong to the extension and that listings leave out. `names` may be null.
  virtual HRESULT GetPrivateDatasetNames(vornDatasetType type, IEnumBSTR** names) noexcept = 0;
  // Further tables that the extension uses. `names` may be null.
  virtual HRESULT GetOtherTableNames(IEnumBSTR** names) noexcept = 0;
};
struct IWorkspaceExtension2 : IWorkspaceExtension {
  static constexpr Guid iid{"727F1038-6DF0-4972-B504-4A44CFEA2B57"};
  virtual HRESULT get_HandlesDatasetType(vornDatasetType type, VARIANT_BOOL* handles) noexcept = 0;
  // Null once the workspace has closed.
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;
};
struct IWorkspaceExtension3 : IWorkspaceExtension2 {
  static constexpr Guid iid{"5353322D-0CF1-4963-84D4-DAD544AC5A0C"};
  // Two lists of equal length: each private table, and at the same position the dataset that it belongs to.
  virtual HRESULT GetPrivateDatasetNamesWithOwners(IEnumDatasetName** tables, IEnumDatasetName** owners) noexcept = 0;
};

// Lets the catalog's dataset listing match its items with the tables that exist in the database.
struct ICatalogWorkspaceExtension : IUnknown {
  static constexpr Guid iid{"45A80319-F98E-4000-89FA-2BF039F817B3"};
  // Whether the dataset stays in the listing, given the set of existing tables.
  virtual HRESULT ContainsItemsTable(BSTR dataset, ITableNameSet* tables, VARIANT_BOOL* contains) noexcept = 0;
  // Removes the dataset's private tables from the set, so that they are not listed as datasets themselves.
  // `objectId` identifies the catalog item; `datasetId` is the id that the extension gave the dataset.
  virtual HRESULT RemoveOwnedTableNames(BSTR dataset, int32_t objectId, int32_t datasetId,
                                        ITableNameSet* tables) noexcept = 0;
  // Whether GetDefinitionID is supported.
  virtual HRESULT get_HasDefinitionID(VARIANT_BOOL* has) noexcept = 0;
  // Reads the dataset's id from its definition. Returns E_NOINTERFACE for the definition of another type.
  virtual HRESULT GetDefinitionID(IUnknown* definition, int32_t* id) noexcept = 0;
};

// The library calls only the named methods of the next two interfaces. The others give fixed answers, and an extension
// overrides those that differ for its datasets.
namespace extension_slots {
inline HRESULT reply(VARIANT_BOOL* answer, VARIANT_BOOL value) noexcept {
  if (answer) *answer = value;
  return answer ? S_OK : E_POINTER;
}
inline HRESULT replyNull(IUnknown** object) noexcept {
  if (object) *object = nullptr;
  return object ? S_OK : E_POINTER;
}

struct DatasetRules : IUnknown {
  virtual HRESULT Reserved3(IUnknown** object) noexcept { return replyNull(object); }
  virtual HRESULT Reserved4(VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_FALSE); }
  virtual HRESULT Reserved5(intptr_t, intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_TRUE); }
  virtual HRESULT Reserved6(intptr_t, intptr_t, intptr_t, VARIANT_BOOL* answer) noexcept {
    return reply(answer, VARIANT_TRUE);
  }
  virtual HRESULT Reserved7(IDatasetName*, intptr_t, VARIANT_BOOL* answer) noexcept {
    return reply(answer, VARIANT_TRUE);
  }
  virtual HRESULT Reserved8(IDatasetName*, intptr_t, VARIANT_BOOL* answer) noexcept {
    return reply(answer, VARIANT_TRUE);
  }
  virtual HRESULT Reserved9(intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_TRUE); }
  virtual HRESULT Reserved10(intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_TRUE); }
  virtual HRESULT Reserved11() noexcept { return S_OK; }
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
};
struct TransferRules : IUnknown {
  virtual HRESULT Reserved3(intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_FALSE); }
  virtual HRESULT Reserved4(intptr_t, intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_FALSE); }
  virtual HRESULT Reserved5() noexcept { return S_OK; }
  virtual HRESULT Reserved6() noexcept { return S_OK; }
  virtual HRESULT Reserved7() noexcept { return S_OK; }
  virtual HRESULT Reserved8(intptr_t, intptr_t, VARIANT_BOOL* answer) noexcept { return reply(answer, VARIANT_FALSE); }
  virtual HRESULT Reserved9() noexcept { return S_OK; }
  virtual HRESULT Reserved10() noexcept { return S_OK; }
  virtual HRESULT Reserved11() noexcept { return S_OK; }
};
}  // namespace extension_slots

// An extension whose datasets the workspace does not list itself.
struct IWorkspaceDatasetExtension : extension_slots::DatasetRules {
  static constexpr Guid iid{"1454044F-ADCC-4381-A9C3-FF279D0D0502"};
  // Lists the extension's datasets of a type, or all for vornDTAny, inside `container`. `names` may be null.
  virtual HRESULT GetDatasetNames(vornDatasetType type, IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved15(vornDatasetType, VARIANT_BOOL* answer) noexcept {
    return extension_slots::reply(answer, VARIANT_TRUE);
  }
  virtual HRESULT Reserved16(intptr_t, VARIANT_BOOL* answer) noexcept {
    return extension_slots::reply(answer, VARIANT_FALSE);
  }
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18() noexcept { return S_OK; }
  virtual HRESULT Reserved19() noexcept { return S_OK; }
  virtual HRESULT Reserved20() noexcept { return S_OK; }
  virtual HRESULT Reserved21(IEnumDatasetName**, IEnumDatasetName**) noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved22() noexcept { return E_NOTIMPL; }
};

// An extension that takes part when datasets are transferred to another workspace.
struct IWorkspaceDatasetExtensionTransfer : extension_slots::TransferRules {
  static constexpr Guid iid{"E2799535-5CC6-444A-A4A6-7E5ACFFC6614"};
  // Adds the datasets that those in `mappings` need. `target` stands for a workspace that is yet to be created.
  virtual HRESULT AddNameMappings(IEnumNameMapping* mappings, IWorkspace* target) noexcept = 0;
  virtual HRESULT Reserved13() noexcept { return S_OK; }
  virtual HRESULT Reserved14() noexcept { return S_OK; }
  virtual HRESULT Reserved15(intptr_t, intptr_t, IUnknown** object) noexcept {
    return extension_slots::replyNull(object);
  }
  virtual HRESULT Reserved16() noexcept { return S_OK; }
  virtual HRESULT Reserved17() noexcept { return S_OK; }
};
struct IWorkspaceExtensionTransferOptions : Unused<IUnknown, 3, 18> {
  static constexpr Guid iid{"E15876DA-749B-444C-9997-0D80609FAB87"};
  virtual HRESULT put_CopyOption1(VARIANT_BOOL value) noexcept = 0;  // see IDataTransferOptions
};

// The extensions of a workspace, which it loads on first use. Indexes start at 0; one out of range returns
// E_INVALIDARG. The `filter` arguments let a workspace hide some extensions; ours always show all of them.
struct IWorkspaceExtensionManager : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"5449C17C-F08A-4A7C-8BB3-554CDE0DDC4F"};
  // Like get_ExtensionCount and get_Extension, without filters.
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT get_Item(int32_t index, IWorkspaceExtension** extension) noexcept = 0;
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_ExtensionCount(VARIANT_BOOL filter1, VARIANT_BOOL filter2, int32_t* count) noexcept = 0;
  virtual HRESULT get_Extension(int32_t index, VARIANT_BOOL filter1, VARIANT_BOOL filter2,
                                IWorkspaceExtension** extension) noexcept = 0;
  // Whether the extension was registered in this workspace. Built-in ones are not.
  virtual HRESULT get_IsRegistered(int32_t index, VARIANT_BOOL* isRegistered) noexcept = 0;
  // Returns S_OK and null if no extension handles the type. Not every extension implements
  // IWorkspaceDatasetExtension.
  virtual HRESULT GetExtensionForType(vornDatasetType type, VARIANT_BOOL filter,
                                      IWorkspaceExtension** extension) noexcept = 0;
};

// Implemented by workspaces. It also finds the extension for representations, which IWorkspaceExtensionManager does not
// list because it has no datasets.
struct IWorkspaceExtensionLookup : IUnknown {
  static constexpr Guid iid{"B2119283-0CD1-11D4-9FAC-00C04F6BDF0C"};
  virtual HRESULT FindExtension(IUID* id, IWorkspaceExtension** extension) noexcept = 0;  // E_INVALIDARG if unknown
};

// The extension with this id implements IRepresentationExtension.
inline constexpr Guid kRepresentationExtension{"FD05270A-8E0B-4823-9DEE-F149347C32B6"};
struct IRepresentationExtension : IUnknown {
  static constexpr Guid iid{"8B22787F-F0D2-4390-99D2-2D971861025B"};
  // No workspace can store representation classes, so this always fails with error::DatasetNotFound.
  virtual HRESULT OpenRepresentationClass(BSTR name, IDataset** representationClass) noexcept = 0;
};

}  // namespace vorn

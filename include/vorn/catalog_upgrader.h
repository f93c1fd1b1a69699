// Upgrading a workspace of the older kind, in place, to one that has a catalog.
//
//   upgrader->putref_Workspace(workspace);  // a CLSID_CatalogUpgrader
//   upgrader->CheckPrerequisites(VARIANT_TRUE);
//   upgrader->Upgrade();
//
// After a failure or a cancellation, the workspace is as it was before. If there was an error, the log of the upgrade
// is kept as vorn/GDBUpgrade.log below $XDG_DATA_HOME or ~/.local/share.
#pragma once

#include <vorn/catalog.h>
#include <vorn/dataset_names.h>

namespace vorn {

struct ITrackCancel;

// Receives the lines of the log. The caller implements it.
struct IGPMessages : IUnknown {
  static constexpr Guid iid{"9B0D7C52-3E61-4F0A-8E4B-6C1A75D3F203"};
  virtual HRESULT AddMessage(BSTR text) noexcept = 0;
  virtual HRESULT AddWarning(BSTR text) noexcept = 0;
  virtual HRESULT AddError(HRESULT code, BSTR text) noexcept = 0;
};

// The later methods are for the workspace extensions that take part in an upgrade; see IWorkspaceExtensionImpl. The
// LogError methods return the code that they are given, and undo the upgrade unless put_RollbackOnError has turned that
// off, or only the old tables are left to delete. All methods that log clear the thread's error information, after
// writing its records to the log.
struct ICatalogUpgraderImpl : IUnknown {
  static constexpr Guid iid{"2012E1FE-EB15-4C70-8D8A-98317C9624E3"};
  // Checks whether the workspace can be upgraded. Returns the first failure, but continues after most of them, so that
  // the log lists all. With `all` false it does not open the datasets.
  virtual HRESULT CheckPrerequisites(VARIANT_BOOL all) noexcept = 0;
  // Checks one dataset with everything in it. It logs in a temporary file.
  virtual HRESULT CheckDatasetPrerequisites(IDatasetName* name) noexcept = 0;
  // Fails with error::NotSupported while the workspace is being edited, if it already has a catalog, and if system
  // tables have rows that no catalog can hold. Inside a transaction, the upgrade becomes part of it.
  virtual HRESULT Upgrade() noexcept = 0;
  virtual HRESULT putref_TrackCancel(ITrackCancel* tracker) noexcept = 0;
  virtual HRESULT putref_GPMessages(IGPMessages* messages) noexcept = 0;
  virtual HRESULT putref_Workspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;
  // The memberships of a class, an IArray. Fails with error::ClassNotRegistered.
  virtual HRESULT GetClassMembershipArray(BSTR className, IUnknown** memberships) noexcept = 0;
  virtual HRESULT get_CatalogDataset(IUnknown** catalog) noexcept = 0;
  virtual HRESULT GetItemUUID(BSTR className, Guid* uuid) noexcept = 0;  // zero if the class has no item
  // Creates the item of a dataset without adding it to the catalog. An empty path means the top level.
  virtual HRESULT CreateDatasetItem(IDataset* dataset, BSTR parentPath, ICatalogItem** item) noexcept = 0;
  virtual HRESULT LogMessage(BSTR text) noexcept = 0;
  virtual HRESULT LogMessageFormat(BSTR format, BSTR argument) noexcept = 0;  // the argument replaces "%s"
  virtual HRESULT LogError(HRESULT code, BSTR text) noexcept = 0;
  virtual HRESULT LogErrorFormat(HRESULT code, BSTR format, BSTR argument) noexcept = 0;
  virtual HRESULT LogWarning(HRESULT code, BSTR text) noexcept = 0;
  virtual HRESULT LogWarningFormat(HRESULT code, BSTR format, BSTR argument) noexcept = 0;
  virtual HRESULT SetCurrentPhase(BSTR phase) noexcept = 0;
  virtual HRESULT put_RollbackOnError(VARIANT_BOOL rollBack) noexcept = 0;
  // These also name a further log file. The first returns S_OK, whatever the code.
  virtual HRESULT LogErrorWithLogReference(HRESULT code, BSTR text, BSTR logPath) noexcept = 0;
  virtual HRESULT LogWarningWithLogReference(HRESULT code, BSTR text, BSTR logPath) noexcept = 0;
};

// Implemented by workspace extensions that keep datasets of their own.
struct IWorkspaceExtensionImpl : IUnknown {
  static constexpr Guid iid{"297A18C5-0EB7-4A8A-848B-45D72E25DC8D"};
  virtual HRESULT UpgradeItems(ICatalogUpgraderImpl* upgrader) noexcept = 0;
  virtual HRESULT DeleteUpgradedTables(ICatalogUpgraderImpl* upgrader, int32_t option) noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return S_OK; }
  virtual HRESULT Reserved6() noexcept { return S_OK; }
};

}  // namespace vorn

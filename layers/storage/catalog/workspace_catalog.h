// The workspace's own catalog, which only newer files have.
#pragma once

#include <optional>

#include <vorn/back_end.h>
#include <vorn/catalog_internals.h>
#include <vorn/dataset_registration.h>

#include "storage/catalog/catalog_publisher.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceCatalog : public WorkspaceEntry<WorkspaceCatalog, IWorkspaceCatalog> {
 public:
  // Returns the same object until closeCatalog. Throws NeedsNewerRelease if the file has no catalog.
  Ref<ICatalogDataset> openCatalog();
  // Gives up only this object's reference. Callers that still hold the catalog keep it alive,
  // while the next openCatalog creates another.
  void closeCatalog() noexcept { catalog_ = nullptr; }

  void startPublishing();
  // Only detaches the publisher from the connection; publisher_ stays filled until startPublishing
  // replaces it or this object is destroyed.
  void stopPublishing() noexcept { connection().setPublisher(nullptr); }

  HRESULT GetCatalogDataset(IUnknown** catalog) noexcept override;

 private:
  Ref<ICatalogDataset> catalog_;  // it does not own the workspace
  // Empty until startPublishing. The connection points to it while publishing, so it must not be
  // reset or moved then.
  std::optional<CatalogPublisher> publisher_;
};

class WorkspaceCatalogSchema : public WorkspaceEntry<WorkspaceCatalogSchema, IWorkspaceCatalogSchema> {
 public:
  HRESULT get_UsesCatalog(VARIANT_BOOL* uses) noexcept override;
  // Reads neither parameter: the answer depends on the workspace alone, and S_OK means that no
  // obstacle was found.
  HRESULT CheckUpgrade(ICatalogUpgraderImpl* upgrader, int32_t option) noexcept override;
  // Succeeds without a catalog, too, whereas ReinitializeCatalog then fails with TableNotFound.
  HRESULT ResetCatalog() noexcept override;
  HRESULT ReinitializeCatalog() noexcept override;
};

class WorkspaceCatalogTables : public WorkspaceEntry<WorkspaceCatalogTables, IWorkspaceCatalogTables> {
 public:
  HRESULT CreateCatalogTable(BSTR name, IFields* fields, ITable** table) noexcept override;
};

class WorkspaceItemRegistration : public WorkspaceEntry<WorkspaceItemRegistration, IWorkspaceItemRegistration> {
 public:
  HRESULT GetItemUUID(vornDatasetType type, int32_t id, Guid* uuid) noexcept override;
  HRESULT SetItemUUID(vornDatasetType type, int32_t id, const Guid& uuid) noexcept override;
  HRESULT GetItemUUIDByName(vornDatasetType type, BSTR name, Guid* uuid) noexcept override;
  HRESULT UpdateExtents() noexcept override;

 private:
  // The content mark of the last UpdateExtents that ran to its end; an equal mark lets the next
  // call return early.
  std::optional<ContentMark> extentsCheckedAt_;
};

class WorkspaceDomainItems : public WorkspaceEntry<WorkspaceDomainItems, IWorkspaceDomainItems> {
 public:
  HRESULT GetItemID(BSTR domainName, Guid* id) noexcept override;
};

}  // namespace vorn::storage

// What the checks and the phases of an upgrade share. All functions throw on a failure, and those that describe
// something log it first.
#pragma once

#include <string>
#include <string_view>

#include <vorn/back_end.h>
#include <vorn/catalog_internals.h>
#include <vorn/progress.h>
#include <vorn/replicas.h>
#include <vorn/workspace.h>

#include "catalog/upgrade/upgrade_log.h"

namespace vorn::catalog {

struct UpgradeContext {
  UpgradeLog log;
  Ref<IWorkspace> workspace;
  Ref<ITrackCancel> tracker;

  std::u16string workspaceName() const;  // the path, if it has one
  void requireNoEditSession();
  void stopIfCancelled();

  // These describe something as a new item, which is not added to a catalog. They take the id of the text that is
  // logged if the definition cannot be stored.
  Ref<ICatalogItem> itemOf(IDomain& domain, uint32_t notStored);
  Ref<ICatalogItem> itemOf(IReplicaRecord& replica, uint32_t notStored);
  Ref<ICatalogItem> itemOf(IHistoricalMarker& marker, uint32_t notStored);
  // The item of a dataset also has its path and its metadata. An empty parent path means the top level. `objectId` is
  // the id that the item will get; -1 keeps the id that the dataset has in the system tables.
  Ref<ICatalogItem> itemOf(IDataset& dataset, std::u16string_view parentPath, int32_t objectId = -1);
};

std::u16string nameOf(IDataset& dataset);

// Returns null if the object has no metadata.
Ref<IPropertySet> storedMetadataOf(IUnknown& object);

Ref<ICatalogItem> newItemOf(const Guid& type, const BString& name);

}  // namespace vorn::catalog

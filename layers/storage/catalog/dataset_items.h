// The catalog items of the workspace's datasets and domains: the engine table vorn_DatasetItems has their UUIDs.
#pragma once

#include <vorn/data_elements.h>
#include <vorn/ref.h>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Identifies a dataset or domain by its row in the system tables. Tables and feature classes share one series of ids,
// so both have the type vornDTTable. Domains have the type vornDTAny, and replicas vornDTContainer.
struct ItemOwner {
  vornDatasetType type;
  int32_t id;
};

// Returns zero if the owner has no item.
Guid itemOf(Connection& connection, const ItemOwner& owner);
// A zero UUID deletes the entry.
void setItem(Connection& connection, const ItemOwner& owner, const Guid& uuid);

// Updates the items of a class and of the datasets that contain it, which schema changes do by themselves. Does nothing
// if the file has no catalog.
void publishExtent(Connection& connection, int32_t classId);
// Does the same for all classes whose bounds have changed since the latest call of recordExtent.
void publishChangedExtents(Connection& connection);
// Stores the current bounds of a class. Call it whenever the item of the class is updated.
void recordExtent(Connection& connection, int32_t classId);

// Makes the data element of a dataset. Returns null if the file has no catalog.
Ref<IDataElement> describe(Connection& connection, IDataset& dataset);

}  // namespace vorn::storage

// The metadata of the datasets and of the workspace itself in an older file: one row of GDB_UserMetadata for each that
// has any. For newer files see catalog/item_metadata.h.
#pragma once

#include <string>
#include <string_view>

#include <vorn/collections.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

// All datasets share one set of names, so the type only tells the workspace (vornDTContainer) from a dataset.
struct MetadataOwner {
  vornDatasetType type;
  std::u16string name;  // spelled as it is stored
};

// The upgrade to a catalog drops the table.
bool hasMetadataTable(Connection& connection);

// Returns null if the owner has no metadata. Both throw NotSupported if the file has no metadata table.
Ref<IPropertySet> readMetadata(Connection& connection, const MetadataOwner& owner);
void writeMetadata(Connection& connection, const MetadataOwner& owner, IPropertySet& metadata);

// Call these inside the Change that renames or deletes a dataset.
void renameMetadata(Connection& connection, std::u16string_view dataset, std::u16string_view newName);
void deleteMetadata(Connection& connection, std::u16string_view dataset);

}  // namespace vorn::storage

// The metadata of the datasets and of the workspace in a newer file: the documentation of their catalog items.
#pragma once

#include "storage/schema/metadata.h"

namespace vorn::storage {

class Workspace;

// Returns null if the owner has no metadata.
Ref<IPropertySet> readItemMetadata(Workspace& workspace, const MetadataOwner& owner);
void writeItemMetadata(Workspace& workspace, const MetadataOwner& owner, IPropertySet& metadata);

}  // namespace vorn::storage

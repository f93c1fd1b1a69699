// Looks up the ids by which replicas refer to the datasets of a workspace.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Returns -1 for a type whose datasets have no id. Throws if the dataset cannot be found or opened.
int32_t findDatasetId(IUnknown& workspace, BSTR name, vornDatasetType type);

}  // namespace vorn

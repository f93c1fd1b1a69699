// Stores new relationship classes.
#pragma once

#include <vorn/dataset_creation.h>

#include "storage/datasets/dataset_rows.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

class Workspace;

// Checks the definition, and stores the class, its relationship table if it has one, and indexes on its keys. `origin`
// and `destination` are the current schemas of the definition's classes. It must run inside a Change.
DatasetRow storeRelationshipClass(Workspace& workspace, int32_t container,
                                  const RelationshipClassDefinition& definition, const TableSchema& origin,
                                  const TableSchema& destination);

}  // namespace vorn::storage

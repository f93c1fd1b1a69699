// The catalog items of stored replicas. The functions throw on a failure.
#pragma once

#include <vorn/catalog.h>
#include <vorn/data_elements.h>
#include <vorn/ref.h>
#include <vorn/replicas.h>

namespace vorn::GDBReplicationUtil {

// Returns the definition of a replica's item.
Ref<IDataElement> DescribeReplica(IReplicaRecord& record);

// Adds the items of the datasets in a replica to the replica's item, and relates them to the items of the datasets
// themselves. The workspace may still be without a catalog of its own.
void AddReplicaDatasetItems(IWorkspace& workspace, ICatalogEdit& catalog, const Guid& replica, IReplicaRecord& record);

}  // namespace vorn::GDBReplicationUtil

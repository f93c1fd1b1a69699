// The log of a replica, which the workspace keeps in the table GDB_ReplicaLog.
#pragma once

#include <vorn/ref.h>
#include <vorn/replicas.h>

namespace vorn {

// Searches the events of a replica. The enumerator keeps the workspace open. Throws on a failure.
Ref<IEnumReplicaLog> openReplicaLog(IUnknown& workspace, int32_t replicaId);

}  // namespace vorn

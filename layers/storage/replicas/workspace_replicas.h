// Stores and lists the workspace's replicas.
#pragma once

#include <vorn/replicas.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Each replica is kept as one serialized record. AddReplicaRecord puts the new ID into the
// caller's record only after the commit.
class WorkspaceReplicas : public WorkspaceEntry<WorkspaceReplicas, IWorkspaceReplicas> {
 public:
  HRESULT get_Replicas(IEnumReplica** replicas) noexcept override;
  HRESULT get_ReplicaRecords(IEnumReplicaRecord** records) noexcept override;
  HRESULT AddReplicaRecord(IReplicaRecord* record) noexcept override;
};

}  // namespace vorn::storage

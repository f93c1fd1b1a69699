// Helpers for the tests of stored replicas.
#pragma once

#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>

#include "platform/answer.h"
#include "storage/workspaces.h"
#include "support/class_samples.h"

namespace vorn::stored {

// A record with a value in every property.
inline Ref<IReplicaRecord3> newRecord() { return query<IReplicaRecord3>(sampleOf(CLSID_ReplicaRecord)); }

inline Ref<IReplicaDatasetRecords> datasetsOf(const Ref<IReplicaRecord3>& record) {
  return ask(*ask(*record, &IReplicaRecord::get_Description), &IReplicaDescriptionRecord::get_Datasets);
}

}  // namespace vorn::stored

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

// Adds a dataset to the record, and returns it.
inline Ref<IReplicaDatasetRecord2> addDataset(IReplicaRecord& record, const char16_t* name, vornDatasetType type) {
  const auto dataset = create<IReplicaDatasetRecord2>(CLSID_ReplicaDatasetRecord);
  check(dataset->put_Name(BString(name)));
  check(dataset->put_DatasetType(type));
  check(ask(*ask(record, &IReplicaRecord::get_Description), &IReplicaDescriptionRecord::get_Datasets)
            ->Add(dataset.get()));
  return dataset;
}

}  // namespace vorn::stored

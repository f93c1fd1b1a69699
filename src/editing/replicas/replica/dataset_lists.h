// Reads the datasets of a stored replica.
#pragma once

#include <vector>

#include <vorn/ref.h>
#include <vorn/replica_descriptions.h>
#include <vorn/replicas.h>

namespace vorn {

struct DatasetLists {
  std::vector<Ref<IReplicaDataset>> all, included;
  std::vector<Ref<IReplicaDataset>> described;  // the included ones that the description has
};

// Also stores the datasets' ids in the description. A dataset that cannot be opened is left out. See
// IReplicaImpl::InitFromRecord for `useDefaultParser`.
DatasetLists readDatasetLists(IReplicaRecord& record, IReplicaDescription3& description, IUnknown& workspace,
                              bool useDefaultParser);

}  // namespace vorn

// Lists the datasets in the record of a stored replica.
#pragma once

#include <vector>

#include <vorn/ref.h>
#include <vorn/replicas.h>

namespace vorn {

// Throws on a failure.
std::vector<Ref<IReplicaDatasetRecord2>> storedDatasetsOf(IReplicaRecord& record);

}  // namespace vorn

// The types whose rows are never cached, because replication also writes them, without the catalog.
#pragma once

#include <algorithm>
#include <vector>

#include <vorn/catalog_types.h>

namespace vorn::catalog {

inline const std::vector<Guid> uncachedItemTypes{kReplicaItemType, kReplicaDatasetItemType, kSyncReplicaItemType,
                                                 kSyncDatasetItemType, kHistoricalMarkerItemType};
inline const std::vector<Guid> uncachedRelationshipTypes{kReplicaDatasetInReplica, kDatasetOfReplicaDataset,
                                                         kSyncDatasetInSyncReplica, kDatasetOfSyncDataset};

inline bool isIn(const std::vector<Guid>& types, const Guid& type) {
  return std::ranges::find(types, type) != types.end();
}

}  // namespace vorn::catalog

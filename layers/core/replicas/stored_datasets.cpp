/*
 * Walks from a replica's record through its description to the dataset list and collects the
 * entries in their stored order.
 */
#include "core/replicas/stored_datasets.h"

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

std::vector<Ref<IReplicaDatasetRecord2>> storedDatasetsOf(IReplicaRecord& record) {
  const auto datasets = ask(*ask(record, &IReplicaRecord::get_Description), &IReplicaDescriptionRecord::get_Datasets);
  // A description without a list counts as having no datasets.
  const int32_t count = datasets ? ask(*datasets, &IReplicaDatasetRecords::get_Count) : 0;
  std::vector<Ref<IReplicaDatasetRecord2>> records;
  for (int32_t i = 0; i < count; ++i) {
    Ref<IReplicaDatasetRecord> item;
    check(datasets->get_Item(i, item.out()));
    records.push_back(queryOrThrow<IReplicaDatasetRecord2>(item));
  }
  return records;
}

}  // namespace vorn

#include "editing/replicas/dataset_records.h"

#include "platform/answer.h"

namespace vorn {

DatasetRecord::DatasetRecord(IName* name) : name(name) {
  if (const auto dataset = query<IDatasetName>(name)) {
    fullName = ask(*dataset, &IDatasetName::get_Name).str();
    nameType = ask(*dataset, &IDatasetName::get_Type);
  }
}

std::vector<int64_t> idsIn(IEnumIDs& ids) {
  std::vector<int64_t> all;
  check(ids.Reset());
  for (int64_t id = 0; fetched(ids.Next(&id));) all.push_back(id);
  return all;
}

std::vector<int64_t> idsOf(IFIDSet& set) { return idsIn(*ask(set, &IFIDSet::get_IDs)); }

}  // namespace vorn

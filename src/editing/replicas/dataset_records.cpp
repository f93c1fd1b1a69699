#include "editing/replicas/dataset_records.h"

#include "platform/answer.h"

namespace vorn {

DatasetRecord::DatasetRecord(IName* name) : name(name) {
  if (const auto dataset = query<IDatasetName>(name)) {
    fullName = ask(*dataset, &IDatasetName::get_Name).str();
    nameType = ask(*dataset, &IDatasetName::get_Type);
  }
}

const SharedDatasetRecord& DatasetRecords::at(int32_t index) const noexcept {
  static const SharedDatasetRecord none;
  return index >= 0 && index < size() ? records_[index] : none;
}

int32_t DatasetRecords::find(std::u16string_view fullName, vornDatasetType nameType) const noexcept {
  int32_t first = -1;
  const auto [begin, end] = byName_.equal_range(fullName);
  for (auto entry = begin; entry != end; ++entry) {
    const int32_t index = entry->second;
    if (records_[index]->nameType == nameType && (first < 0 || index < first)) first = index;
  }
  return first;
}

void DatasetRecords::append(SharedDatasetRecord record) {
  records_.push_back(std::move(record));
  byName_.emplace(records_.back()->fullName, size() - 1);
}

void DatasetRecords::remove(int32_t index) {
  records_.erase(records_.begin() + index);
  std::erase_if(byName_, [&](const auto& entry) { return entry.second == index; });
  for (auto& [name, position] : byName_)
    if (position > index) --position;
}

void DatasetRecords::clear() noexcept {
  records_.clear();
  byName_.clear();
}

std::vector<int64_t> idsIn(IEnumIDs& ids) {
  std::vector<int64_t> all;
  for (int64_t id = 0; fetched(ids.Next(&id));) all.push_back(id);
  return all;
}

std::vector<int64_t> idsOf(IFIDSet& set) { return idsIn(*ask(set, &IFIDSet::get_IDs)); }

}  // namespace vorn

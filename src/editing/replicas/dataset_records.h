// The datasets of a replica description.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include <vorn/dataset_names.h>
#include <vorn/id_sets.h>
#include <vorn/ref.h>
#include <vorn/selections.h>

#include "framework/text/text.h"

namespace vorn {

// What a description knows about one dataset. The record of a relationship class without a table of its own has no
// filter; the members below datasetId then keep their initial values.
struct DatasetRecord {
  explicit DatasetRecord(IName* name);

  // The name object, and the name and type that it had when it was added. A name of another kind than IDatasetName
  // has neither.
  const Ref<IName> name;
  std::u16string fullName;
  vornDatasetType nameType = {};

  // The parts of the name in the source workspace, and the type that was stored with them.
  BString tableName, owner, database;
  vornDatasetType type = vornDTAny;
  VARIANT_BOOL isExcluded = VARIANT_FALSE;
  VARIANT_BOOL isMember = VARIANT_FALSE;  // of a dataset that consists of others
  int32_t datasetId = -1;
  int32_t relationshipValue = 0;

  // See IReplicaFilterDescription.
  VARIANT_BOOL useGeometry = VARIANT_TRUE;
  VARIANT_BOOL useSelection = VARIANT_FALSE;
  VARIANT_BOOL useWhereClause = VARIANT_FALSE;
  bool isSelectionCurrent = false;  // if not, get_DatasetSelectionSet selects the rows of `selectionIds`
  Ref<ISelectionSet> selection;
  Ref<IFIDSet> selectionIds;
  BString whereClause = u"";
  int32_t rowFilterType = 2;
  Ref<IUnknown> objectRef;

  // See IReplicaFilterDescriptionImpl.
  int32_t filterInteger = -1;
  BString filterText = u"";
  Ref<IUnknown> filterObject;
  VARIANT_BOOL filterFlag1 = VARIANT_TRUE;
  VARIANT_BOOL filterFlag2 = VARIANT_FALSE;
  VARIANT_BOOL filterFlag3 = VARIANT_FALSE;
  VARIANT_BOOL filterFlag4 = VARIANT_FALSE;
};
// An IRelationshipClassInfo shares the record of its relationship class, and may outlive the description.
using SharedDatasetRecord = std::shared_ptr<DatasetRecord>;

inline DatasetRecord& recordOf(const SharedDatasetRecord& record) noexcept { return *record; }

// A list of records or of objects that hold one, with an index by name. recordOf returns the record of an item.
template <class Item>
class DatasetList {
 public:
  int32_t size() const noexcept { return static_cast<int32_t>(items_.size()); }
  auto begin() const noexcept { return items_.begin(); }
  auto end() const noexcept { return items_.end(); }
  // Returns null for a position outside the list.
  DatasetRecord* at(int32_t position) const noexcept {
    return position >= 0 && position < size() ? &recordOf(items_[position]) : nullptr;
  }
  const Item& operator[](int32_t position) const noexcept { return items_[position]; }

  // Returns the position of the first item with this name, in any case, and this type; -1 if there is none.
  int32_t find(std::u16string_view fullName, vornDatasetType nameType) const noexcept {
    int32_t first = -1;
    const auto [begin, end] = byName_.equal_range(fullName);
    for (auto entry = begin; entry != end; ++entry)
      if (at(entry->second)->nameType == nameType && (first < 0 || entry->second < first)) first = entry->second;
    return first;
  }

  void append(Item item) {
    items_.push_back(std::move(item));
    byName_.emplace(recordOf(items_.back()).fullName, size() - 1);
  }
  void remove(int32_t position) noexcept {
    items_.erase(items_.begin() + position);
    std::erase_if(byName_, [&](const auto& entry) { return entry.second == position; });
    for (auto& [name, other] : byName_)
      if (other > position) --other;
  }
  void clear() noexcept {
    items_.clear();
    byName_.clear();
  }

 private:
  std::vector<Item> items_;
  std::unordered_multimap<std::u16string, int32_t, FoldCaseHash, FoldCaseEqual> byName_;
};

}  // namespace vorn

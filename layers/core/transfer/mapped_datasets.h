// Walks over name mappings, and opens the datasets that they and other datasets refer to.
#pragma once

#include <functional>
#include <unordered_set>
#include <vector>

#include <vorn/name_mappings.h>

#include "platform/answer.h"

namespace vorn {

// Calls `visit` for each mapping in order, and afterwards for its members if it returned true. Throws on a failure.
//
//   walkMappings(*mappings, [&](INameMapping& mapping) { ...; return true; });
template <class Visit>
void walkMappings(IEnumNameMapping& mappings, Visit&& visit) {
  check(mappings.Reset());
  for (Ref<INameMapping> mapping; fetched(mappings.Next(mapping.out()));) {
    if (!visit(*mapping)) continue;
    if (const auto members = ask(*mapping, &INameMapping::get_Members)) walkMappings(*members, visit);
  }
}

// A mapping whose source is a dataset.
struct MappedDataset {
  // `name` is null for a source of another kind.
  explicit MappedDataset(INameMapping& mapping);

  bool isClass() const noexcept { return type == vornDTTable || type == vornDTFeatureClass; }
  // Returns null if the dataset cannot be opened. Whoever uses the mappings opens it too, and reports the failure.
  Ref<IUnknown> tryToOpen() const noexcept;

  Ref<IDatasetName> name;
  vornDatasetType type = vornDTAny;
};

// Returns the mapping of a dataset; null if there is none. Throws on a failure.
Ref<INameMapping> mappingOf(IEnumNameMapping& mappings, IDataset& dataset);

// Returns the two ends of a relationship class, or the classes in a feature dataset, topology or network; nothing for
// other datasets. The pointers are the IUnknown of each class, so they can be compared. Throws on a failure.
std::vector<Ref<IUnknown>> classesOf(IUnknown* dataset);

// Returns the topology or geometric network that a class belongs to; null if there is none. Throws on a failure.
Ref<IUnknown> groupOf(IUnknown* dataset);

// A set of objects. Insert the IUnknown of each, which identifies it.
struct ObjectHash {
  size_t operator()(const Ref<IUnknown>& object) const noexcept { return std::hash<IUnknown*>()(object.get()); }
};
using ObjectSet = std::unordered_set<Ref<IUnknown>, ObjectHash>;

}  // namespace vorn

// Removes what a client has excluded from the name mappings of a replica description.
#include <unordered_map>

#include <vorn/unused_slots.h>

#include "core/transfer/mapped_datasets.h"
#include "core/workspace/workspaces.h"
#include "editing/replicas/replica_description.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Finds the network dataset or utility network that a class belongs to.
struct IClassOwnerLookup : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"162ED925-3069-4480-85DE-FB44B511EF4D"};
  virtual HRESULT FindOwner(vornDatasetType type, IFeatureClassName* name, IUnknown** owner) noexcept = 0;
};
// Implemented by workspaces that have datasets of these types.
struct IWorkspaceClassOwners : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"23869B3A-1AD9-468B-9E52-6FDC3C261FDA"};
  virtual HRESULT GetLookup(vornDatasetType type, IUnknown** lookup) noexcept = 0;
};

// Returns the dataset that needs the class; null if there is none.
Ref<IUnknown> controllerOf(const Ref<IUnknown>& dataset, IDatasetName* name) {
  // The group is preferred, then a network dataset, then a utility network. The first one found is
  // returned, so a class is counted under one controller only.
  if (auto group = groupOf(dataset.get())) return group;
  const auto owners = query<IWorkspaceClassOwners>(workspaceOfTable(dataset.get()));
  for (const vornDatasetType type : {vornDTNetworkDataset, vornDTUtilityNetwork}) {
    Ref<IUnknown> source, owner;
    if (owners && !hasValue(owners->GetLookup(type, source.out()))) continue;
    const auto lookup = query<IClassOwnerLookup>(source);
    if (lookup) check(lookup->FindOwner(type, query<IFeatureClassName>(name).get(), owner.out()));
    if (owner) return owner;
  }
  return nullptr;
}

// Collects during the walk and removes at the end. The steps in between still look up mappings, to
// see which classes of a group are left, and need the full list for that.
class Pruning {
 public:
  // `keepsGroups`: an excluded class stays as long as its topology or network has another mapped class.
  Pruning(ReplicaDescription& description, IEnumNameMapping& mappings, bool keepsGroups)
      : description_(description), mappings_(mappings), keepsGroups_(keepsGroups) {}

  void run() {
    walkMappings(mappings_, [&](INameMapping& mapping) {
      // A mapping with members is only a container here: the walk goes on to its members, and the
      // container itself is not examined.
      if (ask(mapping, &INameMapping::get_Members)) return true;
      if (const MappedDataset source(mapping); source.name) examine(mapping, source);
      return false;
    });
    // Must come before the relationship classes, because releasing a group adds to the lost
    // classes that decide about them.
    for (const auto& [controller, classes] : controlled_) releaseGroup(controller, classes);
    for (const auto& mapping : relationshipClasses_)
      if (losesAnEnd(*mapping)) removed_.push_back(mapping);
    const auto edit = queryOrThrow<INameMappingEdit>(&mappings_);
    for (const auto& mapping : removed_) check(edit->Remove(mapping.get()));
    // The enumerator was moved by the walk, and the client should start at the first mapping.
    check(mappings_.Reset());
  }

 private:
  // Sorts one mapping: removed at once, held back under its controller, or kept. A relationship
  // class that is not excluded itself is noted for the later test of its ends and can still be
  // excluded as a dataset below.
  void examine(INameMapping& mapping, const MappedDataset& source) {
    const auto name = queryOrThrow<IName>(source.name);
    if (source.type == vornDTRelationshipClass) {
      Ref<IRelationshipClassInfo> info;
      check(description_.FindRelationshipClassInfo(name.get(), info.out()));
      if (info && ask(*info, &IRelationshipClassInfo::get_Excluded) == VARIANT_TRUE) {
        removed_.emplace_back(&mapping);
        return;
      }
      relationshipClasses_.emplace_back(&mapping);
    }
    int32_t index;
    check(description_.FindDataset(name.get(), &index));
    // A negative index means that the description does not have the dataset. It then has no
    // exclusion flag, and the mapping stays.
    if (index < 0 || description_.datasets().at(index)->isExcluded != VARIANT_TRUE) return;
    // Asking for IUnknown gives the identity pointer of a COM object, so the same dataset matches
    // in the sets below whichever interface it was reached through.
    const auto dataset = query<IUnknown>(source.tryToOpen());
    if (const auto controller = keepsGroups_ ? controllerOf(dataset, source.name.get()) : nullptr)
      controlled_[query<IUnknown>(controller)].emplace(dataset, &mapping);
    else
      remove(dataset, &mapping);
  }

  // A dataset that could not be opened loses its mapping but is not recorded as lost, so no
  // relationship class is removed because of it.
  void remove(const Ref<IUnknown>& dataset, const Ref<INameMapping>& mapping) {
    removed_.push_back(mapping);
    if (dataset) lostClasses_.insert(dataset);
  }

  using Classes = std::unordered_map<Ref<IUnknown>, Ref<INameMapping>, ObjectHash>;

  // Removes the excluded classes of a topology or network, and the group itself, unless another mapped class stays.
  void releaseGroup(const Ref<IUnknown>& controller, const Classes& excluded) {
    // Take a topology with classes A and B, where A is excluded. If B is mapped and not excluded,
    // this returns and A stays. If B is excluded too or not mapped at all, the excluded classes
    // and the topology go.
    for (const auto& member : classesOf(controller.get()))
      if (!excluded.contains(member) && mappingOf(mappings_, *queryOrThrow<IDataset>(member))) return;
    for (const auto& [dataset, mapping] : excluded) remove(dataset, mapping);
    if (const auto group = mappingOf(mappings_, *queryOrThrow<IDataset>(controller))) removed_.push_back(group);
  }

  // One lost end is enough, since a relationship class needs both of its classes.
  bool losesAnEnd(INameMapping& mapping) const {
    const auto ends = classesOf(MappedDataset(mapping).tryToOpen().get());
    return std::ranges::any_of(ends, [&](const auto& end) { return lostClasses_.contains(end); });
  }

  ReplicaDescription& description_;
  IEnumNameMapping& mappings_;
  const bool keepsGroups_;

  std::vector<Ref<INameMapping>> removed_, relationshipClasses_;
  // Identity pointers of the opened classes whose mappings are to be removed. Complete only after
  // the groups are released.
  ObjectSet lostClasses_;
  std::unordered_map<Ref<IUnknown>, Classes, ObjectHash> controlled_;  // by topology or network: its excluded classes
};

}  // namespace

// Without mappings the result is S_FALSE and no object.
HRESULT ReplicaDescription::GetPrunedNameMappings(IEnumNameMapping** mappings) noexcept {
  RETURN_IF_FAILED(clearOut(mappings));
  if (!nameMappings_) return S_FALSE;
  return attempt<IExtractionUtilities>([&] {
    // Prunes the stored mappings themselves, so they stay reduced for later calls on this
    // description. Groups are kept together only in the default model.
    Pruning(*this, *nameMappings_, modelType_ == vornReplicaModelDefault).run();
    return answer(mappings, nameMappings_);
  });
}

}  // namespace vorn

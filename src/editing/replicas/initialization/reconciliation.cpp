// Adds the eligible datasets of the name mappings to a replica description, and removes all others from the mappings.
#include <utility>
#include <vector>

#include <vorn/containers.h>

#include "core/names/dataset_name.h"
#include "core/workspace/data_registration.h"
#include "core/workspace/workspaces.h"
#include "editing/replicas/initialization/eligibility.h"
#include "editing/replicas/replica_description.h"
#include "editing/replicas/replicated_data.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Returns null if no dataset is mapped.
Ref<IUnknown> openMappedWorkspace(IEnumNameMapping& mappings) {
  // The first mapping with a dataset name determines the workspace, which is then used for all
  // datasets.
  check(mappings.Reset());
  for (Ref<INameMapping> mapping; fetched(mappings.Next(mapping.out()));)
    if (const auto name = MappedDataset(*mapping).name)
      return openNamed(ask(*name, &IDatasetName::get_WorkspaceName), E_FAIL);
  return nullptr;
}

bool isSomeDataEditedInPlace(IEnumNameMapping& mappings) {
  bool isSome = false;
  walkMappings(mappings, [&](INameMapping& mapping) {
    // What is not a table or cannot be opened has no registration to ask for and does not count.
    const auto table = query<ITable>(MappedDataset(mapping).tryToOpen());
    vornDataRegistrationType type = vornDataNotVersioned;
    if (table) check(DataRegistrationHelper(table.get()).GetDataRegistrationType(type));
    // One such table is enough to put the whole description under the rules for in-place editing.
    isSome |= type == vornDataVersionedInPlace || type == vornDataArchivedInPlace;
    return true;
  });
  return isSome;
}

// Adds eligible datasets during the walk but only collects the others, because removing a mapping
// would change the list that is being walked. What depends on an excluded class is found
// afterwards, when all lost classes are known.
class Reconciliation {
 public:
  Reconciliation(ReplicaDescription& description, IEnumNameMapping& mappings, const EligibilityRules& rules)
      : description_(description), mappings_(mappings), rules_(rules), workspace_(openMappedWorkspace(mappings)) {}

  void run(bool& excludesNetworkClasses) {
    walkMappings(mappings_, [&](INameMapping& mapping) { return accept(mapping); });
    // Only ever turned on here, so an exclusion from an earlier call still holds when source names
    // are added later. A new initialization resets it.
    excludesNetworkClasses |= hasNetworkDataset_;
    // In the restricted model, kind 3 excludes these classes in every case, but kind 1 only if a
    // network dataset was excluded now or before.
    if (excludesNetworkClasses || (!rules_.kind.isAnyOf({1, 6}) && rules_.modelType == vornReplicaModelRestricted))
      for (const auto& mapping : GDBReplicationUtil::GetSignPostStreetAndTurnClasses(
               mappings_, GDBReplicationUtil::GetWorkspaceExtensions(workspace_.get())))
        exclude(*mapping, MappedDataset(*mapping).tryToOpen());

    // Follows all exclusions above, as each of them can add a class that is an end of a
    // relationship.
    for (const auto& [mapping, dataset] : relationshipClasses_)
      if (std::ranges::any_of(classesOf(dataset.get()), [&](const auto& end) { return lostClasses_.contains(end); }))
        excluded_.push_back(mapping);
    for (const auto& mapping : excluded_) remove(*mapping);
    // Comes last, since the removals above can leave a feature dataset without members.
    GDBReplicationUtil::ExcludeEmptyFeatureDatasets(mappings_);
  }

 private:
  // Returns true if the dataset takes part, so that its members must be checked too.
  bool accept(INameMapping& mapping) {
    const MappedDataset source(mapping);
    // An ignored type is neither added nor excluded: its mapping stays, and it is not opened.
    if (!source.name || rules_.ignores(source.type)) return false;
    const auto name = queryOrThrow<IName>(source.name);
    // A table that cannot be opened is excluded below. For other types a failure to open ends the
    // initialization.
    const auto dataset = source.type == vornDTTable ? source.tryToOpen() : ask(*name, &IName::Open);
    if (!dataset) {
      exclude(mapping, nullptr);
      return false;
    }
    // Noted before the decision, so the ends are tested even if the class itself is eligible.
    if (query<IRelationshipClassName>(name)) relationshipClasses_.emplace_back(&mapping, dataset);

    const Eligibility eligibility = rules_.evaluate(source, dataset.get());
    int32_t index;
    if (eligibility == Eligibility::Eligible) check(description_.AddDataset(name.get(), &index, workspace_.get()));
    if (eligibility == Eligibility::Excluded) exclude(mapping, dataset);
    // The members of an excluded or ignored dataset are not visited. For an excluded feature
    // dataset, its classes are recorded as lost instead.
    return eligibility == Eligibility::Eligible;
  }

  // The topology or network of an excluded class is excluded too.
  void exclude(INameMapping& mapping, const Ref<IUnknown>& dataset) {
    // In kinds 1 and 6 a network dataset keeps its mapping although it was not added to the
    // description. In the others its exclusion also takes the sign post, street and turn classes
    // along.
    if (MappedDataset(mapping).type == vornDTNetworkDataset) {
      if (rules_.kind.isAnyOf({1, 6})) return;
      hasNetworkDataset_ = true;
    }
    excluded_.emplace_back(&mapping);
    if (!dataset) return;
    // Stored as identity pointers, so that the ends of relationship classes can be compared with
    // them.
    lostClasses_.insert(query<IUnknown>(dataset));
    if (query<IFeatureDataset>(dataset))
      for (auto& member : classesOf(dataset.get())) lostClasses_.insert(std::move(member));
    if (const auto group = query<IDataset>(groupOf(dataset.get())))
      if (auto mapped = mappingOf(mappings_, *group)) excluded_.push_back(std::move(mapped));
  }

  // Also removes the dataset from the description, which may have it from before.
  void remove(INameMapping& mapping) {
    // Both the description and the mappings must lose the dataset, or the two would disagree about
    // what takes part.
    const auto name = ask(mapping, &INameMapping::get_SourceName);
    int32_t index;
    // Only S_OK means that the description has the dataset. Most newly excluded ones were never
    // added, and there is nothing to remove for them.
    if (description_.FindDataset(name.get(), &index) == S_OK) check(description_.RemoveDataset(index));
    if (const auto relationships = query<IRelationshipClassName>(name))
      description_.removeRelationshipClass(ask(*query<IDatasetName>(name), &IDatasetName::get_Name).view());
    check(queryOrThrow<INameMappingEdit>(&mappings_)->Remove(&mapping));
  }

  ReplicaDescription& description_;
  IEnumNameMapping& mappings_;
  const EligibilityRules rules_;
  const Ref<IUnknown> workspace_;

  std::vector<Ref<INameMapping>> excluded_;
  std::vector<std::pair<Ref<INameMapping>, Ref<IUnknown>>> relationshipClasses_;  // with the opened class
  ObjectSet lostClasses_;                                                         // those that do not take part
  bool hasNetworkDataset_ = false;
};

}  // namespace

// The last step of each way to fill the description. It can run repeatedly on the same mappings as
// names are added, and returns S_FALSE if there are none.
HRESULT ReplicaDescription::applyNameMappings() noexcept {
  if (!nameMappings_) return S_FALSE;
  return attempt<IReplicaDescription>([&] {
    const EligibilityRules rules{.kind = ExtractionKind(extractionKind_),
                                 .accessMode = accessMode_,
                                 .modelType = modelType_,
                                 .syncDataOptions{syncDataOptions_},
                                 .needsArchiving = booleanOption6_ == VARIANT_TRUE,
                                 .isEditedInPlace = isSomeDataEditedInPlace(*nameMappings_)};
    Reconciliation(*this, *nameMappings_, rules).run(excludesNetworkClasses_);

    check(nameMappings_->Reset());
    Ref<INameMapping> first;
    // If no mapping is left, the initialization fails with an error that depends on the kind:
    // EmptyFeatureDataset for 1, ReplicaDataMissing for 8 and EmptyReplica for 3.
    if (!fetched(nameMappings_->Next(first.out()))) throw Failure(rules.kind.emptyError());
    // The test consumed the first mapping, so the next reader would miss it without this.
    check(nameMappings_->Reset());
  });
}

}  // namespace vorn

#include "storage/datasets/listings.h"

#include <optional>
#include <vector>

#include <vorn/dataset_enumerators.h>
#include <vorn/enumerators.h>

#include "framework/collections/enumerators.h"
#include "storage/datasets/name_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// The feature datasets and classes of one listing.
struct Listing {
  std::vector<DatasetRow> featureDatasets;
  std::vector<ListedClass> classes;

  Listing(Connection& connection, int32_t container, vornDatasetType type) {
    const bool wantsAll = type == vornDTAny;
    if (wantsAll || type == vornDTFeatureDataset)
      featureDatasets = listDatasets(connection, kFeatureDatasets, container);
    if (wantsAll || type == vornDTTable || type == vornDTFeatureClass) classes = listClasses(connection, container);
    std::erase_if(
        classes, [&](const ListedClass& listed) { return listed.isPrivate() || (!wantsAll && listed.type() != type); });
  }

  Ref<IEnumDatasetName> names(NameMaker maker) const {
    std::vector<Ref<IDatasetName>> names;
    for (const DatasetRow& row : featureDatasets) names.push_back(maker.nameOf(kFeatureDatasets, row));
    for (const ListedClass& listed : classes) names.push_back(maker.nameOf(listed));
    return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(names));
  }
};

// Opens each dataset only when Next reaches it, and skips those that were deleted in the meantime.
class StoredDatasetEnum final : public Implements<StoredDatasetEnum, IEnumDataset> {
 public:
  static constexpr ClassInfo about{.name = u"StoredDatasetEnum"};
  StoredDatasetEnum(Workspace& workspace, Listing listing) : workspace_(&workspace), listing_(std::move(listing)) {}

  HRESULT Next(IDataset** dataset) noexcept override {
    return produce<IEnumDataset>(dataset, [&]() -> std::optional<Ref<IDataset>> {
      while (position_ < listing_.featureDatasets.size() + listing_.classes.size())
        if (auto opened = open(position_++)) return opened;
      return std::nullopt;
    });
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  Ref<IDataset> open(size_t index) {
    if (index < listing_.featureDatasets.size()) {
      const auto row = findDataset(workspace_->connection(), kFeatureDatasets, listing_.featureDatasets[index].id);
      return row ? workspace_->openDataset(kFeatureDatasets, *row) : nullptr;
    }
    const ListedClass& listed = listing_.classes[index - listing_.featureDatasets.size()];
    const Statement snapshot = workspace_->connection().readSnapshot();
    // A class may have been renamed since it was listed. One without an id is not described by the system tables.
    const auto current = listed.id < 0 ? listed : findClass(workspace_->connection(), listed.id);
    if (!current) return nullptr;
    try {
      return workspace_->openTable(current->name);
    } catch (const Failure& failure) {
      if (failure.result != error::TableNotFound) throw;
      return nullptr;
    }
  }

  const Ref<Workspace> workspace_;
  const Listing listing_;
  size_t position_ = 0;
};

// Calls a method of an enumerator factory, and returns the enumerator.
template <class IEnum, class IFactory, class Method, class... Arguments>
Ref<IEnum> enumerate(const Guid& clsid, Method IFactory::*method, const Arguments&... arguments) {
  Ref<IFactory> factory;
  Ref<IEnum> enumerator;
  check(create(clsid, factory));
  check((factory.get()->*method)(arguments..., enumerator.out()));
  return enumerator;
}

template <class IEnum, class IAggregate>
Ref<IEnum> concatenate(const Guid& aggregateClass, const std::vector<Ref<IEnum>>& parts) {
  if (parts.size() == 1) return parts.front();
  Ref<IAggregate> aggregate;
  check(create(aggregateClass, aggregate));
  for (const auto& part : parts) check(aggregate->Add(part.get()));
  return query<IEnum>(aggregate);
}

bool hasDatasets(Workspace& workspace, const DatasetKind& kind, int32_t container) {
  return !listDatasets(workspace.connection(), kind, container).empty();
}

bool listsRelationshipClasses(Workspace& workspace, vornDatasetType type) {
  return (type == vornDTAny || type == vornDTRelationshipClass) &&
         hasDatasets(workspace, kRelationshipClasses, kTopLevel);
}

}  // namespace

Ref<IEnumDataset> topLevelDatasets(Workspace& workspace, vornDatasetType type) {
  const Statement snapshot = workspace.connection().readSnapshot();
  std::vector parts{make<StoredDatasetEnum, IEnumDataset>(workspace, Listing(workspace.connection(), kTopLevel, type))};
  if (listsRelationshipClasses(workspace, type))
    parts.push_back(enumerate<IEnumDataset>(
        CLSID_RelationshipClassEnumFactoryImpl, &IRelationshipClassEnumFactoryImpl::CreateDatasetEnumForWorkspace,
        workspace.controlling(), BString(kRelationshipClasses.category), VARIANT_FALSE));
  return concatenate<IEnumDataset, IAggregateDatasetEnumImpl>(CLSID_AggregateDatasetEnumImpl, parts);
}

Ref<IEnumDatasetName> topLevelNames(Workspace& workspace, vornDatasetType type) {
  const Statement snapshot = workspace.connection().readSnapshot();
  std::vector parts{Listing(workspace.connection(), kTopLevel, type).names(NameMaker(workspace))};
  if (listsRelationshipClasses(workspace, type))
    parts.push_back(enumerate<IEnumDatasetName>(
        CLSID_RelationshipClassEnumFactoryImpl, &IRelationshipClassEnumFactoryImpl::CreateNameEnumForWorkspace,
        workspace.controlling(), BString(kRelationshipClasses.category), VARIANT_FALSE));
  return concatenate<IEnumDatasetName, IAggregateDatasetNameEnumImpl>(CLSID_AggregateDatasetNameEnumImpl, parts);
}

Ref<IEnumDatasetName> allClassNames(Workspace& workspace) {
  Connection& connection = workspace.connection();
  const Statement snapshot = connection.readSnapshot();
  NameMaker maker(workspace);
  std::vector<Ref<IDatasetName>> names;
  const auto addClasses = [&](int32_t container) {
    for (const ListedClass& listed : listClasses(connection, container)) names.push_back(maker.nameOf(listed));
  };
  addClasses(kTopLevel);
  for (const DatasetRow& container : listDatasets(connection, kFeatureDatasets, kTopLevel)) addClasses(container.id);
  return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(names));
}

Ref<IEnumDataset> containedDatasets(Workspace& workspace, const DatasetRow& container) {
  const Statement snapshot = workspace.connection().readSnapshot();
  std::vector parts{
      make<StoredDatasetEnum, IEnumDataset>(workspace, Listing(workspace.connection(), container.id, vornDTAny))};
  const auto add = [&](const DatasetKind& kind, const Guid& factory, auto method) {
    if (!hasDatasets(workspace, kind, container.id)) return;
    const auto name = NameMaker(workspace).nameOf(kFeatureDatasets, container);
    parts.push_back(enumerate<IEnumDataset>(factory, method, name.get(), BString(kind.category)));
  };
  add(kRelationshipClasses, CLSID_RelationshipClassEnumFactoryImpl,
      &IRelationshipClassEnumFactoryImpl::CreateDatasetEnumForFeatureDataset);
  add(kNetworks, CLSID_GeometricNetworkEnumFactoryImpl, &IGeometricNetworkEnumFactoryImpl::CreateDatasetEnum);
  add(kTopologies, CLSID_TopologyEnumFactoryImpl, &ITopologyEnumFactoryImpl::CreateDatasetEnum);
  return concatenate<IEnumDataset, IAggregateDatasetEnumImpl>(CLSID_AggregateDatasetEnumImpl, parts);
}

Ref<IEnumDatasetName> containedNames(Workspace& workspace, IDatasetName& container, vornDatasetType type) {
  Connection& connection = workspace.connection();
  const Statement snapshot = connection.readSnapshot();
  const int32_t id = requireDataset(connection, kFeatureDatasets, ask(container, &IDatasetName::get_Name).view()).id;
  const auto namesOf = [&](const DatasetKind& kind, const Guid& factory, auto method) {
    return enumerate<IEnumDatasetName>(factory, method, &container, BString(kind.category));
  };
  switch (type) {
    case vornDTRelationshipClass:
      return namesOf(kRelationshipClasses, CLSID_RelationshipClassEnumFactoryImpl,
                     &IRelationshipClassEnumFactoryImpl::CreateNameEnumForFeatureDataset);
    case vornDTGeometricNetwork:
      return namesOf(kNetworks, CLSID_GeometricNetworkEnumFactoryImpl,
                     &IGeometricNetworkEnumFactoryImpl::CreateNameEnum);
    case vornDTTopology:
      return namesOf(kTopologies, CLSID_TopologyEnumFactoryImpl, &ITopologyEnumFactoryImpl::CreateNameEnum);
    default:
      return Listing(connection, id, type).names(NameMaker(workspace, id, container));
  }
}

}  // namespace vorn::storage

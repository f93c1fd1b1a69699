// The enumerator of relationship classes, topologies and geometric networks, and its three factories.
#include <optional>

#include <vorn/class_ids.h>
#include <vorn/dataset_enumerators.h>
#include <vorn/relationships.h>

#include "core/names/dataset_name.h"
#include "names/enumerators/dataset_listing.h"
#include "platform/component.h"

namespace vorn {
namespace listing {
namespace {

using namespace schema_readers;

enum class Yields : uint8_t { Names, Datasets };

// All interfaces share one position.
class DatasetEnumerator final
    : public Implements<DatasetEnumerator, When<IEnumDataset>, When<IEnumRelationshipClass>, When<IEnumDatasetName>> {
 public:
  static constexpr ClassInfo about{.name = u"DatasetEnumerator"};

  DatasetEnumerator(const Kind& kind, Yields yields, Scope scope, BSTR category)
      : kind_(kind), yields_(yields), scope_(std::move(scope)), category_(view(category)) {
    if (!scope_.workspaceName) throw Failure(E_FAIL, u"There is no workspace name.");
    if (!kind_.isRelationshipClass && ask(*scope_.workspaceName, &IWorkspaceName::get_Type) == vornFileSystemWorkspace)
      return;
    const Ref<IUnknown> workspace = openNamed(scope_.workspaceName, E_FAIL);
    entries_ = findEntries(kind_, workspace.get(), scope_);
    if (yields_ == Yields::Datasets) workspace_ = workspace;
  }

  const char16_t* GetClassName() const noexcept override { return kind_.enumeratorName; }
  bool offers(const IEnumDataset*) const noexcept { return yields_ == Yields::Datasets; }
  bool offers(const IEnumRelationshipClass*) const noexcept { return kind_.isRelationshipClass; }
  bool offers(const IEnumDatasetName*) const noexcept { return yields_ == Yields::Names; }

  HRESULT Next(IDatasetName** name) noexcept override {
    return produce<IEnumDatasetName>(name, [&] { return nextName(); });
  }
  HRESULT Next(IDataset** dataset) noexcept override {
    return produce<IEnumDataset>(dataset, [&] { return openNext<IDataset>(); });
  }
  HRESULT Next(IRelationshipClass** relationshipClass) noexcept override {
    return produce<IEnumRelationshipClass>(relationshipClass, [&] { return openNext<IRelationshipClass>(); });
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  std::optional<Ref<IDatasetName>> nextName() {
    if (position_ == entries_.size()) return std::nullopt;
    const Entry& entry = entries_[position_];
    if (!kind_.retriesFailedName) ++position_;
    auto name = createOrThrow<IDatasetName>(kind_.nameClass);
    check(name->put_Name(entry.name));
    check(name->put_Category(category_));
    kind_.completeName(*name, entry, scope_);
    if (kind_.retriesFailedName) ++position_;
    return name;
  }

  // Skips the datasets that fail to open, such as those deleted since the list was read.
  template <class I>
  std::optional<Ref<I>> openNext() {
    while (const auto name = nextName()) {
      Ref<IUnknown> dataset;
      if (hasValue(queryOrThrow<IName>(*name, E_FAIL)->Open(dataset.out()))) return queryOrThrow<I>(dataset);
    }
    return std::nullopt;
  }

  const Kind& kind_;
  const Yields yields_;
  const Scope scope_;
  const BString category_;
  Ref<IUnknown> workspace_;  // held so that opening a name does not open the file again
  std::vector<Entry> entries_;
  size_t position_ = 0;
};

Scope scopeOf(IDatasetName* featureDataset) {
  if (!featureDataset) throw Failure(E_POINTER);
  return {.workspaceName = ask(*featureDataset, &IDatasetName::get_WorkspaceName), .featureDataset = featureDataset};
}

Scope scopeOf(IUnknown* workspace, VARIANT_BOOL allLevels) {
  const auto name = ask(*queryOrThrow<IDataset>(workspace, E_POINTER), &IDataset::get_FullName);
  return {.workspaceName = query<IWorkspaceName>(name), .allLevels = allLevels != 0};
}

// The whole body of a method of Factory. `where` are the arguments of scopeOf.
template <class Factory, class IEnum>
HRESULT enumerate(const Kind& kind, BSTR category, IEnum** enumerator, auto... where) noexcept {
  constexpr Yields yields = std::is_same_v<IEnum, IEnumDatasetName> ? Yields::Names : Yields::Datasets;
  return produce<Factory>(enumerator,
                          [&] { return make<DatasetEnumerator, IEnum>(kind, yields, scopeOf(where...), category); });
}

}  // namespace

// The factory of a kind that exists only inside feature datasets.
template <class Self, class I, const Kind& kind>
class ContainedKindFactory : public Implements<Self, I> {
 public:
  HRESULT CreateNameEnum(IDatasetName* featureDataset, BSTR category, IEnumDatasetName** names) noexcept override {
    return enumerate<I>(kind, category, names, featureDataset);
  }
  HRESULT CreateDatasetEnum(IDatasetName* featureDataset, BSTR category, IEnumDataset** datasets) noexcept override {
    return enumerate<I>(kind, category, datasets, featureDataset);
  }
};

}  // namespace listing

class TopologyEnumFactoryImpl final
    : public listing::ContainedKindFactory<TopologyEnumFactoryImpl, ITopologyEnumFactoryImpl, listing::kTopologies> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TopologyEnumFactoryImpl, .name = u"TopologyEnumFactoryImpl"};
};

class GeometricNetworkEnumFactoryImpl final
    : public listing::ContainedKindFactory<GeometricNetworkEnumFactoryImpl, IGeometricNetworkEnumFactoryImpl,
                                           listing::kGeometricNetworks> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometricNetworkEnumFactoryImpl,
                                   .name = u"GeometricNetworkEnumFactoryImpl"};
};

class RelationshipClassEnumFactoryImpl final
    : public Implements<RelationshipClassEnumFactoryImpl, IRelationshipClassEnumFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelationshipClassEnumFactoryImpl,
                                   .name = u"RelationshipClassEnumFactoryImpl"};

  HRESULT CreateNameEnumForFeatureDataset(IDatasetName* featureDataset, BSTR category,
                                          IEnumDatasetName** names) noexcept override {
    return enumerate(category, names, featureDataset);
  }
  HRESULT CreateDatasetEnumForFeatureDataset(IDatasetName* featureDataset, BSTR category,
                                             IEnumDataset** datasets) noexcept override {
    return enumerate(category, datasets, featureDataset);
  }
  HRESULT CreateNameEnumForWorkspace(IUnknown* workspace, BSTR category, VARIANT_BOOL allLevels,
                                     IEnumDatasetName** names) noexcept override {
    return enumerate(category, names, workspace, allLevels);
  }
  HRESULT CreateDatasetEnumForWorkspace(IUnknown* workspace, BSTR category, VARIANT_BOOL allLevels,
                                        IEnumDataset** datasets) noexcept override {
    return enumerate(category, datasets, workspace, allLevels);
  }

 private:
  static HRESULT enumerate(auto... arguments) noexcept {
    return listing::enumerate<IRelationshipClassEnumFactoryImpl>(listing::kRelationshipClasses, arguments...);
  }
};

}  // namespace vorn

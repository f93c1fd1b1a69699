// The name of a stored feature class, with the names of the datasets that it belongs to.
#include <algorithm>
#include <map>

#include <vorn/class_ids.h>
#include <vorn/containers.h>

#include "core/errors.h"
#include "framework/collections/enumerators.h"
#include "names/datasets/name_services.h"
#include "names/datasets/stored_class_name.h"

namespace vorn {
namespace {

// Besides its feature dataset and its topology, a class can belong to any number of datasets of these types.
constexpr bool isExtensionParentType(int32_t type) {
  return type == vornDTNetworkDataset || type == vornDTUtilityNetwork || type == vornDTTraceNetwork;
}

}  // namespace

// Keeps three kinds of links to parents: one feature dataset, one topology, and a list for each
// extension type. AddParentName sorts a parent into one of them by its type, and GetParentNames
// reads them back through parents. Only the feature dataset affects opening: with it the class is
// found through the opened dataset, without it through the workspace. The stream carries the
// topology but not the extension parents, so those must be added again after loading.
class FdbFeatureClassName final
    : public Implements<FdbFeatureClassName, IFeatureClassName, ITopologyClassName, NameStreamed<NameSize::Unwritten>,
                        Also<IPersist, IPersistStream>, NameMetadata, NameMetadataEdit, OptionalNamePrivileges,
                        NameNativeType, Extends<StoredClassName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FeatureClassName, .name = u"FdbFeatureClassName"};
  static constexpr NameServices services{.withoutPrivileges = error::InvalidNameObject,
                                         .chainsWithoutPrivileges = true,
                                         .withoutMetadata = S_FALSE,
                                         .withoutNativeType = S_FALSE,
                                         .asksCanEditByObjectAlone = true,
                                         .nativeTypeReportsOpenFailure = true,
                                         .qualifiesName = true};
  static const StreamForm<FdbFeatureClassName> streamForm;
  FdbFeatureClassName() noexcept
      : Implements(NameTraits{.type = vornDTFeatureClass, .hasParentNames = true, .followsFeatureDataset = true}) {}

  // The out value is cleared first, so it is null on an error. An unsupported type is an error,
  // but a supported type without a parent gives an empty enumeration.
  HRESULT GetParentNames(vornDatasetType type, IEnumDatasetName** names) noexcept override {
    RETURN_IF_FAILED(clearOut(names));
    if (type != vornDTFeatureDataset && type != vornDTTopology && !isExtensionParentType(type))
      return chainError<IDatasetName2>(error::InvalidDatasetType);
    return produce(names, [&] { return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(parents(type)); });
  }
  // A feature dataset or a topology replaces the one held before, since there is room for one of
  // each. Parents of the extension types accumulate.
  HRESULT AddParentName(IDatasetName* name) noexcept override {
    if (!name) return E_INVALIDARG;
    vornDatasetType type{};
    RETURN_IF_FAILED(name->get_Type(&type));
    if (type == vornDTFeatureDataset) return put_FeatureDatasetName(name);
    if (type == vornDTTopology) return put_TopologyName(query<ITopologyName>(name).get());
    if (!isExtensionParentType(type)) return chainError<IDatasetName2>(error::InvalidDatasetType);
    return guard([&] {
      // The first parent of a type creates its list. An object that is already listed is not added
      // again, so two calls with the same object leave one entry.
      auto& known = extensionParents_[type];
      if (std::ranges::none_of(known, [&](const auto& other) { return sameObject(other.get(), name); }))
        known.emplace_back(name);
    });
  }

  // Answers from the member and does not open the class. A new name reports vornGeometryNull until
  // a type is set or loaded.
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, shapeType_); }
  HRESULT put_ShapeType(vornGeometryType type) noexcept override { return store(shapeType_, type); }
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return answer(name, featureDatasetName_); }
  HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept override { return setFeatureDatasetName(name); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, featureType_); }
  HRESULT put_FeatureType(int32_t type) noexcept override { return store(featureType_, type); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, shapeFieldName_); }
  HRESULT put_ShapeFieldName(BSTR name) noexcept override { return keep(shapeFieldName_, name); }

  HRESULT get_TopologyName(ITopologyName** name) noexcept override { return answer(name, topologyName_); }
  HRESULT put_TopologyName(ITopologyName* name) noexcept override { return store(topologyName_, name); }

 private:
  // The class is looked up where it is stored. The interfaces of an opened feature dataset are
  // tried in a fixed order, and the first one it offers decides: if the lookup there fails, the
  // error is thrown and the next interface is not tried.
  Ref<IUnknown> open() override {
    const BString name(name_);
    Ref<IFeatureClass> featureClass;
    // A class outside any feature dataset is opened directly from the workspace.
    if (!featureDatasetName_) {
      const auto workspace = queryOrThrow<IWorkspaceOpen>(openNamed(workspaceName_, E_UNEXPECTED));
      check(workspace->OpenFeatureClass(name, featureClass.out()));
      return featureClass;
    }
    const auto container = openNamed(featureDatasetName_, E_UNEXPECTED);
    if (const auto all = query<IPrivateClassContainer>(container)) {
      check(all->OpenClass(name, 0, featureClass.out()));
      return featureClass;
    }
    if (const auto listed = query<IFeatureClassContainer>(container)) {
      check(listed->get_ClassByName(name, featureClass.out()));
      return featureClass;
    }
    // The last resort, a general class container, returns an IClass, so here the result need not
    // offer IFeatureClass. A container without this interface too makes the opening fail.
    Ref<IClass> table;
    check(queryOrThrow<IClassContainer>(container)->get_ClassByName(name, table.out()));
    return table;
  }

  std::vector<Ref<IDatasetName>> parents(vornDatasetType type) {
    // Indexing adds an empty list for a type that has none yet, which is why this method cannot be
    // const. The list is copied, so the enumerator does not see parents that are added later.
    if (isExtensionParentType(type)) return extensionParents_[type];
    const auto parent = type == vornDTTopology ? query<IDatasetName>(topologyName_) : featureDatasetName_;
    // A missing parent gives an empty list, not a list with a null entry.
    if (!parent) return {};
    return {parent};
  }

  // Writes a 16-bit marker, 1 or 0, and the name only after a 1. Without a topology the marker is
  // all there is. readTopology depends on this layout.
  HRESULT writeTopology(IStream* stream) const noexcept {
    RETURN_IF_FAILED(write(stream, uint16_t{topologyName_ != nullptr}));
    return topologyName_ ? write(stream, topologyName_, true) : S_OK;
  }
  HRESULT readTopology(IStream* stream) noexcept {
    uint16_t hasTopology = 0;
    RETURN_IF_FAILED(read(stream, hasTopology));
    // Drops the topology held before, so that a marker of 0 leaves none. If the marker itself
    // cannot be read, the old one stays.
    topologyName_ = nullptr;
    return hasTopology ? read(stream, topologyName_) : S_OK;
  }

  std::u16string shapeFieldName_;
  vornGeometryType shapeType_ = vornGeometryNull;
  int32_t featureType_ = 1;
  Ref<ITopologyName> topologyName_;
  // The key is the dataset type, and AddParentName admits only the extension types.
  std::map<vornDatasetType, std::vector<Ref<IDatasetName>>> extensionParents_;  // not saved
};

// The order of the items is the layout of the stream. The topology came with version 2, so it
// stands last and is marked with since. A further item needs a higher version and a place after
// it, or older streams would be misread.
const StreamForm<FdbFeatureClassName> FdbFeatureClassName::streamForm(
    {2},
    {
        &FdbFeatureClassName::name_,
        &FdbFeatureClassName::nameString_,
        &FdbFeatureClassName::category_,
        &FdbFeatureClassName::shapeFieldName_,
        &FdbFeatureClassName::shapeType_,
        &FdbFeatureClassName::featureType_,
        {&FdbFeatureClassName::writeHolder, &FdbFeatureClassName::readHolder},
        StreamForm<FdbFeatureClassName>::Item(&FdbFeatureClassName::writeTopology, &FdbFeatureClassName::readTopology)
            .since(2),
    });

}  // namespace vorn

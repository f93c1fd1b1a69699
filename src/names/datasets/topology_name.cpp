// The name of a topology. Its name string and its dataset name are the same property.
#include <span>

#include <vorn/class_ids.h>
#include <vorn/containers.h>
#include <vorn/topologies.h>

#include "core/names/topology_tables.h"
#include "names/datasets/name_services.h"

namespace vorn {

class TopologyName final : public Implements<TopologyName, ITopologyName, ITopologyNameImpl,
                                             NameStreamed<NameSize::Measured>, Also<IPersist, IPersistStream>,
                                             NameMetadata, NameMetadataEdit, NameNativeType, Extends<FdbDatasetName>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TopologyName, .name = u"TopologyName"};
  static constexpr NameServices services{.asksCanEditByObjectAlone = true, .nativeTypeReportsOpenFailure = true};
  static const StreamForm<TopologyName> streamForm;  // the feature dataset name follows these items
  TopologyName() noexcept : Implements(NameTraits{.type = vornDTTopology}) {}

  HRESULT put_NameString(BSTR name) noexcept override { return put_Name(name); }
  HRESULT get_NameString(BSTR* name) noexcept override { return get_Name(name); }
  // Unlike other names, this one keeps its feature dataset name.
  HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept override { return store(workspaceName_, name); }

  HRESULT get_MetadataTableName(IName** name) noexcept override { return nameTable(&c_topoMetadataTables[0], name); }
  HRESULT get_MetadataTableNameByType(vornGeometryType type, IName** name) noexcept override {
    for (const TopologyTable& errors : std::span(c_topoMetadataTables).subspan(1))
      if (errors.shapeType == type) return nameTable(&errors, name);
    return nameTable(nullptr, name);
  }
  HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept override { return answer(name, featureDatasetName_); }
  HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept override { return setFeatureDatasetName(name); }

  HRESULT put_TopologyID(int32_t id) noexcept override { return store(topologyId_, id); }
  HRESULT get_TopologyID(int32_t* id) noexcept override { return answer(id, topologyId_); }
  HRESULT put_DatasetID(int32_t id) noexcept override { return store(datasetId_, id); }
  HRESULT get_DatasetID(int32_t* id) noexcept override { return answer(id, datasetId_); }

  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
    if (!stream) return E_POINTER;
    RETURN_IF_FAILED(withoutReason(streamForm.save(*this, stream)));
    return write(stream, featureDatasetName_, clearDirty);
  }
  HRESULT Load(IStream* stream) noexcept override {
    if (!stream) return E_POINTER;
    Ref<IDatasetName> featureDataset;
    RETURN_IF_FAILED(withoutReason(streamForm.load(*this, stream)));
    RETURN_IF_FAILED(withoutReason(read(stream, featureDataset)));
    if (!featureDataset) return refuse<IPersistStream>(E_FAIL, u"The stream has no feature dataset name.");
    return setFeatureDatasetName(featureDataset.get());
  }

 private:
  Ref<IUnknown> open() override {
    const BString name(name_);
    Ref<IDataset> topology;
    if (featureDatasetName_) {
      const auto featureDataset = queryOrThrow<IFeatureDataset>(openNamed(featureDatasetName_, E_UNEXPECTED));
      check(queryOrThrow<IFeatureDatasetTopologies>(featureDataset)->OpenTopology(name, topology.out()));
    } else {
      const auto workspace = queryOrThrow<IWorkspaceTopologies>(openNamed(workspaceName_, E_UNEXPECTED));
      check(workspace->OpenDataset(BString(u""), name, vornDTTopology, topology.out()));
    }
    return topology;
  }

  // The ids are not saved, so a loaded name has to ask the topology. A topology's id is also its dataset id.
  int32_t idInTableNames() {
    return datasetId_ != -1 ? datasetId_ : ask(*queryOrThrow<ITopologyIdentity>(open()), &ITopologyIdentity::get_ID);
  }

  // Makes the name of one of the topology's tables. A null table gives E_INVALIDARG.
  HRESULT nameTable(const TopologyTable* table, IName** name) noexcept {
    return produce(name, [&] {
      if (!featureDatasetName_) throw Failure(E_UNEXPECTED);
      if (!table) throw Failure(E_INVALIDARG);
      Ref<IDatasetName> made;
      check(create(CLSID_FeatureClassName, made));
      check(made->putref_WorkspaceName(ask(*featureDatasetName_, &IDatasetName::get_WorkspaceName).get()));
      check(made->put_Name(BString(table->nameFor(idInTableNames()))));
      return queryOrThrow<IName>(made);
    });
  }

  int32_t topologyId_ = -1, datasetId_ = -1;
};

const StreamForm<TopologyName> TopologyName::streamForm({1}, {&TopologyName::name_, &TopologyName::category_},
                                                        INT16_MIN);

}  // namespace vorn

// A feature dataset: feature classes with one spatial reference, and the datasets that connect them.
#pragma once

#include "storage/datasets/class_group.h"

namespace vorn::storage {

// Represents one stored row of kind kFeatureDatasets. ClassGroup supplies the handling of the
// contained classes and asks isMember which of them belong; the container interfaces added here
// reach networks, topologies, relationship classes and private classes.
class FeatureDataset final
    : public Implements<FeatureDataset, Also<IDataset, IFeatureDataset>, DatasetOfRow<IFeatureDataset>,
                        IPrivateClassContainer, INetworkContainer, ITopologyContainer, IRelationshipClassContainer,
                        IFeatureDatasetTopologies, Extends<ClassGroup>> {
 public:
  // Not creatable by clsid, because an object needs a workspace and a stored row, which the
  // constructor takes.
  static constexpr ClassInfo about{
      .clsid = Guid("3F9A61D4-8C27-4E5B-B1D0-72E4A95C0F38"), .name = u"FeatureDataset", .isCreatable = false};
  FeatureDataset(Workspace& workspace, DatasetRow row) : Implements(workspace, kFeatureDatasets, std::move(row)) {}

  // Stores a new feature dataset. `reference` may be null.
  static DatasetRow store(Connection& connection, std::u16string_view name, ISpatialReference* reference);
  // Stores a feature class in this dataset, with the dataset's spatial reference.
  Ref<IFeatureClass> addClass(TableSchema schema, IFields& fields);

  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override;
  // The keyword is accepted but has no effect on the stored class.
  HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                             BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept override;
  HRESULT get_PrivateClassNames(IEnumBSTR** names) noexcept override;
  HRESULT IsPrivateClass(BSTR name, VARIANT_BOOL* isPrivate) noexcept override;
  HRESULT OpenClass(BSTR name, int32_t options, IFeatureClass** featureClass) noexcept override;
  HRESULT get_NetworkCount(int32_t* count) noexcept override;
  HRESULT get_Network(int32_t index, IDataset** network) noexcept override;
  HRESULT get_NetworkByName(BSTR name, IDataset** network) noexcept override;
  HRESULT get_TopologyCount(int32_t* count) noexcept override;
  HRESULT get_Topology(int32_t index, IDataset** topology) noexcept override;
  HRESULT get_RelationshipClasses(IEnumRelationshipClass** classes) noexcept override;
  HRESULT OpenTopology(BSTR name, IDataset** topology) noexcept override;

 private:
  // Keeps private classes out of the group. Hosts learn of them through get_PrivateClassNames and
  // can still open them with OpenClass.
  bool isMember(const ListedClass& listed) const noexcept override { return !listed.isPrivate(); }
  // Also deletes the contents, so the tables of the contained classes go with the dataset.
  void removeRows() override;
  // Throws E_INVALIDARG for an index outside the current list of that kind.
  Ref<IDataset> openContained(const DatasetKind& kind, int32_t index);
  Ref<IDataset> openContained(const DatasetKind& kind, BSTR name);
};

}  // namespace vorn::storage

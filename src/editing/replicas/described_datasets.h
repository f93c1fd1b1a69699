// The datasets and relationship classes of a replica description: looking them up, adding and removing them.
#pragma once

#include "editing/replicas/description_entry.h"
#include "editing/replicas/relationship_class_info.h"

namespace vorn {

// Implements the methods that concern datasets. ReplicaDescription implements the others.
class DescribedDatasets : public DescriptionEntry<DescribedDatasets, IReplicaDescription4, IReplicaDescriptionImpl> {
 public:
  using Datasets = DatasetList<SharedDatasetRecord>;
  using RelationshipClasses = DatasetList<Ref<RelationshipClassInfo>>;

  // In the order of the dataset index.
  const Datasets& datasets() const noexcept { return datasets_; }

  // Adds a record to the datasets, the relationship classes or both, depending on its name. Throws on a failure.
  void append(const SharedDatasetRecord& record);
  // Removes the first relationship class with this name, but not its dataset.
  void removeRelationshipClass(std::u16string_view fullName) noexcept;
  void clearDatasets() noexcept;

  HRESULT get_DatasetCount(int32_t* count) noexcept override { return answer(count, datasets_.size()); }
  HRESULT get_DatasetName(int32_t index, IName** name) noexcept override;
  HRESULT FindDataset(IName* name, int32_t* index) noexcept override;
  HRESULT FindDatasetByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                             int32_t* index) noexcept override;
  HRESULT FindRelationshipClassInfoByParts(BSTR tableName, BSTR database, BSTR owner,
                                           IRelationshipClassInfo** info) noexcept override;
  HRESULT FindRelationshipClassInfo(IName* name, IRelationshipClassInfo** info) noexcept override;
  HRESULT get_RelationshipClassInfos(IEnumRelationshipClassInfo** infos) noexcept override;

  HRESULT PutDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                              int32_t id) noexcept override;
  HRESULT GetDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                              int32_t* id) noexcept override;
  HRESULT FindDatasetByIDAndType(int32_t id, vornDatasetType type, int32_t* index) noexcept override;
  HRESULT FindDatasetByNameAndType(BSTR name, vornDatasetType type, int32_t* index) noexcept override;
  HRESULT SetDatasetParts(int32_t index, vornDatasetType type, BSTR tableName, BSTR database,
                          BSTR owner) noexcept override;
  HRESULT SetRelationshipClassParts(BSTR name, BSTR tableName, BSTR database, BSTR owner) noexcept override;
  HRESULT SetRelationshipClassPartsByID(int32_t id, BSTR tableName, BSTR database, BSTR owner) noexcept override;
  HRESULT RemoveDatasetByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type) noexcept override;
  HRESULT RemoveDataset(int32_t index) noexcept override;
  HRESULT AddRelationshipClassInfo(IName* name, int32_t value, int32_t id) noexcept override;
  HRESULT get_HasIncludedRelationshipClass(VARIANT_BOOL* has) noexcept override;
  HRESULT putref_DatasetSelectionIDs(int32_t index, IFIDSet* ids) noexcept override;
  HRESULT AddDataset(IName* name, int32_t* index, IUnknown* parser) noexcept override;

  // clang-format off
  //                    type             name                member
  VORN_DATASET_PROPERTY(VARIANT_BOOL,    DatasetExcluded,    isExcluded)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,    DatasetIsMember,    isMember)
  VORN_DATASET_PROPERTY(int32_t,         DatasetID,          datasetId)
  VORN_DATASET_PROPERTY(VARIANT_BOOL,    DatasetFilterFlag3, filterFlag3)
  VORN_DATASET_GETTER(  vornDatasetType, DatasetType,        type)
  // clang-format on

 private:
  // Finds a dataset or a relationship class by the parts of its name. Returns null if it is absent.
  DatasetRecord* findByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type) noexcept;
  // Adds the datasets of which a dataset consists. Throws on a failure.
  void addMembers(IName* name, IUnknown* parser);

  // Returns null if the description has no relationship class with this name.
  DatasetRecord* findRelationshipClass(std::u16string_view fullName) const noexcept;

  Datasets datasets_;
  // A relationship class with a table of its own is also among the datasets, and both share the record.
  RelationshipClasses relationshipClasses_;
};

}  // namespace vorn

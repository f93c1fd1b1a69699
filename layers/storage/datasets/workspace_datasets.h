// The entries of Workspace that create, open and list the datasets other than tables.
#pragma once

#include <map>
#include <utility>

#include <vorn/dataset_creation.h>
#include <vorn/relationship_descriptions.h>
#include <vorn/topologies.h>

#include "storage/datasets/dataset_rows.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class StoredDataset;

// Also keeps track of the datasets that are open.
class WorkspaceDatasets : public WorkspaceEntry<WorkspaceDatasets, IWorkspaceDatasetCreation> {
 public:
  // Returns the dataset's existing object if it is already open. A relationship class with a table is a Table.
  Ref<IDataset> openDataset(const DatasetKind& kind, const DatasetRow& row);
  // Returns null for kTopLevel. Throws DatasetNotFound.
  Ref<IFeatureDataset> openFeatureDataset(int32_t id);
  // Stores and opens a relationship class. `container` is the id of a feature dataset, or kTopLevel.
  Ref<IRelationshipClass> addRelationshipClass(int32_t container, const RelationshipClassDefinition& definition);
  // Removes a dataset from the open datasets. A StoredDataset calls this on its final release.
  void forgetDataset(StoredDataset& dataset) noexcept;

  HRESULT CreateTopology(IFeatureDataset* container, BSTR name, int32_t classCount, IFeatureClass* const* classes,
                         IDataset** topology) noexcept override;
  HRESULT CreateGeometricNetwork(IFeatureDataset* container, BSTR name, int32_t classCount,
                                 IFeatureClass* const* classes, IDataset** network) noexcept override;
  HRESULT CreateRelationshipClass(IFeatureDataset* container, const RelationshipClassDefinition* definition,
                                  IRelationshipClass** relationshipClass) noexcept override;

 private:
  // One object for each open dataset, by type and id, because clients compare datasets by identity. The pointers
  // are non-owning: each dataset owns the workspace.
  std::map<std::pair<vornDatasetType, int32_t>, StoredDataset*> datasets_;
};

class WorkspaceDescribedDatasets : public WorkspaceEntry<WorkspaceDescribedDatasets, IWorkspaceDescribedDatasets> {
 public:
  HRESULT CreateDescribedRelationshipClass(IDataElement* description, BSTR name, int32_t featureDatasetId,
                                           const Guid& folder,
                                           IRelationshipClass** relationshipClass) noexcept override;
  HRESULT CreateDatasetName(ICatalogItem* item, IDatasetName** name) noexcept override;
};

class WorkspaceTopologies : public WorkspaceEntry<WorkspaceTopologies, IWorkspaceTopologies> {
 public:
  HRESULT OpenDataset(BSTR container, BSTR name, vornDatasetType type, IDataset** dataset) noexcept override;
};

class WorkspaceTopologyOpen : public WorkspaceEntry<WorkspaceTopologyOpen, IWorkspaceTopologyOpen> {
 public:
  HRESULT OpenTopology(BSTR name, IDataset** topology) noexcept override;
};

class WorkspaceContainedNames : public WorkspaceEntry<WorkspaceContainedNames, IWorkspaceContainedNames> {
 public:
  HRESULT GetTableDataset(BSTR name, IDataset** dataset) noexcept override;
  HRESULT DeleteSystemTable(BSTR name) noexcept override;
  HRESULT GetTableNames(IDatasetName* container, IEnumDatasetName** names) noexcept override;
  HRESULT GetFeatureClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept override;
  HRESULT GetRelationshipClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept override;
  HRESULT GetGeometricNetworkNames(IDatasetName* container, IEnumDatasetName** names) noexcept override;
};

class WorkspaceTopologyNames : public WorkspaceEntry<WorkspaceTopologyNames, IWorkspaceTopologyNames> {
 public:
  HRESULT GetTopologyNames(IDatasetName* container, IEnumDatasetName** names) noexcept override;
};

}  // namespace vorn::storage

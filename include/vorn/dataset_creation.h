// Creating the datasets that connect existing classes: topologies, geometric networks and relationship classes.
#pragma once

#include <vorn/containers.h>
#include <vorn/relationships.h>

namespace vorn {

// The pointers and strings stay with the caller. A null string counts as empty.
struct RelationshipClassDefinition {
  BSTR name = nullptr;
  IObjectClass* origin = nullptr;
  IObjectClass* destination = nullptr;
  BSTR originPrimaryKey = nullptr;  // a field of the origin
  BSTR originForeignKey = nullptr;  // the field of the destination that holds the origin's key
  BSTR forwardLabel = nullptr;
  BSTR backwardLabel = nullptr;
  int32_t cardinality = 2;   // 1: one to one, 2: one to many. 3, many to many, fails with error::NotSupported.
  int32_t notification = 1;  // 1: none, 2: forward, 3: backward, 4: both
  VARIANT_BOOL isComposite = VARIANT_FALSE;
};

// Implemented by workspaces. Each method stores the dataset and opens it; a failure creates nothing. The datasets
// record their members, but they neither check nor change any rows.
//
// All datasets and tables of a workspace share one set of names (error::DatasetExists), with the rules for table
// names (error::InvalidName). Containers and classes must belong to this workspace object (E_INVALIDARG). A member
// class cannot be deleted until the topology or network is; deleting a class also deletes its relationship classes.
struct IWorkspaceDatasetCreation : IUnknown {
  static constexpr Guid iid{"7D3C51A8-6E24-4B97-A0F3-58C1E92B4D76"};
  // The classes must be in the container, and in no topology or network yet (E_INVALIDARG). The topology's extent is
  // that of their shapes at this moment.
  virtual HRESULT CreateTopology(IFeatureDataset* container, BSTR name, int32_t classCount,
                                 IFeatureClass* const* classes, IDataset** topology) noexcept = 0;
  // Like CreateTopology. The classes must hold points or polylines.
  virtual HRESULT CreateGeometricNetwork(IFeatureDataset* container, BSTR name, int32_t classCount,
                                         IFeatureClass* const* classes, IDataset** network) noexcept = 0;
  // A null container puts the relationship class at the top level. Fails with error::FieldNotFound for an unknown
  // key, and with error::ClassNotRegistered for a table that was created with plain SQL.
  virtual HRESULT CreateRelationshipClass(IFeatureDataset* container, const RelationshipClassDefinition* definition,
                                          IRelationshipClass** relationshipClass) noexcept = 0;
};

}  // namespace vorn

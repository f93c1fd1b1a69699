// Creating the datasets that connect existing classes: topologies, geometric networks and relationship classes.
#pragma once

#include <vorn/containers.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>

namespace vorn {

// An attributed or many-to-many class gets a relationship table. Its fields are the ObjectID field RID, the two foreign
// keys and the attribute fields; those of the first three that are among the attribute fields are taken from there.
struct RelationshipClassDefinition {
  BString name{};
  Ref<IObjectClass> origin{};
  Ref<IObjectClass> destination{};
  BString originPrimaryKey{};  // a field of the origin
  BString originForeignKey{};  // the field of the destination, or of the relationship table, that holds that key
  BString forwardLabel{};
  BString backwardLabel{};
  int32_t cardinality = 2;                    // a vornRelCardinality
  int32_t notification = 1;                   // a vornRelNotification
  VARIANT_BOOL isComposite = VARIANT_FALSE;   // not for a many-to-many class
  VARIANT_BOOL isAttributed = VARIANT_FALSE;  // also implied by attribute fields
  Ref<IFields> attributeFields{};
  BString destinationPrimaryKey{};                  // a field of the destination; ignored by a simple class
  BString destinationForeignKey{};                  // the field of the relationship table that holds that key
  VARIANT_BOOL relatesAttachments = VARIANT_FALSE;  // the destination holds attachments, and is deleted with the origin
};
static_assert(sizeof(RelationshipClassDefinition) == 13 * 8);  // compiled hosts pass it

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
  // key, error::InvalidFieldType for keys that cannot be compared, error::NoOidField for a class without ObjectIDs, and
  // error::ClassNotRegistered for a table that was created with plain SQL. Key fields that lack an index get one.
  virtual HRESULT CreateRelationshipClass(IFeatureDataset* container, const RelationshipClassDefinition* definition,
                                          IRelationshipClass** relationshipClass) noexcept = 0;
};

}  // namespace vorn

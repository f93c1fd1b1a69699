// A stored relationship class. It describes how two classes are related.
#pragma once

#include <vorn/dataset_creation.h>

#include "storage/datasets/stored_dataset.h"

namespace vorn::storage {

// The columns of vorn_RelationshipClasses that never change.
struct RelationshipProperties {
  // The ends are kept as ids, not as open objects. get_OriginClass and get_DestinationClass pass
  // the id to openEnd when a client asks, so holding a relationship class does not hold its two
  // classes.
  int32_t origin, destination;  // class ids
  std::u16string originPrimaryKey, destinationPrimaryKey, originForeignKey, destinationForeignKey;
  std::u16string forwardLabel, backwardLabel;
  // Both numbers go to clients exactly as they were loaded. No code in this class interprets them
  // or checks their range.
  int32_t cardinality, notification;
  bool isComposite, isAttributed;

  // Throws DatasetNotFound.
  static RelationshipProperties load(Connection& connection, const DatasetRow& row);
};

// Serves the relationship classes that have no table of their own. WorkspaceDatasets::openDataset
// returns a Table for one whose name is that of its own table. The IDataset methods come from
// DatasetOfRow and read the row again where they need it, while the properties are read once, by
// the constructor. A rename therefore shows up in an open object, but the keys, labels and flags
// stay as they were loaded.
class RelationshipClass final
    : public Implements<RelationshipClass, IRelationshipClass, DatasetOfRow<>, Extends<StoredDataset>> {
 public:
  static constexpr ClassInfo about{.name = u"RelationshipClass"};
  // The load can throw DatasetNotFound if the row has just been deleted. openDataset records an
  // object only after its constructor has returned, so a failed load leaves no entry among the
  // open datasets.
  RelationshipClass(Workspace& workspace, const DatasetRow& row)
      : Implements(workspace, kRelationshipClasses, row),
        properties_(RelationshipProperties::load(workspace.connection(), row)) {}

  // Stores a new relationship class between two stored tables. It must run inside a Change.
  static DatasetRow store(Connection& connection, int32_t container, const RelationshipClassDefinition& definition,
                          const TableSchema& origin, const TableSchema& destination);

  // Like the other getters of keys, labels and flags, this answers from properties_ without
  // reading the database, and so still answers after the relationship class has been deleted.
  HRESULT get_OriginPrimaryKey(BSTR* name) noexcept override { return answer(name, properties_.originPrimaryKey); }
  HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept override {
    return answer(name, properties_.destinationPrimaryKey);
  }
  HRESULT get_OriginForeignKey(BSTR* name) noexcept override { return answer(name, properties_.originForeignKey); }
  HRESULT get_DestinationForeignKey(BSTR* name) noexcept override {
    return answer(name, properties_.destinationForeignKey);
  }
  // This is the same number that get_RegistrationID returns, because both answer with the id of
  // the row.
  HRESULT get_RelationshipClassID(int32_t* classId) noexcept override { return answer(classId, id()); }
  HRESULT get_OriginClass(IObjectClass** out) noexcept override { return openEnd(properties_.origin, out); }
  HRESULT get_DestinationClass(IObjectClass** out) noexcept override { return openEnd(properties_.destination, out); }
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override;
  HRESULT get_ForwardPathLabel(BSTR* label) noexcept override { return answer(label, properties_.forwardLabel); }
  HRESULT get_BackwardPathLabel(BSTR* label) noexcept override { return answer(label, properties_.backwardLabel); }
  HRESULT get_Cardinality(int32_t* value) noexcept override { return answer(value, properties_.cardinality); }
  HRESULT get_Notification(int32_t* value) noexcept override { return answer(value, properties_.notification); }
  HRESULT get_IsAttributed(VARIANT_BOOL* is) noexcept override { return answer(is, properties_.isAttributed); }
  HRESULT get_IsComposite(VARIANT_BOOL* is) noexcept override { return answer(is, properties_.isComposite); }
  // From here to EnumRelatedPairsEx the methods return E_NOTIMPL and leave their out pointers
  // unwritten. A caller must test the result before it reads such a pointer.
  HRESULT CreateRelationship(IObject*, IObject*, IRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationship(IObject*, IObject*, IRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationship(IObject*, IObject*) noexcept override { return E_NOTIMPL; }
  HRESULT GetObjectsRelatedToObject(IObject*, ISet**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationshipsForObject(IObject*, IEnumRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationshipsForObject(IObject*) noexcept override { return E_NOTIMPL; }
  HRESULT GetObjectsRelatedToObjectSet(ISet*, ISet**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRelationshipsForObjectSet(ISet*, IEnumRelationship**) noexcept override { return E_NOTIMPL; }
  HRESULT EnumRelatedPairs(ISet*, IRelClassEnumRowPairs**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRelationshipsForObjectSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT get_RelationshipRules(IEnumRule**) noexcept override { return E_NOTIMPL; }
  HRESULT AddRule(IRule*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRule(IRule*) noexcept override { return E_NOTIMPL; }
  HRESULT EnumRelatedPairsEx(ISet*, IQueryFilter*, VARIANT_BOOL, IRelClassEnumRowPairs**) noexcept override {
    return E_NOTIMPL;
  }

 private:
  // Shared by the getters of both ends. It is noexcept, so a class that cannot be opened has to be
  // reported through the HRESULT.
  HRESULT openEnd(int32_t classId, IObjectClass** objectClass) noexcept;

  // Const, because the getters return it without reading it again. A property that can change
  // after creation does not belong here.
  const RelationshipProperties properties_;
};

// Opens the relationship classes in which a class has a role: 1 for either end, 2 for the origin, 3 for the
// destination. Throws E_INVALIDARG for any other role.
Ref<IEnumRelationshipClass> relationshipClassesOf(Workspace& workspace, int32_t classId, int32_t role);

}  // namespace vorn::storage

// Relationship classes, which relate the rows of one class to those of another.
//
// IWorkspaceDatasetCreation (dataset_creation.h) creates one in a workspace, and IMemoryRelationshipClassFactory
// (memory_relationships.h) creates one that is not stored.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IArray;
struct ICursor;
struct IEnumRule;
struct IFeatureDataset;
struct IFIDSet;
struct IObject;
struct IObjectClass;
struct IQueryFilter;
struct IRelationshipClass;
struct IRow;
struct IRule;
struct ISet;

enum vornRelCardinality : int32_t {
  vornRelCardinalityOneToOne = 1,
  vornRelCardinalityOneToMany = 2,
  vornRelCardinalityManyToMany = 3,
};
// The direction in which related objects are notified of changes. Forward is from origin to destination.
enum vornRelNotification : int32_t {
  vornRelNotificationNone = 1,
  vornRelNotificationForward = 2,
  vornRelNotificationBackward = 3,
  vornRelNotificationBoth = 4,
};
// The end of a relationship at which a class or an object stands.
enum vornRelRole : int32_t {
  vornRelRoleAny = 1,
  vornRelRoleOrigin = 2,
  vornRelRoleDestination = 3,
};

// One link between an origin object and a destination object. A null out pointer gives E_FAIL.
struct IRelationship : IUnknown {
  static constexpr Guid iid{"22B00696-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept = 0;
  virtual HRESULT get_OriginObject(IObject** origin) noexcept = 0;
  virtual HRESULT get_DestinationObject(IObject** destination) noexcept = 0;
};

struct IEnumRelationship : IUnknown {
  static constexpr Guid iid{"22B00695-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT Next(IRelationship** relationship) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;                             // searches again
};

// Pairs of a source row and a row related to it, grouped by source in the order of the sources. They are read ahead, so
// a row that is changed or deleted meanwhile may still be returned as it was. Pairs with the same related row return
// the same row object, with its blobs at their start.
struct IRelClassEnumRowPairs : IUnknown {
  static constexpr Guid iid{"A53A808E-13C4-11D3-A0DE-0000F8775BF9"};
  virtual HRESULT Next(IRow** source, IRow** related) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// A simple relationship class relates rows by a foreign key in the destination class. An attributed or many-to-many
// class keeps one row for each relationship in a table of its own, and is that ITable too.
//
// Methods that take objects accept those of either end, and follow the relationship to the other end. All objects of
// one call must be of one class. A class that is related to itself is followed from origin to destination.
//
// Keys are taken from the given objects, so an outdated object leads to the rows that it was related to. The methods
// that get or delete relationships, however, use the foreign key that is stored for a destination.
//
// DELETING A ROW has these effects through stored relationship classes:
//
//   the origin of a composite class   its destinations are deleted, with the same effects in turn
//   the origin of another simple one  the foreign key of its destinations becomes null
//   either end, with a table          its rows in the relationship table are deleted
//
// - The deletion and its effects are one atomic change, which an abort or an undo takes back as a whole.
// - A key that a remaining row of the same class has too keeps its destinations and its relationship rows.
// - If a remaining row's foreign key must become null but is not nullable, the deletion fails with
//   error::FieldNotNullable. Delete that row first, or relate it to another origin.
// - The affected tables fire their events afterwards, a relationship table only IRowDeletionEvents, because its rows
//   are not objects. Row objects that were read earlier are not updated.
// - Deleting a destination of a composite class, or a row of a relationship table, succeeds even if the row is gone
//   already. So a client can delete an origin and its parts in any order.
// - Every method that deletes rows does this, including the cursors of IStoredClassImpl, which are silent only about
//   their own row. IWorkspace::ExecuteSQL does not. Nor does changing a key affect the rows that held the old value.
// - In a folder workspace that is being edited, the effects are edits too, of the rows that clients see then. Rows
//   that other clients relate to a deleted one before the session is saved keep its key; IValidation finds parts
//   without an origin.
// - A session of a single table (CLSID_EditSession) has these effects when it is saved, on the rows as they are stored
//   then: first save the session in which destinations were moved to other origins. A new row that is deleted before
//   its session is saved has no effects on its related rows.
// - A new row that is undone, aborted or discarded has no effects. Rows that hold its key keep it, because they may
//   have held it before.
//
// UPDATING A ROW notifies the related objects through IRelatedObjectEvents, in the direction that get_Notification
// gives. ITableWrite::MoveSet and RotateSet call OnRelatedSetMoved and OnRelatedSetRotated, on one related object for
// all of them. IRow::Store, the other methods of ITableWrite and UpdateSearchedRows call OnRelatedChanged on each.
//
// - What the objects store in response is part of the same atomic change, and a failure cancels all of it.
// - A row that has been written in the course of one change is not notified, and notifies its related objects only
//   once. More than 200 nested responses fail.
// - Inserts, the keys that a deletion clears, and the cursors of IStoredClassImpl notify no related object.
struct IRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00693-8895-11D2-8A0D-006097AFF44E"};
  // The key field of the origin class.
  virtual HRESULT get_OriginPrimaryKey(BSTR* name) noexcept = 0;
  // The key field of the destination class; empty in a simple class.
  virtual HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept = 0;
  // The field that holds the origin's key: in the destination class, or in the relationship table.
  virtual HRESULT get_OriginForeignKey(BSTR* name) noexcept = 0;
  // The field of the relationship table that holds the destination's key; empty in a simple class.
  virtual HRESULT get_DestinationForeignKey(BSTR* name) noexcept = 0;
  virtual HRESULT get_RelationshipClassID(int32_t* id) noexcept = 0;  // -1 unless the class is stored
  virtual HRESULT get_OriginClass(IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_DestinationClass(IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT get_ForwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_BackwardPathLabel(BSTR* label) noexcept = 0;
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;    // a vornRelCardinality
  virtual HRESULT get_Notification(int32_t* notification) noexcept = 0;  // a vornRelNotification
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
  virtual HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept = 0;  // destinations are parts of their origin

  // Relates two objects and stores the change. A destination that holds the key is stored with all its unsaved values.
  // `relationship` may be null. Fails with error::RowNotFound if either object has been deleted; one that is new may be
  // stored later.
  virtual HRESULT CreateRelationship(IObject* origin, IObject* destination, IRelationship** relationship) noexcept = 0;
  // Returns S_FALSE and null if the objects are not related.
  virtual HRESULT GetRelationship(IObject* origin, IObject* destination, IRelationship** relationship) noexcept = 0;
  // Removes the link between two objects, and deletes neither. Returns S_FALSE if they are not related.
  virtual HRESULT DeleteRelationship(IObject* origin, IObject* destination) noexcept = 0;

  // Returns an empty set if nothing is related, or if the object's key is null.
  virtual HRESULT GetObjectsRelatedToObject(IObject* object, ISet** related) noexcept = 0;
  virtual HRESULT GetRelationshipsForObject(IObject* object, IEnumRelationship** relationships) noexcept = 0;
  // Removes the object's links, and deletes no object.
  virtual HRESULT DeleteRelationshipsForObject(IObject* object) noexcept = 0;

  // Returns each related row once.
  virtual HRESULT GetObjectsRelatedToObjectSet(ISet* objects, ISet** related) noexcept = 0;
  virtual HRESULT GetRelationshipsForObjectSet(ISet* objects, IEnumRelationship** relationships) noexcept = 0;
  // The set must not be empty.
  virtual HRESULT EnumRelatedPairs(ISet* sources, IRelClassEnumRowPairs** pairs) noexcept = 0;
  virtual HRESULT DeleteRelationshipsForObjectSet(ISet* objects) noexcept = 0;

  virtual HRESULT get_RelationshipRules(IEnumRule** rules) noexcept = 0;
  // Stores a copy of an IRelationshipRule, and sets its id unless another relationship class has returned the object.
  virtual HRESULT AddRule(IRule* rule) noexcept = 0;
  // Deletes the stored rule that has this rule's id. An id from another relationship class gives E_INVALIDARG.
  virtual HRESULT DeleteRule(IRule* rule) noexcept = 0;

  // Like EnumRelatedPairs. `filter` may be null; it restricts and orders the related rows, and gains the key field in
  // its sub-fields. Its FID set is ignored. Unless `allRelated`, each source yields only its first related row.
  virtual HRESULT EnumRelatedPairsEx(ISet* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                                     IRelClassEnumRowPairs** pairs) noexcept = 0;
};

struct IRelationshipClass2 : IRelationshipClass {
  static constexpr Guid iid{"C9C39723-40B6-454F-A7FF-A25491C72256"};
  // Like EnumRelatedPairsEx, for sources in an array.
  virtual HRESULT EnumRelatedPairsEx2(IArray* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                                      IRelClassEnumRowPairs** pairs) noexcept = 0;
};

struct IRelationshipClass3 : IRelationshipClass2 {
  static constexpr Guid iid{"79CE2129-71DB-422A-87D8-B6A3807B2062"};
  // True if the destination is the origin's attachment table.
  virtual HRESULT get_RelatesAttachments(VARIANT_BOOL* relatesAttachments) noexcept = 0;
};

struct IRelationshipClass4 : IRelationshipClass3 {
  static constexpr Guid iid{"C5919E1A-042C-49AD-BB89-0F12376C5A4C"};
  // The code, from 1 (the default) to 7, that decides which pieces of a split origin keep its relationships.
  virtual HRESULT get_SplitPolicy(int32_t* policy) noexcept = 0;
  virtual HRESULT put_SplitPolicy(int32_t policy) noexcept = 0;
};

struct IRelationshipClassObjectIds : IUnknown {
  static constexpr Guid iid{"8AA4E524-7115-46CD-8EA0-77F89405BC2A"};
  // Searches the rows that are related to the objects with these ids. `role` is the end at which those objects stand:
  // origin or destination. Empty sub-fields mean all fields.
  virtual HRESULT QueryRelatedUsingObjectIDs(IFIDSet* objectIds, vornRelRole role, BSTR subFields,
                                             VARIANT_BOOL recycling, ICursor** related) noexcept = 0;
};

struct IEnumRelationshipClass : IUnknown {
  static constexpr Guid iid{"22B00697-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT Next(IRelationshipClass** relationshipClass) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn

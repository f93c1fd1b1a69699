// The objects that a workspace builds its stored relationship classes from, and what they require of the workspace.
#pragma once

#include <vorn/dataset_registration.h>
#include <vorn/relationships.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IVariantArray;

// --- Implemented by the workspace ------------------------------------------------------------------

// Implemented by a stored relationship class. A relationship row is the row that holds the foreign key: the
// destination row in a simple class, and a row of the relationship table otherwise.
struct IRelationshipClassImpl : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"77B01B81-963F-11D2-8916-0000F877762D"};
  // Returns two strings that identify the ends of a relationship row. Only the next two methods interpret them.
  virtual HRESULT GetRelationshipKeys(IRow* row, BSTR* originKey, BSTR* destinationKey) noexcept = 0;
  // With a null key, `relationship` is a row of the relationship table and supplies the key itself.
  virtual HRESULT GetOriginObject(IRelationship* relationship, BSTR key, IObject** origin) noexcept = 0;
  virtual HRESULT GetDestinationObject(IRelationship* relationship, BSTR key, IObject** destination) noexcept = 0;
  // Searches the relationship rows of one object, or of a set of objects.
  virtual HRESULT OpenRelationshipCursor(IObject* object, ICursor** rows) noexcept = 0;
  virtual HRESULT OpenRelationshipCursorEx(ISet* objects, ICursor** rows) noexcept = 0;
};

// Implemented by a relationship class that has a relationship table.
struct IAttributedRelationshipClassImpl : IUnknown {
  static constexpr Guid iid{"A6651881-F355-11D4-9FEF-00C04F6BDF0C"};
  // Returns the names and the indexes of the two foreign keys. Each out pointer may be null.
  virtual HRESULT GetForeignKeyFields(BSTR* originName, BSTR* destinationName, int32_t* originIndex,
                                      int32_t* destinationIndex) noexcept = 0;
};

struct SearchByObjectIds : IUnknown {
  virtual HRESULT SearchRelated(IFIDSet* objectIds, vornRelRole role, VARIANT_BOOL recycling,
                                ICursor** related) noexcept = 0;
};
struct SearchByIdSet : Unused<SearchByObjectIds, 4, 8> {
  // Like SearchRelated, for any kind of id set that a query filter accepts.
  virtual HRESULT SearchRelatedToIdSet(IUnknown* idSet, vornRelRole role, VARIANT_BOOL recycling,
                                       ICursor** related) noexcept = 0;
};
// Implemented by a stored relationship class. `role` is the end at which the given objects stand, and each cursor
// returns the related rows of the other end once.
struct IRelatedRowSearch : Unused<SearchByIdSet, 10, 10> {
  static constexpr Guid iid{"A01CCFF4-ADAD-42BE-9014-64DF5774FAA4"};
  // The objects are given by the values of their key field. `filter` may be null.
  virtual HRESULT SearchRelatedToKeys(IVariantArray* keys, vornRelRole role, IQueryFilter* filter,
                                      VARIANT_BOOL recycling, ICursor** related) noexcept = 0;
};

// Implemented by a stored table. The role is origin or destination, and the classes are in order of creation.
struct IObjectClassRelationshipsImpl : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"5F507651-8FA6-11D2-8911-0000F877762D"};
  virtual HRESULT GetRelationshipClassCount(int32_t role, int32_t* count) noexcept = 0;
  virtual HRESULT GetRelationshipClass(int32_t role, int32_t index,
                                       IRelationshipClass** relationshipClass) noexcept = 0;
};

// --- Relationship objects --------------------------------------------------------------------------

struct ISimpleRelationshipImpl : IUnknown {
  static constexpr Guid iid{"A07E9CB4-9A95-11D2-891A-0000F877762D"};
  // The class must implement IRelationshipClassImpl. The row is not kept.
  virtual HRESULT Init(IRelationshipClass* relationshipClass, IRow* row) noexcept = 0;
};

// Marks a relationship that holds its two objects, instead of looking them up.
struct IDirectRelationship : IUnknown {
  static constexpr Guid iid{"CA81B4F3-C3D0-4106-BA04-320DBE661E60"};
};
struct IDirectRelationshipImpl : IUnknown {
  static constexpr Guid iid{"9CB922F1-95C9-4346-A242-9E60DAB9610F"};
  // Each argument may be null.
  virtual HRESULT Init(IRelationshipClass* relationshipClass, IObject* origin, IObject* destination) noexcept = 0;
};

// A value that the creator of a relationship object attaches to it: the foreign key as it was before the change.
struct ISimpleRelationshipChanges : IUnknown {
  static constexpr Guid iid{"1438A5CC-BDEF-411A-A201-FE5E7C493A00"};
  virtual HRESULT get_ChangeValue(VARIANT* value) noexcept = 0;
};
struct ISimpleRelationshipChangesImpl : IUnknown {
  static constexpr Guid iid{"8E43525A-002A-4B19-A1E2-A5FD191E3E6D"};
  virtual HRESULT put_ChangeValue(VARIANT value) noexcept = 0;
};

// Implemented by the rows of a relationship table.
struct IRelationshipRowImpl : IUnknown {
  static constexpr Guid iid{"3465344C-75B7-415C-8C22-78DEF76F4D49"};
  // Sets a foreign key, even in a stored row, where put_Value fails with error::ForeignKeyFixed. Fails with
  // error::InvalidForeignKey for null or for another field.
  virtual HRESULT SetForeignKey(int32_t index, VARIANT value) noexcept = 0;
};

// --- Enumerators -----------------------------------------------------------------------------------

// Makes enumerators over the cursors of IRelationshipClassImpl.
struct IRelationshipEnumFactoryImpl : IUnknown {
  static constexpr Guid iid{"C480EB1A-DBCC-48F0-BD4F-782B46BA169A"};
  virtual HRESULT CreateSimpleEnum(IRelationshipClass* relationshipClass, IObject* object,
                                   IEnumRelationship** relationships) noexcept = 0;
  virtual HRESULT CreateSimpleEnumEx(IRelationshipClass* relationshipClass, ISet* objects,
                                     IEnumRelationship** relationships) noexcept = 0;
  virtual HRESULT CreateAttributedEnum(IRelationshipClass* relationshipClass, IObject* object,
                                       IEnumRelationship** relationships) noexcept = 0;
  virtual HRESULT CreateAttributedEnumEx(IRelationshipClass* relationshipClass, ISet* objects,
                                         IEnumRelationship** relationships) noexcept = 0;
};

// Makes enumerators over IObjectClassRelationshipsImpl. They also implement IEnumDataset. An enumerator lists the
// classes that existed when it was made, except those that are hidden when it reaches them.
struct IObjectClassRelationshipEnumFactoryImpl : IUnknown {
  static constexpr Guid iid{"1319C605-5908-4889-92BF-BAB33AE1B9C1"};
  virtual HRESULT CreateByRole(IObjectClass* objectClass, int32_t role, IEnumRelationshipClass** classes) noexcept = 0;
  // Lists the origin role first. A class that is related to itself appears twice.
  virtual HRESULT CreateAll(IObjectClass* objectClass, IEnumRelationshipClass** classes) noexcept = 0;
};

}  // namespace vorn

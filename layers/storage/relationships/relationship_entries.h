// The interfaces of a stored relationship class, with their methods. RelationshipClass and Table both put these
// classes in their interface lists, and override `relation` to supply the state.
#pragma once

#include <vorn/relationship_internals.h>

namespace vorn::storage {

// A forward declaration is enough here because the entries just return a reference to the type.
// Code that uses its members needs storage/relationships/relation.h.
class Relation;

// Adds one pure virtual to the interface `I`, so that a method body can be written once and reach
// its state the same way in both implementing classes. The four method classes derive from four
// different instantiations, so an object that combines them has four separate `relation` virtuals.
// One `relation` in the final class has the matching signature and overrides them together.
template <class I>
class RelationshipEntry : public I {
 protected:
  // The result is a reference, so there is no way to report a missing state: an implementer must
  // have its Relation before a client can call these methods.
  virtual Relation& relation() noexcept = 0;
};

// The methods are noexcept, so an exception that leaves one of them ends the process. Failures
// have to be turned into an HRESULT inside the body.
class RelationshipMethods : public RelationshipEntry<IRelationshipClass4> {
 public:
  HRESULT get_OriginPrimaryKey(BSTR* name) noexcept override;
  HRESULT get_DestinationPrimaryKey(BSTR* name) noexcept override;
  HRESULT get_OriginForeignKey(BSTR* name) noexcept override;
  HRESULT get_DestinationForeignKey(BSTR* name) noexcept override;
  HRESULT get_RelationshipClassID(int32_t* id) noexcept override;
  HRESULT get_OriginClass(IObjectClass** objectClass) noexcept override;
  HRESULT get_DestinationClass(IObjectClass** objectClass) noexcept override;
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override;
  HRESULT get_ForwardPathLabel(BSTR* label) noexcept override;
  HRESULT get_BackwardPathLabel(BSTR* label) noexcept override;
  HRESULT get_Cardinality(int32_t* cardinality) noexcept override;
  HRESULT get_Notification(int32_t* notification) noexcept override;
  // False does not mean that the class has no table. A many-to-many class stores its relationships
  // as rows even when it is not attributed; see RelationshipProperties::hasTable.
  HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept override;
  HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept override;
  HRESULT CreateRelationship(IObject* origin, IObject* destination, IRelationship** relationship) noexcept override;
  HRESULT GetRelationship(IObject* origin, IObject* destination, IRelationship** relationship) noexcept override;
  HRESULT DeleteRelationship(IObject* origin, IObject* destination) noexcept override;
  HRESULT GetObjectsRelatedToObject(IObject* object, ISet** related) noexcept override;
  HRESULT GetRelationshipsForObject(IObject* object, IEnumRelationship** relationships) noexcept override;
  HRESULT DeleteRelationshipsForObject(IObject* object) noexcept override;
  HRESULT GetObjectsRelatedToObjectSet(ISet* objects, ISet** related) noexcept override;
  HRESULT GetRelationshipsForObjectSet(ISet* objects, IEnumRelationship** relationships) noexcept override;
  HRESULT EnumRelatedPairs(ISet* sources, IRelClassEnumRowPairs** pairs) noexcept override;
  HRESULT DeleteRelationshipsForObjectSet(ISet* objects) noexcept override;
  HRESULT get_RelationshipRules(IEnumRule** rules) noexcept override;
  // The parameter is the general IRule, while addRelationshipRule takes an IRelationshipRule, so
  // passing one on to the other requires a query for that interface.
  HRESULT AddRule(IRule* rule) noexcept override;
  HRESULT DeleteRule(IRule* rule) noexcept override;
  HRESULT EnumRelatedPairsEx(ISet* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                             IRelClassEnumRowPairs** pairs) noexcept override;
  HRESULT EnumRelatedPairsEx2(IArray* sources, IQueryFilter* filter, VARIANT_BOOL allRelated,
                              IRelClassEnumRowPairs** pairs) noexcept override;
  HRESULT get_RelatesAttachments(VARIANT_BOOL* relatesAttachments) noexcept override;
  // Unlike the keys, labels and cardinality, the policy is no member of RelationshipProperties, so
  // it cannot be answered from there.
  HRESULT get_SplitPolicy(int32_t* policy) noexcept override;
  HRESULT put_SplitPolicy(int32_t policy) noexcept override;
};

// The keys of a relationship are the ObjectIDs of its ends in decimal, or empty for an end that does not exist.
class RelationshipRowMethods : public RelationshipEntry<IRelationshipClassImpl> {
 public:
  // A row whose origin has ObjectID 42 and whose destination does not exist gives "42" and an
  // empty string.
  HRESULT GetRelationshipKeys(IRow* row, BSTR* originKey, BSTR* destinationKey) noexcept override;
  HRESULT GetOriginObject(IRelationship* relationship, BSTR key, IObject** origin) noexcept override;
  HRESULT GetDestinationObject(IRelationship* relationship, BSTR key, IObject** destination) noexcept override;
  HRESULT OpenRelationshipCursor(IObject* object, ICursor** rows) noexcept override;
  HRESULT OpenRelationshipCursorEx(ISet* objects, ICursor** rows) noexcept override;
};

class RelatedRowSearchMethods : public RelationshipEntry<IRelatedRowSearch> {
 public:
  HRESULT SearchRelated(IFIDSet* objectIds, vornRelRole role, VARIANT_BOOL recycling,
                        ICursor** related) noexcept override;
  // The set arrives as a plain IUnknown, so its actual interface must be queried before ids can be
  // read from it.
  HRESULT SearchRelatedToIdSet(IUnknown* idSet, vornRelRole role, VARIANT_BOOL recycling,
                               ICursor** related) noexcept override;
  HRESULT SearchRelatedToKeys(IVariantArray* keys, vornRelRole role, IQueryFilter* filter, VARIANT_BOOL recycling,
                              ICursor** related) noexcept override;
};

class RelatedObjectIdMethods : public RelationshipEntry<IRelationshipClassObjectIds> {
 public:
  HRESULT QueryRelatedUsingObjectIDs(IFIDSet* objectIds, vornRelRole role, BSTR subFields, VARIANT_BOOL recycling,
                                     ICursor** related) noexcept override;
};

}  // namespace vorn::storage

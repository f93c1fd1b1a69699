// The relationships of a class that has no relationship table.
#include "platform/component.h"
#include "relationships/objects/end_lookup.h"

namespace vorn {

// Holds the keys of its two ends, and looks the objects up each time they are asked for.
class SimpleRelationship final : public Implements<SimpleRelationship, IRelationship, ISimpleRelationshipImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SimpleRelationship, .name = u"SimpleRelationship"};

  // Has to come before the getters: until it sets class_, get_RelationshipClass gives E_FAIL, and
  // so do both ends through findEnd. The row is read here for its keys and is not kept.
  HRESULT Init(IRelationshipClass* relationshipClass, IRow* row) noexcept override {
    class_ = relationshipClass;
    // Clears the keys of an earlier Init, so that a failure below does not leave them beside the
    // new class.
    originKey_ = destinationKey_ = {};
    const auto keys = query<IRelationshipClassImpl>(class_);
    return keys ? withoutReason(keys->GetRelationshipKeys(row, originKey_.out(), destinationKey_.out())) : E_FAIL;
  }

  HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept override {
    // The condition covers both parts: S_OK needs a successful answer and a class that is set.
    return succeeded(answer(relationshipClass, class_)) && class_ ? S_OK : E_FAIL;
  }
  HRESULT get_OriginObject(IObject** origin) noexcept override {
    // findEnd calls get_RelationshipClass on this object and then the given method with the key,
    // so the two getters differ just in method and key.
    return findEnd(*this, &IRelationshipClassImpl::GetOriginObject, originKey_, origin);
  }
  HRESULT get_DestinationObject(IObject** destination) noexcept override {
    return findEnd(*this, &IRelationshipClassImpl::GetDestinationObject, destinationKey_, destination);
  }

 private:
  Ref<IRelationshipClass> class_;
  BString originKey_, destinationKey_;
};

// Holds the two objects themselves.
class SimpleDirectRelationship final
    : public Implements<SimpleDirectRelationship, IRelationship, IDirectRelationship, IDirectRelationshipImpl,
                        ISimpleRelationshipChanges, ISimpleRelationshipChangesImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SimpleDirectRelationship, .name = u"SimpleDirectRelationship"};

  // Takes its arguments as they come, with no look at whether they are null or belong to the
  // class, so S_OK says nothing about them.
  HRESULT Init(IRelationshipClass* relationshipClass, IObject* origin, IObject* destination) noexcept override {
    class_ = relationshipClass;
    origin_ = origin;
    destination_ = destination;
    return S_OK;
  }

  // A null out pointer gives E_FAIL here and in the two getters below, in place of the result of
  // answer.
  HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept override {
    return relationshipClass ? answer(relationshipClass, class_) : E_FAIL;
  }
  HRESULT get_OriginObject(IObject** origin) noexcept override { return origin ? answer(origin, origin_) : E_FAIL; }
  HRESULT get_DestinationObject(IObject** destination) noexcept override {
    return destination ? answer(destination, destination_) : E_FAIL;
  }

  HRESULT get_ChangeValue(VARIANT* value) noexcept override { return answer(value, changeValue_); }
  // VariantCopy duplicates a string and adds a reference to an object, so the caller still owns
  // its value and has to clear it.
  HRESULT put_ChangeValue(VARIANT value) noexcept override { return VariantCopy(changeValue_.out(), &value); }

 private:
  Ref<IRelationshipClass> class_;
  Ref<IObject> origin_, destination_;
  Variant changeValue_;
};

}  // namespace vorn

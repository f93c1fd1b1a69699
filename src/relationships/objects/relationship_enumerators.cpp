// Enumerates the relationships of one object or of a set of objects.
#include <vorn/collections.h>
#include <vorn/relationship_internals.h>
#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Turns each row of the relationship class's cursor into a relationship.
class RelationshipEnumerator final : public Implements<RelationshipEnumerator, IEnumRelationship> {
 public:
  static constexpr ClassInfo about{.name = u"RelationshipEnumImpl"};
  // Decides in Next whether a row is itself the relationship, and in Reset how a failure is
  // reported.
  enum class Kind { Simple, Attributed };

  // One of `object` and `objects` is null.
  RelationshipEnumerator(Kind kind, IRelationshipClass* relationshipClass, IObject* object, ISet* objects)
      : kind_(kind), class_(relationshipClass), object_(object), objects_(objects) {}

  HRESULT Next(IRelationship** relationship) noexcept override {
    RETURN_IF_FAILED(clearOut(relationship));
    // Without a cursor there is nothing to return. Reset opens it, and the factory calls Reset
    // before it hands the enumerator out.
    if (!rows_) return S_FALSE;
    Ref<IRow> row;
    // The comparison with S_OK also catches S_FALSE at the end of the cursor, which
    // RETURN_IF_FAILED would let through with a null row.
    if (const HRESULT next = rows_->NextRow(row.out()); next != S_OK) return next;
    // Here the row object is itself the relationship, so asking it for the other interface is
    // enough.
    if (kind_ == Kind::Attributed) return answer(relationship, query<IRelationship>(row));
    Ref<ISimpleRelationshipImpl> simple;
    // A simple relationship is a new object for each row. Init takes the keys of both ends from
    // the row.
    RETURN_IF_FAILED(create(CLSID_SimpleRelationship, simple));
    RETURN_IF_FAILED(simple->Init(class_.get(), row.get()));
    return answer(relationship, query<IRelationship>(simple));
  }

  // Opens a new cursor, so the enumeration starts over with a fresh search.
  HRESULT Reset() noexcept override {
    if (!object_ && !objects_) return E_POINTER;
    const auto source = query<IRelationshipClassImpl>(class_);
    if (!source) return E_NOINTERFACE;
    // A single object takes precedence; the set is used only when object_ is null.
    const HRESULT opened = object_ ? source->OpenRelationshipCursor(object_.get(), rows_.out())
                                   : source->OpenRelationshipCursorEx(objects_.get(), rows_.out());
    // Only the enumerators of simple relationships return the reason of a failure.
    return kind_ == Kind::Attributed || succeeded(opened) ? withoutReason(opened) : opened;
  }

 private:
  const Kind kind_;
  // The class and the object or set are kept because Reset needs them to open the cursor again.
  const Ref<IRelationshipClass> class_;
  const Ref<IObject> object_;
  const Ref<ISet> objects_;
  Ref<ICursor> rows_;
};

}  // namespace

class RelationshipEnumFactoryImpl final : public Implements<RelationshipEnumFactoryImpl, IRelationshipEnumFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RelationshipEnumFactoryImpl, .name = u"RelationshipEnumFactoryImpl"};

  HRESULT CreateSimpleEnum(IRelationshipClass* owner, IObject* object, IEnumRelationship** out) noexcept override {
    return open(Kind::Simple, owner, object, nullptr, out);
  }
  HRESULT CreateSimpleEnumEx(IRelationshipClass* owner, ISet* objects, IEnumRelationship** out) noexcept override {
    return open(Kind::Simple, owner, nullptr, objects, out);
  }
  HRESULT CreateAttributedEnum(IRelationshipClass* owner, IObject* object, IEnumRelationship** out) noexcept override {
    return open(Kind::Attributed, owner, object, nullptr, out);
  }
  HRESULT CreateAttributedEnumEx(IRelationshipClass* owner, ISet* objects, IEnumRelationship** out) noexcept override {
    return open(Kind::Attributed, owner, nullptr, objects, out);
  }

 private:
  using Kind = RelationshipEnumerator::Kind;

  // The four Create methods differ only in the kind and in which of object and objects is null. A
  // caller who passes null for the other one leaves both null, and Reset then gives E_POINTER.
  static HRESULT open(Kind kind, IRelationshipClass* owner, IObject* object, ISet* objects,
                      IEnumRelationship** out) noexcept {
    return produce(out, [&] {
      auto relationships = make<RelationshipEnumerator, IEnumRelationship>(kind, owner, object, objects);
      // Throws on a failure, so the caller learns of it at the creation and not at the first Next.
      check(relationships->Reset());
      return relationships;
    });
  }
};

}  // namespace vorn

// Enumerates the relationship classes in which an object class takes part.
#include <vorn/relationship_internals.h>
#include <vorn/tables.h>

#include "names/enumerators/aggregate_enumerator.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Implements IEnumDataset::Next over the class's IEnumRelationshipClass. At the end it returns S_OK and null.
struct ClassesAsDatasets {
  using Interface = IEnumDataset;
  // Self is the complete enumerator, so this one Next serves both RelationshipsByRoleEnumImpl and
  // AllRelationshipsEnumImpl.
  template <class Self>
  struct Body : Face<Self, IEnumDataset> {
    HRESULT Next(IDataset** dataset) noexcept override {
      RETURN_IF_FAILED(clearOut(dataset));
      // The cast is needed to reach the other Next, which takes an IRelationshipClass**. Both
      // methods move the same position, so a caller who mixes them gets a class from one or the
      // other, not from both.
      IEnumRelationshipClass& classes = static_cast<Self&>(*this);
      Ref<IRelationshipClass> next;
      // S_FALSE is a success code and passes this check with next still null, which is how the end
      // turns into S_OK and null.
      RETURN_IF_FAILED(classes.Next(next.out()));
      return answer(dataset, query<IDataset>(next));
    }
  };
};

class RelationshipsByRoleEnumImpl final
    : public Implements<RelationshipsByRoleEnumImpl, IEnumRelationshipClass, ClassesAsDatasets> {
 public:
  static constexpr ClassInfo about{.name = u"RelationshipsByRoleEnumImpl"};

  // The classes are read at once, because deleting one of them changes the indexes of the others.
  RelationshipsByRoleEnumImpl(IObjectClass* objectClass, int32_t role) {
    const auto source = queryOrThrow<IObjectClassRelationshipsImpl>(objectClass);
    int32_t count = 0;
    check(source->GetRelationshipClassCount(role, &count));
    for (int32_t index = 0; index < count; ++index) {
      Entry& entry = entries_.emplace_back();
      // A failure to open one class is stored, not thrown, so the others can still be enumerated.
      // With three classes of which the second fails, Next gives the first, then the error, then
      // the third.
      entry.result = source->GetRelationshipClass(role, index, entry.opened.out());
    }
  }

  HRESULT Next(IRelationshipClass** relationshipClass) noexcept override {
    RETURN_IF_FAILED(clearOut(relationshipClass));
    while (position_ < entries_.size()) {
      // The position moves before the result is looked at; otherwise a failed entry would be
      // returned again and again, and the later ones would not be reached.
      const Entry& next = entries_[position_++];
      RETURN_IF_FAILED(next.result);
      VARIANT_BOOL isHidden = VARIANT_FALSE;
      // Visibility is asked during the enumeration and not when the list is read, so a change in
      // between counts. A class without IDatasetRegistration is taken as visible.
      if (const auto registration = query<IDatasetRegistration>(next.opened))
        RETURN_IF_FAILED(registration->get_IsHidden(&isHidden));
      if (!isHidden) return answer(relationshipClass, next.opened);
    }
    return S_FALSE;
  }
  // Starts the same list again; classes created since the construction appear only in a new
  // enumerator.
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }

 private:
  struct Entry {
    HRESULT result;  // of opening the class
    Ref<IRelationshipClass> opened;
  };
  std::vector<Entry> entries_;
  size_t position_ = 0;
};

class AllRelationshipsEnumImpl final
    : public AggregateEnumerator<AllRelationshipsEnumImpl, IEnumRelationshipClass, ClassesAsDatasets> {
 public:
  static constexpr ClassInfo about{.name = u"AllRelationshipsEnumImpl"};

  explicit AllRelationshipsEnumImpl(IObjectClass* objectClass) {
    // Classes in which the object class is the origin are appended before those in which it is the
    // destination.
    for (const int32_t role : {vornRelRoleOrigin, vornRelRoleDestination})
      check(append(make<RelationshipsByRoleEnumImpl, IEnumRelationshipClass>(objectClass, role).get()));
  }
};

}  // namespace

class ObjectClassRelationshipEnumFactoryImpl final
    : public Implements<ObjectClassRelationshipEnumFactoryImpl, IObjectClassRelationshipEnumFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ObjectClassRelationshipEnumFactoryImpl,
                                   .name = u"ObjectClassRelationshipEnumFactoryImpl"};

  HRESULT CreateByRole(IObjectClass* objectClass, int32_t role, IEnumRelationshipClass** classes) noexcept override {
    if (!objectClass) return E_POINTER;
    return produce(classes,
                   [&] { return make<RelationshipsByRoleEnumImpl, IEnumRelationshipClass>(objectClass, role); });
  }
  HRESULT CreateAll(IObjectClass* objectClass, IEnumRelationshipClass** classes) noexcept override {
    if (!objectClass) return E_POINTER;
    return produce(classes, [&] { return make<AllRelationshipsEnumImpl, IEnumRelationshipClass>(objectClass); });
  }
};

}  // namespace vorn

// Opens memory relationship classes, and returns an open one again if the settings are the same.
#include <vorn/tables.h>
#include <vorn/versions.h>

#include "core/names/dataset_name.h"
#include "core/relationships/relationship_ends.h"
#include "framework/collections/enumerators.h"
#include "framework/collections/open_objects.h"
#include "framework/text/text.h"
#include "relationships/memory/memory_relationship_class.h"

namespace vorn {
namespace {

// Returns an empty string if the name cannot be read.
BString versionNameOf(IVersionedObject& object) {
  Ref<IVersion> version;
  BString name;
  // The order of the tests matters: `version` is dereferenced only after the call has succeeded
  // and has returned an object.
  if (!hasValue(object.get_Version(version.out())) || !version || !hasValue(version->get_VersionName(name.out())))
    return {};
  return name;
}

// Classes without versions are all of the same version. A version without a name equals no version.
bool haveSameVersion(IObjectClass* first, IObjectClass* second) {
  const auto a = query<IVersionedObject>(first), b = query<IVersionedObject>(second);
  // If only one of the two classes supports versions, they differ.
  if (!a || !b) return !a && !b;
  const BString name = versionNameOf(*a);
  // Two names that cannot be read are both empty and would compare as equal, so an empty name is
  // ruled out first. Testing one side is enough, because an empty second name cannot equal a first
  // name that has text.
  return !name.empty() && FoldCaseEqual()(name.view(), versionNameOf(*b).view());
}

// Being the same object is not enough. A versioned class whose version name cannot be read does
// not match even itself, and OpenEx() then makes a new relationship class.
bool isSameEnd(const Ref<IObjectClass>& held, IObjectClass* wanted) {
  return sameObject(held.get(), wanted) && haveSameVersion(held.get(), wanted);
}

// The first comparison makes null match only null, so a null label and an empty one are different
// settings. The second compares the text exactly: "Parcels" and "parcels" do not match.
bool isSameSetting(const BString& held, BSTR wanted) noexcept {
  return !held == !wanted && held.view() == view(wanted);
}

// An unknown role matches every class.
bool involves(IRelationshipClass& relationshipClass, IObjectClass* objectClass, vornRelRole role) {
  const Ref<IObjectClass> origin = ask(relationshipClass, &IRelationshipClass::get_OriginClass);
  const Ref<IObjectClass> destination = ask(relationshipClass, &IRelationshipClass::get_DestinationClass);
  // A class that is related to itself is both origin and destination, so it passes for either
  // role.
  const bool isOrigin = isSameClass(origin.get(), objectClass);
  const bool isDestination = isSameClass(destination.get(), objectClass);
  if (role == vornRelRoleAny && !isOrigin && !isDestination) return false;
  if (role == vornRelRoleOrigin && !isOrigin) return false;
  if (role == vornRelRoleDestination && !isDestination) return false;
  // Both ends have to match the version of `objectClass`, including the end that is another class.
  // If one end is versioned and the other is not, the relationship class is left out.
  return haveSameVersion(origin.get(), objectClass) && haveSameVersion(destination.get(), objectClass);
}

}  // namespace

// Keeps track of the open relationship classes, so that equal requests to this factory share one
// object. OpenEx() searches classes_ before it makes and adds a class. Each class made here holds
// a reference to the factory and calls Unregister() when it is destroyed.
// GetRelationshipClassNames() reports the entries that were added as listed.
class MemoryRelationshipClassFactory final
    : public Implements<MemoryRelationshipClassFactory, IMemoryRelationshipClassFactory,
                        IMemoryRelationshipClassFactoryImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MemoryRelationshipClassFactory,
                                   .name = u"MemoryRelationshipClassFactory"};

  HRESULT Open(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
               BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel, vornRelCardinality cardinality,
               IRelationshipClass** relationshipClass) noexcept override {
    // A class that is made through Open() is unlisted, so GetRelationshipClassNames() does not
    // report it.
    return OpenEx(name, originClass, originKey, destinationClass, destinationKey, forwardPathLabel, backwardPathLabel,
                  cardinality, VARIANT_FALSE, relationshipClass);
  }

  HRESULT OpenEx(BSTR name, IObjectClass* originClass, BSTR originKey, IObjectClass* destinationClass,
                 BSTR destinationKey, BSTR forwardPathLabel, BSTR backwardPathLabel, vornRelCardinality cardinality,
                 VARIANT_BOOL listed, IRelationshipClass** relationshipClass) noexcept override {
    return produce(relationshipClass, [&] {
      // The settings are read from the open classes at each request, so a class is compared by its
      // present name and key names, not by those it was opened with.
      const auto equal = classes_.findAll([&](IRelationshipClass& open, IsListed) {
        return isSameEnd(ask(open, &IRelationshipClass::get_OriginClass), originClass) &&
               isSameEnd(ask(open, &IRelationshipClass::get_DestinationClass), destinationClass) &&
               ask(open, &IRelationshipClass::get_Cardinality) == cardinality &&
               isSameSetting(ask(*queryOrThrow<IDataset>(&open), &IDataset::get_Name), name) &&
               isSameSetting(ask(open, &IRelationshipClass::get_OriginPrimaryKey), originKey) &&
               isSameSetting(ask(open, &IRelationshipClass::get_OriginForeignKey), destinationKey) &&
               isSameSetting(ask(open, &IRelationshipClass::get_ForwardPathLabel), forwardPathLabel) &&
               isSameSetting(ask(open, &IRelationshipClass::get_BackwardPathLabel), backwardPathLabel);
      });
      // `listed` counts only when a class is made. One that is already open keeps the flag it was
      // added with.
      if (!equal.empty()) return equal.front();

      const auto made = newMemoryRelationshipClass(*this);
      // Init comes before add(), so a class that fails to initialize is never found by a later
      // request.
      check(made->Init(name, originClass, originKey, destinationClass, destinationKey, forwardPathLabel,
                       backwardPathLabel, cardinality));
      auto opened = queryOrThrow<IRelationshipClass>(made);
      // VARIANT_TRUE is -1, so the flag is compared with VARIANT_FALSE. Any other value, such as
      // 1, then counts as true.
      classes_.add(opened.get(), listed != VARIANT_FALSE);
      return opened;
    });
  }

  HRESULT Unregister(IRelationshipClass* relationshipClass) noexcept override {
    return classes_.remove(relationshipClass) ? S_OK : S_FALSE;
  }

  HRESULT GetRelationshipClassNames(IObjectClass* objectClass, vornRelRole role,
                                    IEnumDatasetName** names) noexcept override {
    return produce(names, [&] {
      const auto listed = classes_.findAll(
          [&](IRelationshipClass& open, IsListed isListed) { return isListed && involves(open, objectClass, role); });
      std::vector<Ref<IDatasetName>> found;
      // Each name is made from the present settings of its class. If one cannot be made, the whole
      // call fails and no shortened list is returned.
      for (const auto& each : listed)
        found.push_back(queryOrThrow<IDatasetName>(ask(*queryOrThrow<IDataset>(each), &IDataset::get_FullName)));
      return make<SimpleEnumerator2<IEnumDatasetName>, IEnumDatasetName>(std::move(found));
    });
  }

 private:
  using IsListed = bool;
  // The classes own this factory and leave the list when they are destroyed. An entry that owned
  // its class would form a cycle, and neither would ever be released.
  OpenObjects<IRelationshipClass, IsListed> classes_;
};

}  // namespace vorn

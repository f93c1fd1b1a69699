// The base of plain values, such as data elements. A class lists its properties once. The list gives the XML form, and
// copies and compares the objects.
//
//   class NetworkMembership final : public ValueObject<NetworkMembership, INetworkMembership> {
//    public:
//     static constexpr ClassInfo about{...};
//     VORN_PROPERTY(BString, NetworkName, networkName_, {})
//     ValueProperties properties() { return {{u"NetworkName", networkName_}}; }
//
// An entry of the interface list that has its own state lists its properties in the same way, in `entryProperties`.
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

// Copies an object together with everything that it holds: the elements of an array, the domains of fields. Returns
// null for null. Throws E_NOINTERFACE for an object that cannot be copied.
Ref<IUnknown> deepCopy(IUnknown* object);
template <class I>
Ref<I> deepCopyOf(const Ref<I>& object) {
  return query<I>(deepCopy(object.get()));
}

// Compares the XML forms, which hold everything.
bool hasSameXml(IUnknown* a, IUnknown* b);

// The name of a property in XML, and the member of one object that holds it. Empty strings and VARIANTs, zero ids, null
// objects and types without a name are not written. Methods throw on a failure.
class ValueProperty {
 public:
  template <class T>
  ValueProperty(const char16_t* name, T& member) : name_(name), member_(&member) {}
  // An object. For an IArray, the type is that of its elements. An object without a type name is written as a stream.
  template <class I>
  ValueProperty(const char16_t* name, const char16_t* typeName, Ref<I>& member)
      : name_(name),
        member_(Object{typeName, [&member] { return member.get(); },
                       [&member](IUnknown* object) {
                         Ref<I> typed = query<I>(object);
                         if (object && !typed) throw Failure(E_NOINTERFACE);
                         member = std::move(typed);
                       }}) {}

  // Marks what a catalog keeps apart from the definition of an item. It is left out of that definition, unless it is
  // being copied.
  ValueProperty keptApart() && {
    isKeptApart_ = true;
    return std::move(*this);
  }

  HRESULT write(const DocumentPlace& place) const;  // S_FALSE if the value could not be represented
  void read(const DocumentPlace& place) const;
  // Both take the value of the same property of another object. Only copyFrom copies what an object holds.
  void copyFrom(const ValueProperty& source) const;
  void moveFrom(const ValueProperty& source) const noexcept;

 private:
  struct Object {
    const char16_t* typeName;
    std::function<IUnknown*()> get;
    std::function<void(IUnknown*)> set;
  };

  const char16_t* name_;
  std::variant<BString*, Variant*, Guid*, int32_t*, double*, VARIANT_BOOL*, vornFieldType*, vornGeometryType*, Object>
      member_;
  bool isKeptApart_ = false;
};
using ValueProperties = std::vector<ValueProperty>;

template <class Self, class... Entries>
class ValueObject : public Implements<Self, Entries..., XmlDocumented, Cloned> {
 public:
  // What XmlDocumented needs.
  struct Form {
    HRESULT save(Self& self, const DocumentPlace& place) const noexcept {
      return guard([&] {
        HRESULT result = S_OK;
        for (const ValueProperty& property : propertiesOf(self, true))
          if (property.write(place) != S_OK) result = S_FALSE;
        return result;
      });
    }
    HRESULT load(Self& self, const DocumentPlace& place) const noexcept {
      return guard([&] {
        for (const ValueProperty& property : propertiesOf(self)) property.read(place);
      });
    }
  };
  static constexpr Form documentForm{};

  HRESULT copyTo(Self& copy) {
    const auto whole = make<Self, Self>();
    const ValueProperties from = propertiesOf(static_cast<Self&>(*this)), through = propertiesOf(*whole),
                          to = propertiesOf(copy);
    for (size_t i = 0; i < from.size(); ++i) through[i].copyFrom(from[i]);
    for (size_t i = 0; i < from.size(); ++i) to[i].moveFrom(through[i]);
    return S_OK;
  }
  bool isEqual(Self& other) {
    return hasSameXml(static_cast<Face<Self, IXMLSerialize>*>(this), static_cast<Face<Self, IXMLSerialize>*>(&other));
  }

 private:
  // The properties of an interface that the object does not offer are not written.
  static ValueProperties propertiesOf(Self& self, bool isOfferedOnly = false) {
    ValueProperties all;
    const auto add = [&](const ValueProperties& some) { all.insert(all.end(), some.begin(), some.end()); };
    const auto addEntry = [&]<class Entry>(Entry& entry) {
      if constexpr (requires { entry.entryProperties(); }) {
        if constexpr (requires { Entry::isOffered(self); })
          if (isOfferedOnly && !Entry::isOffered(self)) return;
        add(entry.entryProperties());
      }
    };
    (addEntry(static_cast<component::EntryBase<Self, Entries>&>(self)), ...);
    if constexpr (requires { self.properties(); }) add(self.properties());
    return all;
  }
};

}  // namespace vorn

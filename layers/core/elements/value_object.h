// The base of plain values, such as data elements. A class lists its properties once. The list gives the XML form, and
// copies and compares the objects.
//
//   class NetworkMembership final : public ValueObject<NetworkMembership, INetworkMembership> {
//    public:
//     static constexpr ClassInfo about{...};
//     VORN_PROPERTY(BString, NetworkName, networkName_, {})
//     static ValueProperties<NetworkMembership> properties() {
//       return {{u"NetworkName", &NetworkMembership::networkName_}};
//     }
//
// An entry of the interface list that has its own state lists its properties in the same way, in `entryProperties`.
#pragma once

#include <functional>
#include <vector>

#include <vorn/collections.h>

#include "core/persistence/document_form.h"
#include "framework/cloning/cloning.h"
#include "platform/values/guid_text.h"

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

// Names the elements of an array in its XML form.
void nameElements(IUnknown* array, const char16_t* typeName);

// Writes an object that has a stream form, but no XML form.
HRESULT putStreamed(const DocumentPlace& place, const ElementName& name, IUnknown* object) noexcept;
HRESULT getStreamed(const DocumentPlace& place, const ElementName& name, Ref<IUnknown>& object) noexcept;

template <class Self>
class ValueProperty {
 public:
  using Element = typename DocumentForm<Self>::Element;
  using Condition = std::function<bool(const Self&, const DocumentPlace&)>;

  // A string, number, flag or VARIANT. An empty one is not written.
  template <class T, class Holder>
  ValueProperty(const char16_t* name, T Holder::*member)
      : ValueProperty(Element(name, nullptr, member), member, [member](const Self& self, const DocumentPlace&) {
          if constexpr (std::is_same_v<T, BString>)
            return !(self.*member).empty();
          else if constexpr (std::is_same_v<T, Variant>)
            return (self.*member).vt != VT_EMPTY;
          else
            return true;
        }) {}
  // An id. Zero is not written.
  template <class Holder>
  ValueProperty(const char16_t* name, Guid Holder::*member)
      : ValueProperty(Element(
                          name, nullptr,
                          [member](const Self& self, const DocumentPlace& place, const ElementName& element) {
                            return place.put(element, FormatGuidString(self.*member));
                          },
                          [member](Self& self, const DocumentPlace& place, const ElementName& element) {
                            BString text;
                            bool found = false;
                            RETURN_IF_FAILED(place.get(element, text, found));
                            return found ? VORN_CLSIDFromString(text.view(), self.*member) : S_OK;
                          }),
                      member, [member](const Self& self, const DocumentPlace&) { return self.*member != Guid{}; }) {}
  // An enumeration. A value without a name is not written.
  template <class E, class Holder>
  ValueProperty(const char16_t* name, NamedValues values, E Holder::*member)
      : ValueProperty(Element(name, nullptr, values, member, member), member,
                      [values, member](const Self& self, const DocumentPlace&) {
                        return nameOf(values, self.*member) != nullptr;
                      }) {}
  // An object; null is not written. For an IArray, the type is that of its elements.
  template <class I, class Holder>
  ValueProperty(const char16_t* name, const char16_t* typeName, Ref<I> Holder::*member)
      : ValueProperty(
            Element(name, nullptr, typeName, member, member)
                .writing([member, typeName](const Self& self, const DocumentPlace& place, const ElementName& element) {
                  if constexpr (std::is_same_v<I, IArray>) nameElements((self.*member).get(), typeName);
                  return place.put(element, (self.*member).get());
                }),
            member, isPresent(member)) {}
  // An object that has only a stream form.
  template <class I, class Holder>
  static ValueProperty streamed(const char16_t* name, Ref<I> Holder::*member) {
    return {Element(
                name, nullptr,
                [member](const Self& self, const DocumentPlace& place, const ElementName& element) {
                  return putStreamed(place, element, (self.*member).get());
                },
                [member](Self& self, const DocumentPlace& place, const ElementName& element) {
                  Ref<IUnknown> object;
                  RETURN_IF_FAILED(getStreamed(place, element, object));
                  if (!object) return S_OK;
                  self.*member = query<I>(object);
                  return self.*member ? S_OK : E_NOINTERFACE;
                }),
            member, isPresent(member)};
  }

  // Adds a condition for writing the property. It is copied in any case.
  ValueProperty when(Condition condition) && {
    conditions_.push_back(std::move(condition));
    return std::move(*this);
  }

  Element element() const {
    return Element(element_).when([conditions = conditions_](const Self& self, const DocumentPlace& place) {
      return std::ranges::all_of(conditions, [&](const Condition& holds) { return holds(self, place); });
    });
  }
  void copy(const Self& from, Self& to) const { copy_(from, to); }
  void move(Self& from, Self& to) const { move_(from, to); }

 private:
  template <class T, class Holder>
  ValueProperty(Element element, T Holder::*member, Condition condition)
      : element_(std::move(element)),
        conditions_{std::move(condition)},
        copy_([member](const Self& from, Self& to) {
          if constexpr (requires { deepCopyOf(from.*member); })
            to.*member = deepCopyOf(from.*member);
          else
            to.*member = from.*member;
        }),
        move_([member](Self& from, Self& to) { to.*member = std::move(from.*member); }) {}
  template <class I, class Holder>
  static Condition isPresent(Ref<I> Holder::*member) {
    return [member](const Self& self, const DocumentPlace&) { return self.*member != nullptr; };
  }

  Element element_;
  std::vector<Condition> conditions_;
  std::function<void(const Self&, Self&)> copy_;
  std::function<void(Self&, Self&)> move_;  // cannot fail
};
template <class Self>
using ValueProperties = std::vector<ValueProperty<Self>>;

template <class Self, class... Entries>
class ValueObject : public Implements<Self, Entries..., XmlDocumented, Cloned> {
 public:
  inline static const DocumentForm<Self> documentForm = [] {
    std::vector<typename DocumentForm<Self>::Element> elements;
    for (const auto& property : ValueObject::allProperties()) elements.push_back(property.element());
    return DocumentForm<Self>(std::move(elements));
  }();
  HRESULT copyTo(Self& copy) {
    const Self& self = static_cast<const Self&>(*this);
    return guard([&] {
      const auto whole = make<Self, Self>();
      for (const auto& property : allProperties()) property.copy(self, *whole);
      for (const auto& property : allProperties()) property.move(*whole, copy);
    });
  }
  bool isEqual(Self& other) {
    return hasSameXml(static_cast<Face<Self, IXMLSerialize>*>(this), static_cast<Face<Self, IXMLSerialize>*>(&other));
  }

 private:
  static const ValueProperties<Self>& allProperties() {
    static const ValueProperties<Self> all = [] {
      ValueProperties<Self> properties;
      (addFrom<component::EntryBase<Self, Entries>>(properties), ...);
      if constexpr (requires { Self::properties(); })
        for (auto& property : Self::properties()) properties.push_back(std::move(property));
      return properties;
    }();
    return all;
  }
  // The properties of an interface that the object does not offer are not written.
  template <class Entry>
  static void addFrom(ValueProperties<Self>& properties) {
    if constexpr (requires { Entry::entryProperties(); }) {
      for (auto& property : Entry::entryProperties()) {
        if constexpr (requires(const Self& self) { Entry::isOffered(self); })
          properties.push_back(
              std::move(property).when([](const Self& self, const DocumentPlace&) { return Entry::isOffered(self); }));
        else
          properties.push_back(std::move(property));
      }
    }
  }
};

}  // namespace vorn

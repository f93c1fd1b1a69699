// How a class stands in XML and JSON documents, as one table of its elements.
//
//   class GeometryDef final : public Implements<GeometryDef, ..., XmlDocumented, JsonDocumented, ...> {
//     static const DocumentForm<GeometryDef> documentForm;
//
// The entries of the interface list bring the operations along; a class with an odd form overrides
// them. Reading goes through the class's setters.
#pragma once

#include <concepts>
#include <functional>
#include <initializer_list>
#include <vector>

#include <vorn/serialize.h>

#include "core/errors.h"
#include "core/persistence/named_values.h"
#include "framework/documents/document.h"
#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// A child's name in both kinds of document. Kept as BSTRs, since every document asks for them.
struct ElementName {
  BString xml;   // null: not in XML
  BString json;  // null: not in JSON
};

// One object being written or read, whichever kind of document it is in.
class DocumentPlace {
 public:
  explicit DocumentPlace(IXMLSerializeData* xml) : xml_(xml) {}
  DocumentPlace(IJSONObject* json, IPropertySet* options) : json_(json), options_(options) {}
  IXMLSerializeData* xml() const { return xml_; }
  IJSONObject* json() const { return json_; }
  IPropertySet* options() const { return options_; }
  // The version that the document is written for; JSON has only the newest.
  int32_t documentVersion() const noexcept;
  // The same place for who writes the newest form into every document.
  DocumentPlace newest() const {
    DocumentPlace place = *this;
    place.newest_ = true;
    return place;
  }
  // Whether the document as a whole carries such a property.
  bool hasProperty(const char16_t* name) const noexcept;
  bool holds(const ElementName& name) const { return (xml_ ? name.xml : name.json) != nullptr; }

  HRESULT put(const ElementName& name, std::u16string_view value) const noexcept;  // without data: JSON's null
  template <std::same_as<BString> T>
  HRESULT put(const ElementName& name, const T& value) const noexcept {
    if (json_ && !value) return json_->PutNull(name.json);
    return xml_ ? xml_->AddString(name.xml, value) : json_->PutString(name.json, value);
  }
  HRESULT put(const ElementName& name, bool value) const noexcept;
  HRESULT put(const ElementName& name, int32_t value) const noexcept;
  HRESULT put(const ElementName& name, double value) const noexcept;
  HRESULT put(const ElementName& name, const VARIANT& value) const noexcept;
  HRESULT put(const ElementName& name, IUnknown* object) const noexcept;

  // `found` tells whether the child is there; an absent one is no failure.
  HRESULT get(const ElementName& name, BString& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, bool& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, int32_t& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, double& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, Variant& value, bool& found) const noexcept;
  // `typeName`: what to make when the document doesn't say.
  HRESULT get(const ElementName& name, const char16_t* typeName, Ref<IUnknown>& object, bool& found) const noexcept;

 private:
  template <class Value, class FromXml, class FromJson>
  HRESULT read(const ElementName& name, Value& value, bool& found, FromXml fromXml, FromJson fromJson) const noexcept;
  HRESULT find(const ElementName& name, int32_t& index, bool& found) const noexcept;
  IXMLSerializeData* xml_ = nullptr;
  IJSONObject* json_ = nullptr;
  IPropertySet* options_ = nullptr;
  bool newest_ = false;
};

// JSON has no dates: the number that stands for one counts the milliseconds since 1970.
void dateFromJson(Variant& value) noexcept;

// A setter that may refuse what a document says: the class's own rules then stand.
template <class Self, class Argument>
auto lenient(HRESULT (Self::*setter)(Argument) noexcept) {
  return [setter](Self& self, Argument value) {
    static_cast<void>((self.*setter)(value));
    return S_OK;
  };
}

template <class Self>
class DocumentForm {
 public:
  class Element {
   public:
    using Write = std::function<HRESULT(const Self&, const DocumentPlace&, const ElementName&)>;
    using Read = std::function<HRESULT(Self&, const DocumentPlace&, const ElementName&)>;
    // For a child that has a way of its own.
    Element(const char16_t* xml, const char16_t* json, Write write, Read read)
        : name_{xml ? BString(xml) : BString(), json ? BString(json) : BString()},
          write_(std::move(write)),
          read_(std::move(read)) {}

    // What a member holds: a text, number, flag or VARIANT. `taker` is given what the document says: a
    // setter of the class, or the member itself where no rule applies.
    template <class T, class Holder, class Taker>
    requires std::is_object_v<T> Element(const char16_t* xml, const char16_t* json, T Holder::*member, Taker taker)
        : Element(
              xml, json,
              [member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                if constexpr (kIsFlag<T>)
                  return place.put(name, self.*member != 0);
                else
                  return place.put(name, self.*member);
              },
              [taker](Self& self, const DocumentPlace& place, const ElementName& name) {
                std::conditional_t<kIsFlag<T>, bool, std::conditional_t<kIsText<T>, BString, T>> value{};
                bool found = false;
                RETURN_IF_FAILED(place.get(name, value, found));
                if (!found) return S_OK;
                if constexpr (kIsFlag<T>)
                  return give(self, taker, flag(value));
                else
                  return give(self, taker, value);
              }) {}
    template <class T, class Holder>
    Element(const char16_t* xml, const char16_t* json, T Holder::*member) : Element(xml, json, member, member) {}

    // An enumeration, written by name. An unknown name is refused.
    template <class E, class Holder, class Taker>
    Element(const char16_t* xml, const char16_t* json, NamedValues values, E Holder::*member, Taker taker,
            LetterCase letterCase = LetterCase::Matters)
        : Element(
              xml, json,
              [values, member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                const char16_t* text = nameOf(values, self.*member);
                return place.put(name, text ? std::u16string_view(text) : std::u16string_view());
              },
              [values, taker, letterCase](Self& self, const DocumentPlace& place, const ElementName& name) {
                BString text;
                bool found = false;
                RETURN_IF_FAILED(place.get(name, text, found));
                if (!found) return S_OK;
                int32_t value = 0;
                if (!valueOf(values, text.view(), value, letterCase))
                  return refuse<IXMLSerialize>(error::InvalidRestParameter, text.view());
                return give(self, taker, static_cast<E>(value));
              }) {}

    // An object, written only while there is one.
    template <class I, class Holder, class Taker>
    Element(const char16_t* xml, const char16_t* json, const char16_t* typeName, Ref<I> Holder::*member, Taker taker)
        : Element(
              xml, json,
              [member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                return place.put(name, (self.*member).get());
              },
              [typeName, taker](Self& self, const DocumentPlace& place, const ElementName& name) {
                Ref<IUnknown> object;
                bool found = false;
                RETURN_IF_FAILED(place.get(name, typeName, object, found));
                if (!found) return S_OK;
                const Ref<I> value = query<I>(object);
                if (object && !value) return E_NOINTERFACE;
                return give(self, taker, value.get());
              }) {
      when_ = [member](const Self& self, const DocumentPlace&) { return (self.*member) != nullptr; };
    }
    // An object that is read as it stands; documents tell when there is none.
    template <class I, class Holder>
    Element(const char16_t* xml, const char16_t* json, const char16_t* typeName, Ref<I> Holder::*member)
        : Element(xml, json, typeName, member, member) {
      when_ = nullptr;
    }

    // For a child that is only read in a way of its own.
    Element reading(Read read) && {
      read_ = std::move(read);
      return std::move(*this);
    }
    Element when(std::function<bool(const Self&, const DocumentPlace&)> condition) && {
      when_ = std::move(condition);
      return std::move(*this);
    }

   private:
    friend class DocumentForm;
    template <class T>
    static constexpr bool kIsFlag = std::is_same_v<T, bool> || std::is_same_v<T, VARIANT_BOOL>;
    template <class T>
    static constexpr bool kIsText = std::is_same_v<T, std::u16string>;

    template <class Taker, class Value>
    static HRESULT give(Self& self, Taker taker, const Value& value) {
      if constexpr (std::is_member_function_pointer_v<Taker> && std::is_same_v<Value, Variant>) {
        return (self.*taker)(&value);
      } else if constexpr (!std::is_member_object_pointer_v<Taker>) {
        return std::invoke(taker, self, value);
      } else if constexpr (requires { keep(self.*taker, value); }) {
        return keep(self.*taker, value);
      } else {
        self.*taker = value;
        return S_OK;
      }
    }

    ElementName name_;
    Write write_;
    Read read_;
    std::function<bool(const Self&, const DocumentPlace&)> when_;
  };

  DocumentForm(std::initializer_list<Element> elements) : elements_(elements) {}
  // A base's elements, then the class's own.
  DocumentForm(DocumentForm base, std::initializer_list<Element> elements) : elements_(std::move(base.elements_)) {
    elements_.insert(elements_.end(), elements);
  }

  // S_FALSE: something had no form in the document and was left out.
  HRESULT save(const Self& self, const DocumentPlace& place) const noexcept {
    HRESULT result = S_OK;
    for (const Element& element : elements_) {
      if (!place.holds(element.name_) || (element.when_ && !element.when_(self, place))) continue;
      const HRESULT written = element.write_(self, place, element.name_);
      RETURN_IF_FAILED(written);
      if (written != S_OK) result = written;
    }
    return result;
  }
  HRESULT load(Self& self, const DocumentPlace& place) const noexcept {
    for (const Element& element : elements_) {
      if (!place.holds(element.name_)) continue;
      RETURN_IF_FAILED(element.read_(self, place, element.name_));
    }
    return S_OK;
  }

 private:
  std::vector<Element> elements_;
};

// IXMLSerialize by Self::documentForm, as an element of type Self::about.xmlType.
struct XmlDocumented {
  using Interface = IXMLSerialize;
  template <class Self>
  struct Body : Face<Self, IXMLSerialize> {
    HRESULT Serialize(IXMLSerializeData* data) noexcept override {
      if (!data) return E_POINTER;
      static_cast<void>(data->put_TypeName(BString(Self::about.xmlType)));
      static_cast<void>(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
      return Self::documentForm.save(static_cast<const Self&>(*this), DocumentPlace(data));
    }
    HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
      if (!data) return E_POINTER;
      return Self::documentForm.load(static_cast<Self&>(*this), DocumentPlace(data));
    }
  };
};

// IJSONObjectSerialize by Self::documentForm.
struct JsonDocumented {
  using Interface = IJSONObjectSerialize;
  template <class Self>
  struct Body : Face<Self, IJSONObjectSerialize> {
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      if (!json) return E_POINTER;
      return Self::documentForm.save(static_cast<const Self&>(*this), DocumentPlace(json, options));
    }
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* json) noexcept override {
      if (!json) return E_POINTER;
      return Self::documentForm.load(static_cast<Self&>(*this), DocumentPlace(json, options));
    }
  };
};

// IDocumentVersionSupport: every document from Oldest on can hold the object.
template <int32_t Oldest>
struct SinceDocumentVersion {
  using Interface = IDocumentVersionSupport;
  template <class Self>
  struct Body : Face<Self, IDocumentVersionSupport> {
    HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
      return answer(supported, version >= Oldest);
    }
    HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override {
      if (!object) return E_POINTER;
      if constexpr (Oldest != 1) *object = nullptr;  // fields and their collections never touched it
      return S_OK;
    }
  };
};

// IXMLVersionSupport: the same as an XML namespace.
template <int32_t Oldest>
struct SinceXmlNamespace {
  using Interface = IXMLVersionSupport;
  template <class Self>
  struct Body : Face<Self, IXMLVersionSupport> {
    HRESULT get_MinNamespaceSupported(BSTR* uri) noexcept override {
      return answer(uri, XmlNamespaceUtil::MapVersionToNamespace(Oldest));
    }
  };
};

}  // namespace vorn

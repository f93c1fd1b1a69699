// Describes a class's XML and JSON formats as one table of its elements.
//
//   class GeometryDef final : public Implements<GeometryDef, ..., XmlDocumented, JsonDocumented, ...> {
//     static const DocumentForm<GeometryDef> documentForm;
//
// The list entries XmlDocumented and JsonDocumented implement the interfaces from the table; a class
// with an unusual format overrides those methods. Loading calls the class's setters.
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

// A child's name in XML and in JSON. The names are BSTRs so that they are not converted on every use.
struct ElementName {
  BString xml;   // null: not in XML
  BString json;  // null: not in JSON
};

// The XML element or JSON object that is being written or read. The pointers are non-owning.
class DocumentPlace {
 public:
  explicit DocumentPlace(IXMLSerializeData* xml) : xml_(xml) {}
  DocumentPlace(IJSONObject* json, IPropertySet* options) : json_(json), options_(options) {}
  IXMLSerializeData* xml() const { return xml_; }
  IJSONObject* json() const { return json_; }
  IPropertySet* options() const { return options_; }
  // The document version that is being written. It is always the newest for JSON.
  int32_t documentVersion() const noexcept;
  // Returns a copy that reports the newest document version, whatever the document's namespace is.
  DocumentPlace newest() const {
    DocumentPlace place = *this;
    place.newest_ = true;
    return place;
  }
  // Whether the XML serializer's properties, or the JSON options, contain this property.
  bool hasProperty(const char16_t* name) const;
  // Whether the child exists in this kind of document.
  bool holds(const ElementName& name) const { return (xml_ ? name.xml : name.json) != nullptr; }

  // A view whose data() is null is written as null in JSON.
  HRESULT put(const ElementName& name, std::u16string_view value) const noexcept;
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

  // A missing child is not an error: `found` is then false.
  HRESULT get(const ElementName& name, BString& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, bool& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, int32_t& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, double& value, bool& found) const noexcept;
  HRESULT get(const ElementName& name, Variant& value, bool& found) const noexcept;
  // `typeName` is the type to create if the document does not name one.
  HRESULT get(const ElementName& name, const char16_t* typeName, Ref<IUnknown>& object, bool& found) const noexcept;

 private:
  template <class Value, class FromXml, class FromJson>
  HRESULT read(const ElementName& name, Value& value, bool& found, FromXml fromXml, FromJson fromJson) const noexcept;
  IXMLSerializeData* xml_ = nullptr;
  IJSONObject* json_ = nullptr;
  IPropertySet* options_ = nullptr;
  bool newest_ = false;
};

// Converts a JSON number, in milliseconds since 1970, to a date. Other values are left unchanged.
void dateFromJson(Variant& value) noexcept;

// Wraps a setter so that loading continues if the setter rejects the document's value. Only a lack of memory ends it.
template <class Self, class Argument>
auto lenient(HRESULT (Self::*setter)(Argument) noexcept) {
  return [setter](Self& self, Argument value) {
    const HRESULT result = (self.*setter)(value);
    return result == E_OUTOFMEMORY ? result : S_OK;
  };
}

template <class Self>
class DocumentForm {
 public:
  class Element {
   public:
    using Write = std::function<HRESULT(const Self&, const DocumentPlace&, const ElementName&)>;
    using Read = std::function<HRESULT(Self&, const DocumentPlace&, const ElementName&)>;
    // A child with custom write and read functions, which may throw.
    Element(const char16_t* xml, const char16_t* json, Write write, Read read)
        : name_{xml ? BString(xml) : BString(), json ? BString(json) : BString()},
          write_(std::move(write)),
          read_(std::move(read)) {}

    // A string, number, flag or VARIANT member. `target` receives the loaded value: it is a setter of
    // the class, or the member itself if the value needs no checks.
    template <class T, class Holder, class Target>
    requires std::is_object_v<T> Element(const char16_t* xml, const char16_t* json, T Holder::*member, Target target)
        : Element(
              xml, json,
              [member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                if constexpr (kIsFlag<T>)
                  return place.put(name, self.*member != 0);
                else
                  return place.put(name, self.*member);
              },
              [target](Self& self, const DocumentPlace& place, const ElementName& name) {
                std::conditional_t<kIsFlag<T>, bool, std::conditional_t<kIsString<T>, BString, T>> value{};
                bool found = false;
                RETURN_IF_FAILED(place.get(name, value, found));
                if (!found) return S_OK;
                if constexpr (kIsFlag<T>)
                  return assign(self, target, flag(value));
                else
                  return assign(self, target, value);
              }) {}
    template <class T, class Holder>
    Element(const char16_t* xml, const char16_t* json, T Holder::*member) : Element(xml, json, member, member) {}

    // An enumeration, written by name. A value without a name is written as a null string. An unknown
    // name fails to load.
    template <class E, class Holder, class Target>
    Element(const char16_t* xml, const char16_t* json, NamedValues values, E Holder::*member, Target target,
            LetterCase letterCase = LetterCase::Matters)
        : Element(
              xml, json,
              [values, member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                const char16_t* text = nameOf(values, self.*member);
                return place.put(name, text ? std::u16string_view(text) : std::u16string_view());
              },
              [values, target, letterCase](Self& self, const DocumentPlace& place, const ElementName& name) {
                BString text;
                bool found = false;
                RETURN_IF_FAILED(place.get(name, text, found));
                if (!found) return S_OK;
                int32_t value = 0;
                if (!valueOf(values, text.view(), value, letterCase))
                  return refuse<IXMLSerialize>(error::InvalidRestParameter, text.view());
                return assign(self, target, static_cast<E>(value));
              }) {}

    // An object member that is omitted while it is null.
    template <class I, class Holder, class Target>
    Element(const char16_t* xml, const char16_t* json, const char16_t* typeName, Ref<I> Holder::*member, Target target)
        : Element(
              xml, json,
              [member](const Self& self, const DocumentPlace& place, const ElementName& name) {
                return place.put(name, (self.*member).get());
              },
              [typeName, target](Self& self, const DocumentPlace& place, const ElementName& name) {
                Ref<IUnknown> object;
                bool found = false;
                RETURN_IF_FAILED(place.get(name, typeName, object, found));
                if (!found) return S_OK;
                const Ref<I> value = query<I>(object);
                if (object && !value) return E_NOINTERFACE;
                return assign(self, target, value.get());
              }) {
      when_ = [member](const Self& self, const DocumentPlace&) { return (self.*member) != nullptr; };
    }
    // An object member that is written even if it is null, and is loaded without a setter.
    template <class I, class Holder>
    Element(const char16_t* xml, const char16_t* json, const char16_t* typeName, Ref<I> Holder::*member)
        : Element(xml, json, typeName, member, member) {
      when_ = nullptr;
    }

    // Replaces the write function only.
    Element writing(Write write) && {
      write_ = std::move(write);
      return std::move(*this);
    }
    // Replaces the read function only.
    Element reading(Read read) && {
      read_ = std::move(read);
      return std::move(*this);
    }
    // The child is written only if the condition holds. Loading is not affected.
    Element when(std::function<bool(const Self&, const DocumentPlace&)> condition) && {
      when_ = std::move(condition);
      return std::move(*this);
    }

   private:
    friend class DocumentForm;
    template <class T>
    static constexpr bool kIsFlag = std::is_same_v<T, bool> || std::is_same_v<T, VARIANT_BOOL>;
    template <class T>
    static constexpr bool kIsString = std::is_same_v<T, std::u16string>;

    template <class Target, class Value>
    static HRESULT assign(Self& self, Target target, const Value& value) {
      if constexpr (std::is_member_function_pointer_v<Target> && std::is_same_v<Value, Variant>) {
        return (self.*target)(&value);
      } else if constexpr (!std::is_member_object_pointer_v<Target>) {
        return std::invoke(target, self, value);
      } else if constexpr (requires { keep(self.*target, value); }) {
        return keep(self.*target, value);
      } else {
        self.*target = value;
        return S_OK;
      }
    }

    ElementName name_;
    Write write_;
    Read read_;
    std::function<bool(const Self&, const DocumentPlace&)> when_;
  };

  DocumentForm(std::initializer_list<Element> elements) : elements_(elements) {}
  // The elements of a base class, followed by the class's own.
  DocumentForm(DocumentForm base, std::initializer_list<Element> elements) : elements_(std::move(base.elements_)) {
    elements_.insert(elements_.end(), elements);
  }

  // Returns S_FALSE if a value could not be represented and was omitted.
  HRESULT save(const Self& self, const DocumentPlace& place) const noexcept {
    return guard([&] {
      HRESULT result = S_OK;
      for (const Element& element : elements_) {
        if (!place.holds(element.name_) || (element.when_ && !element.when_(self, place))) continue;
        const HRESULT written = element.write_(self, place, element.name_);
        RETURN_IF_FAILED(written);
        if (written != S_OK) result = written;
      }
      return result;
    });
  }
  HRESULT load(Self& self, const DocumentPlace& place) const noexcept {
    return guard([&] {
      for (const Element& element : elements_)
        if (place.holds(element.name_)) RETURN_IF_FAILED(element.read_(self, place, element.name_));
      return S_OK;
    });
  }

 private:
  std::vector<Element> elements_;
};

// Implements IXMLSerialize from Self::documentForm, as an element of type Self::about.xmlType. The type belongs to the
// newest namespace. A class that defines `static constexpr bool usesDocumentNamespace = true` uses the document's own
// instead, so that readers of an older document version recognize the type.
struct XmlDocumented {
  using Interface = IXMLSerialize;
  template <class Self>
  struct Body : Face<Self, IXMLSerialize> {
    HRESULT Serialize(IXMLSerializeData* data) noexcept override {
      if (!data) return E_POINTER;
      return guard([&] {
        check(data->put_TypeName(BString(Self::about.xmlType)));
        if constexpr (requires { Self::usesDocumentNamespace; })
          check(data->put_TypeNamespaceURI(BString(XmlNamespaceUtil::GetDocumentNamespace(data))));
        else
          check(data->put_TypeNamespaceURI(BString(c_xml_ns_vorn)));
        return Self::documentForm.save(static_cast<Self&>(*this), DocumentPlace(data));
      });
    }
    HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
      if (!data) return E_POINTER;
      return Self::documentForm.load(static_cast<Self&>(*this), DocumentPlace(data));
    }
  };
};

// Implements IJSONObjectSerialize from Self::documentForm.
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

// Implements IDocumentVersionSupport for a class that document versions from Oldest on can hold.
template <int32_t Oldest>
struct SinceDocumentVersion {
  using Interface = IDocumentVersionSupport;
  template <class Self>
  struct Body : Face<Self, IDocumentVersionSupport> {
    HRESULT IsSupportedAtVersion(int32_t version, VARIANT_BOOL* supported) noexcept override {
      return answer(supported, version >= Oldest);
    }
    HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override { return clearOut(object); }
  };
};

// Implements IXMLVersionSupport: returns the XML namespace of document version Oldest.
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

// The persisted forms of a class, written as tables.
//
//   class GeometryDef final : public Implements<GeometryDef, ..., Streamed, Documented, ...> {
//     static const StreamForm<GeometryDef> streamForm;      // members in the order of the stream
//     static const DocumentForm<GeometryDef> documentForm;  // elements of the XML and JSON documents
//
// The entries of the interface list bring the operations along; a class with an odd form overrides
// them. Reading a stream sets the members as they stand; documents go through the class's setters.
#pragma once

#include <concepts>
#include <functional>
#include <initializer_list>
#include <vector>

#include "core/errors.h"
#include "framework/document.h"
#include "framework/stream.h"
#include "interfaces/errors.h"
#include "interfaces/serialize.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// --- Streams -------------------------------------------------------------------------------------

// Where a class can't be written for a document version: nothing is written, or a mark that every
// reader refuses.
inline constexpr int16_t kNothing = -1, kRefused = -2;

template <class Self>
class StreamForm {
 public:
  class Item {
   public:
    template <class T, class Holder>
    Item(T Holder::*member)  // of the class itself or of a base
        : write_([member](const Self& self, IStream* stream, [[maybe_unused]] int32_t clearDirty) {
            if constexpr (requires { write(stream, self.*member, clearDirty); })
              return write(stream, self.*member, clearDirty);
            else
              return write(stream, self.*member);
          }),
          read_([member](Self& self, IStream* stream) { return read(stream, self.*member); }) {}
    // For a member that has a way of its own.
    Item(std::function<HRESULT(const Self&, IStream*)> write, std::function<HRESULT(Self&, IStream*)> read)
        : write_(
              [write = std::move(write)](const Self& self, IStream* stream, int32_t) { return write(self, stream); }),
          read_(std::move(read)) {}
    // For one that is only read in a way of its own.
    Item reading(std::function<HRESULT(Self&, IStream*)> read) && {
      read_ = std::move(read);
      return std::move(*this);
    }
    Item since(int16_t version) && {
      since_ = version;
      return std::move(*this);
    }
    // For a member that only some versions have.
    Item in(bool (*versions)(int16_t version)) && {
      in_ = versions;
      return std::move(*this);
    }
    Item when(bool (*condition)(const Self&)) && {
      when_ = condition;
      return std::move(*this);
    }

   private:
    friend class StreamForm;
    bool present(const Self& self, int16_t version) const {
      return version >= since_ && (!in_ || in_(version)) && (!when_ || when_(self));
    }
    std::function<HRESULT(const Self&, IStream*, int32_t clearDirty)> write_;
    std::function<HRESULT(Self&, IStream*)> read_;
    int16_t since_ = INT16_MIN;
    bool (*in_)(int16_t version) = nullptr;
    bool (*when_)(const Self&) = nullptr;
  };

  // `versions`: what is written for each document version; the largest is the newest that can be read,
  // `oldest` the oldest.
  StreamForm(std::vector<int16_t> versions, std::initializer_list<Item> items, int16_t oldest = 0)
      : versions_(std::move(versions)), items_(items), oldest_(oldest) {
    for (int16_t version : versions_) newest_ = std::max(newest_, version);
  }

  HRESULT save(const Self& self, IStream* stream, int32_t clearDirty = false) const noexcept {
    const int16_t version = QxStreamGetSaveVersion(QxStreamGetDocumentVersion(stream), versions_);
    if (version == kNothing) return S_OK;
    if (version == kRefused) return write(stream, int16_t{-1});
    RETURN_IF_FAILED(write(stream, version));
    for (const Item& item : items_)
      if (item.present(self, version)) RETURN_IF_FAILED(item.write_(self, stream, clearDirty));
    return S_OK;
  }
  HRESULT load(Self& self, IStream* stream) const noexcept {
    int16_t version = 0;
    RETURN_IF_FAILED(read(stream, version));
    if (version < oldest_ || version > newest_) return refuseVersion();
    for (const Item& item : items_)
      if (item.present(self, version)) RETURN_IF_FAILED(item.read_(self, stream));
    return S_OK;
  }

 private:
  std::vector<int16_t> versions_;
  std::vector<Item> items_;
  int16_t oldest_;
  int16_t newest_ = 0;
};

// IPersistStream by Self::streamForm. Setters set `dirty_`.
struct Streamed {
  using Interface = IPersistStream;
  template <class Self>
  class Body : public Face<Self, IPersistStream> {
   public:
    HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, Self::about.clsid); }
    HRESULT IsDirty() noexcept override { return dirty_ ? S_OK : S_FALSE; }
    HRESULT Load(IStream* stream) noexcept override {
      if (!stream) return E_POINTER;
      RETURN_IF_FAILED(Self::streamForm.load(static_cast<Self&>(*this), stream));
      dirty_ = false;
      return S_OK;
    }
    HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
      if (!stream) return E_POINTER;
      RETURN_IF_FAILED(Self::streamForm.save(static_cast<const Self&>(*this), stream, clearDirty));
      if (clearDirty) dirty_ = false;
      return S_OK;
    }
    HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }

   protected:
    // What setters do: the member changes, and there is something to save.
    template <class T, class U>
    HRESULT set(T& member, const U& value) noexcept {
      member = value;
      dirty_ = true;
      return S_OK;
    }
    HRESULT set(std::u16string& member, BSTR text) noexcept {
      RETURN_IF_FAILED(keep(member, text));
      dirty_ = true;
      return S_OK;
    }
    bool dirty_ = false;
  };
};

// --- XML and JSON ----------------------------------------------------------------------------------

// An enumeration's values and the texts by which documents name them.
struct NamedValue {
  int32_t value;
  const char16_t* name;
};
using NamedValues = std::span<const NamedValue>;
// Null for a value without a name.
const char16_t* nameOf(NamedValues values, int32_t value) noexcept;
enum class LetterCase { Matters, Ignored };
bool valueOf(NamedValues values, std::u16string_view name, int32_t& value,
             LetterCase letterCase = LetterCase::Matters) noexcept;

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
                  return fail<IXMLSerialize>(error::InvalidRestParameter, text.view());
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

// --- Copying and comparing -------------------------------------------------------------------------

// What IClone answers about no object and about one of another class.
struct CloneResults {
  HRESULT assignNull = E_POINTER, assignForeign = E_FAIL;
  HRESULT compareNull = S_FALSE, compareForeign = S_FALSE;
};

// IClone by the class's `HRESULT copyTo(Self&)` and `bool isEqual(Self&)`, and its `cloneResults` when
// they aren't the usual ones.
struct Cloned {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      if (!clone) return E_POINTER;
      *clone = nullptr;
      return guard([&]() -> HRESULT {
        const auto copy = make<Self, IClone>();
        RETURN_IF_FAILED(self().copyTo(*implementationOf<Self>(copy.get())));
        return answer(clone, copy);
      });
    }
    HRESULT Assign(IClone* source) noexcept override {
      if (!source) return results().assignNull;
      Self* other = implementationOf<Self>(source);
      return other ? guard([&] { return other->copyTo(self()); }) : results().assignForeign;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
      if (!equal) return E_POINTER;
      *equal = VARIANT_FALSE;
      if (!other) return results().compareNull;
      Self* same = implementationOf<Self>(other);
      if (!same) return results().compareForeign;
      RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      if (!identical) return E_POINTER;
      *identical = flag(other == this);
      if (!other) return results().compareNull;
      return *identical ? S_OK : S_FALSE;
    }

   private:
    static constexpr CloneResults results() {
      if constexpr (requires { Self::cloneResults; })
        return Self::cloneResults;
      else
        return {};
    }
    Self& self() { return static_cast<Self&>(*this); }
  };
};

// IClone for classes that take any object with interface I as one of theirs, by their
// `HRESULT assign(I&)` and `bool isEqual(I&)`.
template <class I>
struct ClonedAs {
  using Interface = IClone;
  template <class Self>
  struct Body : Face<Self, IClone> {
    HRESULT Clone(IClone** clone) noexcept override {
      if (!clone) return E_POINTER;
      *clone = nullptr;
      return guard([&]() -> HRESULT {
        const auto copy = make<Self, IClone>();
        RETURN_IF_FAILED(copy->Assign(this));
        return answer(clone, copy);
      });
    }
    HRESULT Assign(IClone* source) noexcept override {
      const auto other = query<I>(source);
      return other ? guard([&] { return self().assign(*other); }) : E_POINTER;
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
      if (!equal) return E_POINTER;
      *equal = VARIANT_FALSE;
      const auto same = query<I>(other);
      if (same) RETURN_IF_FAILED(guard([&] { *equal = flag(self().isEqual(*same)); }));
      return *equal ? S_OK : S_FALSE;
    }
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
      if (!identical) return E_POINTER;
      *identical = flag(other == this);
      return *identical ? S_OK : S_FALSE;
    }

   private:
    Self& self() { return static_cast<Self&>(*this); }
  };
};

// Whether two held objects are equal by their own judgement, streams of bytes by their content; both
// absent is equal.
[[nodiscard]] HRESULT compareObjects(IUnknown* a, IUnknown* b, bool& equal) noexcept;
[[nodiscard]] bool equalObjects(IUnknown* a, IUnknown* b) noexcept;  // not when they can't tell
// Whether two values have the same type and the same content; objects judge for themselves.
[[nodiscard]] bool equalValues(const VARIANT& a, const VARIANT& b) noexcept;
// A copy that the object makes itself, or another stream with the same bytes; null for null and for
// what is neither. Raises Failure when the copy fails.
[[nodiscard]] Ref<IUnknown> cloneObject(IUnknown* object);
template <class I>
[[nodiscard]] Ref<I> cloneOf(const Ref<I>& object) {
  return query<I>(cloneObject(object.get()));
}
// For those who can't go on without: E_NOINTERFACE where there is no copy.
template <class I>
[[nodiscard]] HRESULT copyObject(I* object, Ref<I>& copy) noexcept {
  copy = nullptr;
  RETURN_IF_FAILED(guard([&] { copy = query<I>(cloneObject(object)); }));
  return copy ? S_OK : E_NOINTERFACE;
}

}  // namespace vorn

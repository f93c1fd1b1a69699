// The template for the ordered collection classes, including their stream, XML and JSON forms.
//
//   class FieldArray final : public XMLObjectArray<FieldArray, IFieldArray> {
//    public:
//     static constexpr ClassInfo about{.clsid = CLSID_FieldArray, .xmlType = u"ArrayOfField"};
//     static constexpr int32_t minimumVersion = 1;  // the oldest document version that supports it
//     static constexpr BSTR elementName = u"Field"_bstr, arrayType = u"ArrayOfField"_bstr;
//   };
//
// Everything that depends on the element type is a hook: a static function such as CopyElement or SaveElement,
// which the template calls through Self. The class or an intermediate base defines the hooks.
#pragma once

#include <vorn/collection_classes.h>

#include "framework/cloning/stream_clone.h"
#include "framework/collections/base_array.h"
#include "framework/documents/document.h"
#include "framework/streams/stream.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/text_literal.h"

namespace vorn {

template <class Self, class IColl, class... More>
class XMLArray
    : public Implements<Self, IColl, IXMLSerialize, IJSONArraySerialize, IDocumentVersionSupport, IXMLVersionSupport,
                        More..., IPersistStream, Also<IPersist, IPersistStream>, QXClone> {
 public:
  using Element = typename IColl::Element;

  ~XMLArray() override { releaseAll(); }

  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, elements_.count()); }
  HRESULT get_Element(int32_t index, Element* element) noexcept override {
    if (!element) return E_POINTER;
    return has(index) ? Self::CopyElement(elements_[index], *element) : E_INVALIDARG;
  }
  HRESULT Remove(int32_t index) noexcept override {
    if (!has(index)) return E_INVALIDARG;
    drop(index);
    dirty_ = true;
    return S_OK;
  }
  HRESULT RemoveAll() noexcept override {
    releaseAll();
    dirty_ = true;
    return S_OK;
  }
  HRESULT Add(Element element) noexcept { return Insert(-1, element); }
  HRESULT Insert(int32_t index, Element element) noexcept {
    if (index < -1 || index > elements_.count()) return E_INVALIDARG;
    RETURN_IF_FAILED(insert(index, [&](Element& copy) { return Self::CopyElement(element, copy); }));
    dirty_ = true;
    return S_OK;
  }
  HRESULT Replace(int32_t index, Element element) noexcept {
    if (!has(index)) return E_INVALIDARG;
    Element copy{};
    RETURN_IF_FAILED(Self::CopyElement(element, copy));
    std::swap(elements_[index], copy);
    Self::ReleaseElement(copy);
    dirty_ = true;
    return S_OK;
  }

  // A failed Load would leave a part of the source's elements, so a new array is loaded first.
  HRESULT Assign(IClone* source) noexcept override {
    return guard([&] {
      const auto whole = make<Self, Self>();
      RETURN_IF_FAILED(assignThroughStream(static_cast<Face<Self, IClone>*>(whole.get()), source));
      elements_.swap(whole->elements_);
      dirty_ = false;
      return S_OK;
    });
  }

  HRESULT GetClassID(Guid* clsid) noexcept override { return answer(clsid, Self::about.clsid); }
  HRESULT IsDirty() noexcept override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT GetSizeMax(uint64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT Save(IStream* stream, int32_t clearDirty) noexcept override {
    if (!stream) return E_POINTER;
    RETURN_IF_FAILED(write(stream, kStreamVersion));
    RETURN_IF_FAILED(write(stream, elements_.count()));
    for (int32_t i = 0; i < elements_.count(); ++i)
      RETURN_IF_FAILED(Self::SaveElement(stream, clearDirty, elements_[i]));
    if (clearDirty) dirty_ = false;
    return S_OK;
  }
  // After a failure the array keeps the elements read so far. The count is untrusted, so nothing is reserved.
  HRESULT Load(IStream* stream) noexcept override {
    if (!stream) return E_POINTER;
    int16_t version = 0;
    RETURN_IF_FAILED(read(stream, version));
    if (version > kStreamVersion) return refuseVersion();
    int32_t count = 0;
    RETURN_IF_FAILED(read(stream, count));
    releaseAll();
    for (; count > 0; --count)
      RETURN_IF_FAILED(insert(-1, [&](Element& element) { return Self::LoadElement(stream, element); }));
    dirty_ = false;
    return S_OK;
  }

  HRESULT Serialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->put_TypeName(Self::arrayType));
    RETURN_IF_FAILED(data->put_TypeNamespaceURI(kNamespace));
    for (int32_t i = 0; i < elements_.count(); ++i) RETURN_IF_FAILED(Self::WriteElementXML(data, elements_[i]));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    return readAll(data, [&](int32_t i, Element& element) { return Self::ReadElementXML(data, i, element); });
  }

  HRESULT ToJSON(IPropertySet* options, IJSONArray* json) noexcept override {
    if (!json) return E_POINTER;
    for (int32_t i = 0; i < elements_.count(); ++i)
      RETURN_IF_FAILED(Self::WriteElementJSON(options, json, elements_[i]));
    return S_OK;
  }
  HRESULT FromJSON(IPropertySet* options, IJSONArray* json) noexcept override {
    if (!json) return E_POINTER;
    return readAll(json, [&](int32_t i, Element& element) { return Self::ReadElementJSON(options, json, i, element); });
  }

  HRESULT IsSupportedAtVersion(int32_t documentVersion, VARIANT_BOOL* supported) noexcept override {
    return answer(supported, documentVersion >= Self::minimumVersion);
  }
  HRESULT ConvertToSupportedObject(int32_t, IUnknown** object) noexcept override {
    return answer(object, Ref<IUnknown>());
  }
  HRESULT get_MinNamespaceSupported(BSTR* uri) noexcept override {
    return answer(uri, XmlNamespaceUtil::MapVersionToNamespace(Self::minimumVersion));
  }

  // Default hooks for plain values. A class must add the stream, XML and JSON hooks.
  static HRESULT CopyElement(const Element& source, Element& copy) noexcept {
    copy = source;
    return S_OK;
  }
  static void ReleaseElement(Element&) noexcept {}

 protected:
  static constexpr BSTR kNamespace = operator""_bstr<c_xml_ns_vorn>();

  bool has(int32_t index) const noexcept { return index >= 0 && index < elements_.count(); }
  void drop(int32_t index) noexcept {
    Element element = elements_[index];
    elements_.RemoveAt(index);
    Self::ReleaseElement(element);
  }

  BaseArray<Element> elements_;

 private:
  static constexpr int16_t kStreamVersion = 1;

  void releaseAll() noexcept {
    for (int32_t i = 0; i < elements_.count(); ++i) Self::ReleaseElement(elements_[i]);
    elements_.Clear();
  }

  // Inserts the element that `fill` produces. If `fill` returns S_FALSE, nothing is inserted.
  template <class Fill>
  HRESULT insert(int32_t index, Fill&& fill) noexcept {
    Element element{};
    if (const HRESULT result = fill(element); result != S_OK) return result;
    if (elements_.InsertAt(element, index)) return S_OK;
    Self::ReleaseElement(element);
    return E_OUTOFMEMORY;
  }

  // Replaces the contents with the elements of an XML or JSON document.
  template <class Document, class Read>
  HRESULT readAll(Document* document, Read&& read) noexcept {
    static_cast<void>(RemoveAll());
    int32_t count = 0;
    RETURN_IF_FAILED(document->get_Count(&count));
    if (!elements_.Reset(count)) return E_OUTOFMEMORY;
    for (int32_t i = 0; i < count; ++i)
      RETURN_IF_FAILED(insert(-1, [&](Element& element) { return read(i, element); }));
    return S_OK;
  }

  bool dirty_ = false;
};

// A collection that holds a reference to each of its objects. The objects serialize themselves.
template <class Self, class IColl, class... More>
class XMLObjectArray : public XMLArray<Self, IColl, IXMLObjectArrayImpl, More...> {
  using I = std::remove_pointer_t<typename IColl::Element>;

 public:
  HRESULT get_Object(int32_t index, IUnknown** object) noexcept override {
    if (!object) return E_POINTER;
    return this->has(index) ? answer(object, this->elements_[index]) : E_INVALIDARG;
  }
  HRESULT RemoveObject(IUnknown* object) noexcept override {
    if (!object) return E_POINTER;
    for (int32_t i = 0; i < this->elements_.count(); ++i) {
      if (!sameObject(this->elements_[i], object)) continue;
      this->drop(i);
      return S_OK;
    }
    return S_FALSE;
  }

  static HRESULT CopyElement(I* source, I*& copy) noexcept { return answer(&copy, source); }
  static void ReleaseElement(I* element) noexcept {
    if (element) element->Release();
  }

  // Fails for null, because LoadElement refuses it and the whole collection would be unreadable.
  static HRESULT SaveElement(IStream* stream, int32_t clearDirty, I* element) noexcept {
    return element ? SaveObject(element, stream, clearDirty) : E_UNEXPECTED;
  }
  static HRESULT LoadElement(IStream* stream, I*& element) noexcept {
    Ref<IUnknown> object;
    RETURN_IF_FAILED(read(stream, object));
    return object ? take(object, element) : E_UNEXPECTED;
  }

  static HRESULT WriteElementXML(IXMLSerializeData* data, I* element) noexcept {
    return data->AddObject(Self::elementName, element);
  }
  static HRESULT ReadElementXML(IXMLSerializeData* data, int32_t index, I*& element) noexcept {
    Ref<IUnknown> object;
    RETURN_IF_FAILED(data->GetObject(index, Self::kNamespace, Self::elementName, object.out()));
    return object ? take(object, element) : S_FALSE;
  }

  // An element that has no JSON form is left out.
  static HRESULT WriteElementJSON(IPropertySet* options, IJSONArray* json, I* element) noexcept {
    if (const auto object = query<IJSONObjectSerialize>(element)) return json->AddSerializable(options, object.get());
    if (const auto array = query<IJSONArraySerialize>(element)) return json->AddSerializableArray(options, array.get());
    return S_OK;
  }
  static HRESULT ReadElementJSON(IPropertySet* options, IJSONArray* json, int32_t index, I*& element) noexcept {
    Ref<IUnknown> object;
    VARIANT_BOOL found = VARIANT_TRUE;
    const auto made = [&](HRESULT result) { return succeeded(result) && object; };
    if (!made(json->GetSerializable(options, index, object.out(), &found)) &&
        !made(json->GetSerializableOfType(options, index, Self::elementName, object.out(), &found)) &&
        !made(json->GetSerializableArray(options, index, Self::elementName, object.out(), &found)))
      return E_FAIL;
    return take(object, element);
  }

 private:
  static HRESULT take(const Ref<IUnknown>& object, I*& element) noexcept {
    element = query<I>(object).detach();
    return element ? S_OK : E_NOINTERFACE;
  }
};

// Catalog objects are stored in the catalog's tables, so their collections have no stream form.
template <class Self, class IColl>
using CatalogXMLObjectArray = XMLObjectArray<Self, IColl, Refuse<IPersistStream>, Refuse<IPersist>>;

}  // namespace vorn

// Creates and deserializes the objects of an XML document.
#include <fmt/format.h>

#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_context.h"
#include "framework/xml/xml_elements.h"
#include "framework/xml/xml_names.h"
#include "framework/xml/xml_objects.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// One reader serves the whole document. Its methods apply to the innermost object that is being read.
class XmlObjectReader final : public Implements<XmlObjectReader, IXMLSerializeData, IXMLSerializeData64> {
 public:
  static constexpr ClassInfo about{.name = u"XmlObjectReader"};

  // `document` is used only while readRoot runs.
  XmlObjectReader(const XmlElements& document, XmlContext context)
      : context_(std::move(context)), document_(document) {}

  HRESULT readRoot(Ref<IUnknown>& object) {
    return readObject(document_.root(), toUtf16(document_.root().name), object);
  }

  HRESULT get_TypeName(BSTR* name) noexcept override {
    return level_ ? answer(name, text(innermost().type)) : E_UNEXPECTED;
  }
  HRESULT get_TypeNamespaceURI(BSTR* uri) noexcept override {
    return level_ ? answer(uri, text(innermost().typeNamespace)) : E_UNEXPECTED;
  }
  HRESULT get_Properties(IPropertySet** properties) noexcept override {
    return answer(properties, context_.properties);
  }
  HRESULT get_DocumentNamespaceURI(BSTR* uri) noexcept override {
    if (level_ && document_.root().typeNamespace) return answer(uri, text(document_.root().typeNamespace));
    return answer(uri, std::u16string_view(c_xml_ns_vorn));
  }
  HRESULT SetFlag(BSTR name, VARIANT_BOOL value) noexcept override { return context_.setFlag(name, value); }
  HRESULT GetFlag(BSTR name, VARIANT_BOOL* value) noexcept override {
    return produce(value, [&] { return context_.flag(name); });
  }

  HRESULT Find(BSTR name, int32_t* index) noexcept override {
    if (!index) return E_POINTER;
    *index = -1;
    if (!level_) return E_UNEXPECTED;
    // Start at the last match, because objects usually read their members in the order in which they wrote
    // them.
    Position& position = positions_[level_ - 1];
    const auto children = document_.children(*position.element);
    for (size_t i = 0, at = position.child; i < children.size(); ++i, ++at) {
      if (at == children.size()) at = 0;
      if (!sameText(children[at].name, view(name))) continue;
      position.child = at;
      *index = static_cast<int32_t>(at);
      return S_OK;
    }
    return S_FALSE;
  }
  HRESULT get_Count(int32_t* count) noexcept override {
    RETURN_IF_FAILED(clearOut(count));
    return level_ ? answer(count, document_.children(innermost()).size()) : E_UNEXPECTED;
  }

  HRESULT GetString(int32_t index, BSTR* value) noexcept override {
    return read(index, value,
                [&](const XmlElement& element) { return readXmlString(element, document_.text(element), value); });
  }
  HRESULT GetBoolean(int32_t index, VARIANT_BOOL* value) noexcept override {
    bool yes = false;
    RETURN_IF_FAILED(get(index, &yes));
    return answer(value, yes);
  }
  HRESULT GetByte(int32_t index, uint8_t* value) noexcept override { return get(index, value); }
  HRESULT GetShort(int32_t index, int16_t* value) noexcept override { return get(index, value); }
  HRESULT GetInteger(int32_t index, int32_t* value) noexcept override { return get(index, value); }
  HRESULT GetLong64(int32_t index, int64_t* value) noexcept override { return get(index, value); }
  HRESULT GetFloat(int32_t index, float* value) noexcept override { return get(index, value); }
  HRESULT GetDouble(int32_t index, double* value) noexcept override { return get(index, value); }
  HRESULT GetDate(int32_t index, double* date) noexcept override {
    return read(index, date, [&](const XmlElement& element) { return readDate(document_.text(element), *date); });
  }
  HRESULT GetByteArray(int32_t index, SAFEARRAY** bytes) noexcept override {
    return read(index, bytes, [&](const XmlElement& element) {
      return element.hasChildren ? DISP_E_TYPEMISMATCH : readBytes(document_.text(element), *bytes);
    });
  }
  HRESULT GetVariant(int32_t index, VARIANT* value) noexcept override {
    if (value) VariantInit(value);
    const XmlElement* element = child(index);
    const bool isObject = element && element->type && text(element->typeNamespace) != kXsd.text;
    if (!value || !isObject)
      return read(index, value,
                  [&](const XmlElement& each) { return readXmlValue(each, document_.text(each), *value); });
    Ref<IUnknown> object;
    RETURN_IF_FAILED(guard([&] { return readObject(*element, {}, object); }));
    value->vt = VT_UNKNOWN;
    value->punkVal = object.detach();
    return S_OK;
  }
  HRESULT GetObject(int32_t index, BSTR, BSTR typeName, IUnknown** object) noexcept override {
    RETURN_IF_FAILED(clearOut(object));
    const XmlElement* element = child(index);
    if (!element) return E_INVALIDARG;
    return guard([&] {
      Ref<IUnknown> made;
      const HRESULT result = readObject(*element, view(typeName), made);
      *object = made.detach();
      return result;
    });
  }

  HRESULT put_TypeName(BSTR) noexcept override { return E_UNEXPECTED; }
  HRESULT put_TypeNamespaceURI(BSTR) noexcept override { return E_UNEXPECTED; }
  HRESULT AddString(BSTR, BSTR) noexcept override { return E_UNEXPECTED; }
  HRESULT AddBoolean(BSTR, VARIANT_BOOL) noexcept override { return E_UNEXPECTED; }
  HRESULT AddByte(BSTR, uint8_t) noexcept override { return E_UNEXPECTED; }
  HRESULT AddShort(BSTR, int16_t) noexcept override { return E_UNEXPECTED; }
  HRESULT AddInteger(BSTR, int32_t) noexcept override { return E_UNEXPECTED; }
  HRESULT AddLong64(BSTR, int64_t) noexcept override { return E_UNEXPECTED; }
  HRESULT AddFloat(BSTR, float) noexcept override { return E_UNEXPECTED; }
  HRESULT AddDouble(BSTR, double) noexcept override { return E_UNEXPECTED; }
  HRESULT AddByteArray(BSTR, SAFEARRAY*) noexcept override { return E_UNEXPECTED; }
  HRESULT AddObject(BSTR, IUnknown*) noexcept override { return E_UNEXPECTED; }
  HRESULT AddDate(BSTR, double) noexcept override { return E_UNEXPECTED; }
  HRESULT AddVariant(BSTR, const VARIANT*) noexcept override { return E_UNEXPECTED; }

 private:
  struct Position {
    const XmlElement* element;
    size_t child;  // the index that Find returned last
  };

  static std::string_view text(const char* text) noexcept { return text ? text : ""; }
  const XmlElement& innermost() const noexcept { return *positions_[level_ - 1].element; }
  const XmlElement* child(int32_t index) const noexcept {
    if (!level_) return nullptr;
    const auto children = document_.children(innermost());
    return index >= 0 && static_cast<size_t>(index) < children.size() ? &children[index] : nullptr;
  }

  // Reads a simple value. If it is malformed, the error information gives its position.
  template <class T, class Read>
  HRESULT read(int32_t index, T* value, Read&& read) noexcept {
    if (!value) return E_POINTER;
    const XmlElement* element = child(index);
    if (!element) return E_INVALIDARG;
    const HRESULT result = read(*element);
    return result == DISP_E_TYPEMISMATCH || result == DISP_E_OVERFLOW ? reportAt(*element, result) : result;
  }
  template <class T>
  HRESULT get(int32_t index, T* value) noexcept {
    return read(index, value, [&](const XmlElement& element) { return readValue(document_.text(element), *value); });
  }
  HRESULT reportAt(const XmlElement& element, HRESULT result) noexcept {
    return guard([&] {
      return explainXml(result, element.position,
                        fmt::format("the element \"{}\" has no value of the expected kind", element.name));
    });
  }

  // The element's own type takes precedence over `expectedType`, which is often only a base type.
  HRESULT readObject(const XmlElement& element, std::u16string_view expectedType, Ref<IUnknown>& object) {
    if (element.isNull) return S_OK;
    if (!trimmed(document_.text(element)).empty()) return reportAt(element, DISP_E_TYPEMISMATCH);
    if (!element.type && !element.hasChildren) return S_OK;
    Guid clsid;
    if (!(element.type ? findXmlType(element.type, clsid) : findXmlType(expectedType, clsid))) {
      return explainXml(
          REGDB_E_CLASSNOTREG, element.position,
          fmt::format("no class is known for the type \"{}\"", element.type ? element.type : toUtf8(expectedType)));
    }
    Ref<IXMLSerialize> made;
    RETURN_IF_FAILED(create(clsid, made));
    if (level_ == positions_.size()) positions_.emplace_back();
    positions_[level_++] = {&element, 0};
    const size_t flags = context_.flags.size();
    const HRESULT result = made->Deserialize(this);
    context_.flags.resize(flags);
    --level_;
    if (succeeded(result)) object = query<IUnknown>(made);
    return failed(result) ? result : S_OK;
  }

  XmlContext context_;
  const XmlElements& document_;
  std::vector<Position> positions_;
  size_t level_ = 0;
};

HRESULT deserializeObject(const XmlElements& elements, XmlContext context, Ref<IUnknown>& object) noexcept {
  return guard([&] { return make<XmlObjectReader, XmlObjectReader>(elements, std::move(context))->readRoot(object); });
}

HRESULT loadXml(std::string_view xml, IPropertySet* properties, Ref<IUnknown>& object) noexcept {
  object = nullptr;
  return guard([&] {
    XmlElements elements;
    XmlParser parser(elements);
    parser.parse(xml);
    const HRESULT result = deserializeObject(elements, XmlContext(properties), object);
    const XmlElement& root = elements.root();
    if (failed(result) || object || root.isNull) return result;
    return explainXml(REGDB_E_CLASSNOTREG, root.position,
                      fmt::format("the element \"{}\" is empty and names no class", root.name));
  });
}

}  // namespace vorn

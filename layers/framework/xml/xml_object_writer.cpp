// Serializes an object graph directly to XML text, without building a tree.
#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_context.h"
#include "framework/xml/xml_names.h"
#include "framework/xml/xml_objects.h"
#include "framework/xml/xml_text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn {

// One writer serves the whole document. Its methods apply to the innermost object that is being written.
class XmlObjectWriter final : public Implements<XmlObjectWriter, IXMLSerializeData, IXMLSerializeData64> {
 public:
  static constexpr ClassInfo about{.name = u"XmlObjectWriter"};

  XmlObjectWriter(XmlContext context, XmlScope scope) : context_(std::move(context)), scope_(std::move(scope)) {}

  // The scope must have its default prefixes.
  HRESULT writeDocument(std::u16string_view name, IUnknown* object, std::string& xml) noexcept {
    return guard([&] {
      xml_.reserve(4096);
      const HRESULT result = element(name, [&] {
        xml_.append(" xmlns:xsi=\"").append(kXsi).append("\" xmlns:xs=\"").append(kXsd).append("\" xmlns:vorn=");
        appendXmlAttributeValue(xml_, scope_.documentNamespace);
        return writeObject(object);
      });
      if (succeeded(result)) xml = std::move(xml_);
      return result;
    });
  }
  SerializedObject writeFragment(IUnknown* object) {
    xml_.reserve(512);
    check(writeObject(object));
    return {object ? elements_.front().type : "", std::move(xml_)};
  }

  HRESULT put_TypeName(BSTR name) noexcept override {
    return changeType([&](Element& element) {
      element.type.clear();
      appendXmlName(element.type, view(name));
    });
  }
  HRESULT put_TypeNamespaceURI(BSTR uri) noexcept override {
    return changeType([&](Element& element) { element.typeNamespace = view(uri); });
  }
  HRESULT get_TypeName(BSTR* name) noexcept override {
    return level_ ? answer(name, std::string_view(innermost().type)) : E_UNEXPECTED;
  }
  HRESULT get_TypeNamespaceURI(BSTR* uri) noexcept override {
    return level_ ? answer(uri, std::u16string_view(innermost().typeNamespace)) : E_UNEXPECTED;
  }
  HRESULT get_Properties(IPropertySet** properties) noexcept override {
    return answer(properties, context_.properties);
  }
  HRESULT get_DocumentNamespaceURI(BSTR* uri) noexcept override {
    return answer(uri, std::u16string_view(scope_.documentNamespace));
  }
  HRESULT SetFlag(BSTR name, VARIANT_BOOL value) noexcept override { return context_.setFlag(name, value); }
  HRESULT GetFlag(BSTR name, VARIANT_BOOL* value) noexcept override {
    return produce(value, [&] { return context_.flag(name); });
  }

  HRESULT AddString(BSTR name, BSTR value) noexcept override {
    return child(name, [&] { value ? void(appendXmlContent(xml_, view(value))) : appendNull(); });
  }
  HRESULT AddBoolean(BSTR name, VARIANT_BOOL value) noexcept override { return add(name, value != VARIANT_FALSE); }
  HRESULT AddByte(BSTR name, uint8_t value) noexcept override { return add(name, value); }
  HRESULT AddShort(BSTR name, int16_t value) noexcept override { return add(name, value); }
  HRESULT AddInteger(BSTR name, int32_t value) noexcept override { return add(name, value); }
  HRESULT AddLong64(BSTR name, int64_t value) noexcept override { return add(name, value); }
  HRESULT AddFloat(BSTR name, float value) noexcept override { return add(name, value); }
  HRESULT AddDouble(BSTR name, double value) noexcept override { return add(name, value); }
  HRESULT AddDate(BSTR name, double date) noexcept override {
    return child(name, [&] { appendDate(xml_ += '>', date); });
  }
  HRESULT AddByteArray(BSTR name, SAFEARRAY* bytes) noexcept override {
    return child(name, [&] { appendBytes(xml_ += '>', bytes); });
  }
  HRESULT AddObject(BSTR name, IUnknown* object) noexcept override {
    return child(name, [&] { return writeObject(object); });
  }
  HRESULT AddVariant(BSTR name, const VARIANT* value) noexcept override {
    if (!value) return E_POINTER;
    return child(name, [&] { return writeVariant(*value); });
  }

  HRESULT Find(BSTR, int32_t*) noexcept override { return E_UNEXPECTED; }
  HRESULT get_Count(int32_t* count) noexcept override {
    if (count) *count = 0;
    return E_UNEXPECTED;
  }
  HRESULT GetString(int32_t, BSTR*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetBoolean(int32_t, VARIANT_BOOL*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetByte(int32_t, uint8_t*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetShort(int32_t, int16_t*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetInteger(int32_t, int32_t*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetLong64(int32_t, int64_t*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetFloat(int32_t, float*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetDouble(int32_t, double*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetByteArray(int32_t, SAFEARRAY**) noexcept override { return E_UNEXPECTED; }
  HRESULT GetObject(int32_t, BSTR, BSTR, IUnknown**) noexcept override { return E_UNEXPECTED; }
  HRESULT GetDate(int32_t, double*) noexcept override { return E_UNEXPECTED; }
  HRESULT GetVariant(int32_t, VARIANT*) noexcept override { return E_UNEXPECTED; }

 private:
  // The element of an object that is being written. Its type attribute is written before the first child, and
  // is rewritten if the object changes the type afterwards.
  struct Element {
    size_t typeAt = 0, typeEnd = 0;  // offsets in xml_; typeEnd is 0 while the start tag is open
    bool typeChanged = false;
    std::string type;
    std::u16string typeNamespace;

    void start(size_t at) {
      typeAt = at;
      typeEnd = 0;
      type.clear();
      typeNamespace = c_xml_ns_vorn;
    }
  };
  Element& innermost() noexcept { return elements_[level_ - 1]; }

  // Writes an element. `content` is called while the start tag is still open. A failed element is removed, so
  // that the document stays well-formed even if the caller ignores the result.
  template <class Content>
  HRESULT element(std::u16string_view name, Content&& content) {
    const size_t start = xml_.size();
    const HRESULT result = guard([&] {
      appendXmlName(xml_ += '<', name);
      const size_t nameEnd = xml_.size();
      HRESULT written = S_OK;
      if constexpr (std::is_void_v<std::invoke_result_t<Content>>)
        content();
      else
        written = content();
      if (succeeded(written)) (xml_ += "</").append(xml_, start + 1, nameEnd - start - 1) += '>';
      return written;
    });
    if (failed(result)) xml_.resize(start);
    return result;
  }
  template <class Content>
  HRESULT child(BSTR name, Content&& content) noexcept {
    if (!level_) return E_UNEXPECTED;
    return guard([&] {
      if (!innermost().typeEnd) endStartTag();
      return element(view(name), content);
    });
  }
  template <class T>
  HRESULT add(BSTR name, T value) noexcept {
    return child(name, [&] { appendValue(xml_ += '>', value); });
  }

  void appendNull() { (xml_ += ' ').append(scope_.xsi) += ":nil=\"true\">"; }

  HRESULT writeObject(IUnknown* object) {
    if (!object) {
      appendNull();
      return S_OK;
    }
    const auto serializable = query<IXMLSerialize>(object);
    if (!serializable) return E_NOINTERFACE;
    if (scope_.depth + level_ >= kDeepestNesting)
      return explain(E_FAIL, IXMLSerialize::iid, "The objects are nested too deeply for a document.");
    const size_t flags = context_.flags.size();
    if (level_ == elements_.size()) elements_.emplace_back();
    elements_[level_++].start(xml_.size());
    const HRESULT result = guard([&] {
      const HRESULT written = serializable->Serialize(this);
      Element& element = innermost();
      if (!element.typeEnd)
        endStartTag();
      else if (element.typeChanged)
        renameType(element);
      return written;
    });
    --level_;
    context_.flags.resize(flags);
    return result;
  }

  HRESULT writeVariant(const VARIANT& value) {
    if (value.vt == VT_NULL || value.vt == VT_EMPTY) {
      value.vt == VT_NULL ? appendNull() : void(xml_ += '>');
      return S_OK;
    }
    const bool isObject = isObjectType(value.vt);
    if (isObject && value.punkVal) {
      const HRESULT result = writeObject(value.punkVal);
      // Without a type attribute, a reader could not recognize the value as an object.
      return failed(result) || !elements_[level_].type.empty() ? result : E_FAIL;
    }
    const char* type = xsdTypeOf(isObject ? VARTYPE{VT_UNKNOWN} : value.vt);
    if (!type)
      return refuseVerbatim(DISP_E_BADVARTYPE, IXMLSerializeData::iid, u"A value of this type has no XML form.");
    appendTypeAttribute(xml_, scope_.xsd, type);
    switch (value.vt) {
      case VT_BSTR:
        appendXmlContent(xml_, view(value.bstrVal));
        return S_OK;
      case VT_UNKNOWN:
      case VT_DISPATCH:
        appendNull();
        return S_OK;
      default:
        appendValue(xml_ += '>', value);
        return S_OK;
    }
  }

  template <class Change>
  HRESULT changeType(Change&& change) noexcept {
    if (!level_) return E_UNEXPECTED;
    innermost().typeChanged = true;
    return guard([&] { change(innermost()); });
  }
  void endStartTag() {
    Element& element = innermost();
    appendType(xml_, element);
    element.typeEnd = xml_.size();
    element.typeChanged = false;
    xml_ += '>';
  }
  void renameType(const Element& element) {
    std::string type;
    appendType(type, element);
    xml_.replace(element.typeAt, element.typeEnd - element.typeAt, type);
  }
  void appendType(std::string& xml, const Element& element) const {
    if (element.type.empty()) return;
    std::string_view prefix = scope_.document;
    if (element.typeNamespace.empty()) {
      prefix = "";
    } else if (element.typeNamespace != c_xml_ns_vorn && element.typeNamespace != scope_.documentNamespace) {
      prefix = kForeignTypePrefix;
      appendXmlAttributeValue(xml.append(" xmlns:").append(prefix) += '=', element.typeNamespace);
    }
    appendTypeAttribute(xml, prefix, element.type);
  }
  void appendTypeAttribute(std::string& xml, std::string_view prefix, std::string_view type) const {
    (xml += ' ').append(scope_.xsi) += ":type=\"";
    if (!prefix.empty()) xml.append(prefix) += ':';
    xml.append(type) += '"';
  }

  XmlContext context_;
  const XmlScope scope_;
  std::string xml_;
  std::vector<Element> elements_;  // reused; those below `level_` are being written
  size_t level_ = 0;
};

std::u16string documentNamespaceFor(IPropertySet* properties) {
  std::u16string selected = XmlNamespaceUtil::GetNamespace(properties);
  if (selected.empty()) selected = c_xml_ns_vorn;
  return selected;
}

HRESULT saveXml(IUnknown* object, std::u16string_view elementName, IPropertySet* properties,
                std::string& xml) noexcept {
  return guard([&] {
    return make<XmlObjectWriter, XmlObjectWriter>(XmlContext(properties), XmlScope{documentNamespaceFor(properties)})
        ->writeDocument(elementName, object, xml);
  });
}

SerializedObject serializeObject(IUnknown* object, XmlContext context, XmlScope scope) {
  return make<XmlObjectWriter, XmlObjectWriter>(std::move(context), std::move(scope))->writeFragment(object);
}

}  // namespace vorn

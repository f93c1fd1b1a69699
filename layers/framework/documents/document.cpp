/*
 * Chooses XML namespaces and carries objects to and from JSON text. Saving asks the object for its
 * member or array interface, builds a JSON value through it and prints that; loading parses the
 * entire text before readJson touches the caller's object, so malformed text leaves the object as
 * it was.
 */
#include "framework/documents/document.h"

#include <vorn/collections.h>

#include "framework/json/json_tree.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

std::u16string XmlNamespaceUtil::GetDocumentNamespace(IXMLSerializeData* data) {
  BString uri;
  if (data && hasValue(data->get_DocumentNamespaceURI(uri.out())) && !uri.empty()) return uri.str();
  return c_xml_ns_vorn;
}

std::u16string XmlNamespaceUtil::GetNamespace(IPropertySet* properties) {
  Variant uri;
  if (properties && hasValue(properties->GetProperty(BString(c_xml_doc_ns_property), &uri)) && uri.vt == VT_BSTR)
    return std::u16string(view(uri.bstrVal));
  return {};
}

HRESULT saveJson(IUnknown* object, IPropertySet* options, std::u16string& json) noexcept {
  if (!object) return E_POINTER;
  return guard([&] {
    const auto members = query<IJSONObjectSerialize>(object);
    const auto elements = query<IJSONArraySerialize>(object);
    if (!members && !elements) return E_NOINTERFACE;
    JsonText text;
    // An object that offers both interfaces is written by its members.
    write(text, members ? jsonValue(options, members.get()) : jsonValue(options, elements.get()));
    // Assigned last, so an exception before this leaves json unchanged.
    json = toUtf16(text.str());
    return S_OK;
  });
}

HRESULT loadJson(std::u16string_view json, IPropertySet* options, IUnknown* object) noexcept {
  if (!object) return E_POINTER;
  JsonValue value;
  RETURN_IF_FAILED(parseJson(json, value));
  return readJson(value, options, object);
}

}  // namespace vorn

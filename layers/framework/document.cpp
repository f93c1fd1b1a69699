/*
 * Answers each request to save or load a document with E_NOTIMPL, leaving the output parameters
 * untouched, and reports the current namespace whatever data it is given.
 */
#include "framework/document.h"

namespace vorn {

std::u16string XmlNamespaceUtil::GetDocumentNamespace(IXMLSerializeData*) { return c_xml_ns_vorn; }

HRESULT saveXml(IUnknown*, std::u16string_view, IPropertySet*, std::string&) noexcept { return E_NOTIMPL; }
HRESULT loadXml(std::string_view, IPropertySet*, Ref<IUnknown>&) noexcept { return E_NOTIMPL; }
HRESULT saveJson(IUnknown*, IPropertySet*, std::u16string&) noexcept { return E_NOTIMPL; }
HRESULT loadJson(std::u16string_view, IPropertySet*, IUnknown*) noexcept { return E_NOTIMPL; }

}  // namespace vorn

// Whole documents: an object as XML or JSON text and back, and the versions that documents have.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/serialize.h>

namespace vorn {

// The document versions that exist, as the values that objects are asked for.
inline constexpr int32_t kNewestDocumentVersion = 400;

// The system's XML namespaces; the last one is the current.
inline constexpr char16_t c_xml_ns_vorn_90[] = u"http://www.vorn.example/schemas/9.0";
inline constexpr char16_t c_xml_ns_vorn_92[] = u"http://www.vorn.example/schemas/9.2";
inline constexpr char16_t c_xml_ns_vorn_93[] = u"http://www.vorn.example/schemas/9.3";
inline constexpr char16_t c_xml_ns_vorn_10[] = u"http://www.vorn.example/schemas/10.0";
inline constexpr char16_t c_xml_ns_vorn_101[] = u"http://www.vorn.example/schemas/10.1";
inline constexpr char16_t c_xml_ns_vorn[] = u"http://www.vorn.example/schemas/current";

// Those of the XML schema, whose types say what kind a value is.
inline constexpr char16_t c_xml_ns_xsd[] = u"http://www.w3.org/2001/XMLSchema";
inline constexpr char16_t c_xml_ns_xsi[] = u"http://www.w3.org/2001/XMLSchema-instance";

// Objects may stand in objects so deep; neither side writes or reads a deeper document.
inline constexpr size_t kDeepestNesting = 250;

namespace XmlNamespaceUtil {
std::u16string_view MapVersionToNamespace(int32_t documentVersion) noexcept;
int32_t MapNamespaceToVersion(std::u16string_view uri) noexcept;
// The namespace that the document being written or read declares.
std::u16string GetDocumentNamespace(IXMLSerializeData* data);
// The one that a document's properties ask for; empty when they don't.
std::u16string GetNamespace(IPropertySet* properties);
}  // namespace XmlNamespaceUtil

// Properties of a document that objects look at while they are written or read.
inline constexpr char16_t c_xml_doc_ns_property[] = u"DocumentNamespace";

// An object's XML document, UTF-8. `properties` may be null; the document namespace in it decides
// for which version the objects write themselves.
HRESULT saveXml(IUnknown* object, std::u16string_view elementName, IPropertySet* properties, std::string& xml) noexcept;
// Makes the object that the document's type name asks for. Bad text fails with its line and column
// in the error information.
HRESULT loadXml(std::string_view xml, IPropertySet* properties, Ref<IUnknown>& object) noexcept;

// The class that a document's type name means, among all classes in the process.
bool findXmlType(std::u16string_view typeName, Guid& clsid) noexcept;

// An object's JSON text: an object or an array, as the object offers it.
HRESULT saveJson(IUnknown* object, IPropertySet* options, std::u16string& json) noexcept;
HRESULT loadJson(std::u16string_view json, IPropertySet* options, IUnknown* object) noexcept;

}  // namespace vorn

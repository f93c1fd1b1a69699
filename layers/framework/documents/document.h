// The versions and namespaces of XML and JSON documents.
#pragma once

#include <string>
#include <string_view>

#include <vorn/persistence.h>
#include <vorn/serialize.h>

namespace vorn {

// Objects are written for this document version unless the caller selects an older one.
inline constexpr int32_t kNewestDocumentVersion = 400;

// The XML namespaces of the document versions, oldest first.
inline constexpr char16_t c_xml_ns_vorn_90[] = u"http://www.vorn.example/schemas/9.0";
inline constexpr char16_t c_xml_ns_vorn_92[] = u"http://www.vorn.example/schemas/9.2";
inline constexpr char16_t c_xml_ns_vorn_93[] = u"http://www.vorn.example/schemas/9.3";
inline constexpr char16_t c_xml_ns_vorn_10[] = u"http://www.vorn.example/schemas/10.0";
inline constexpr char16_t c_xml_ns_vorn_101[] = u"http://www.vorn.example/schemas/10.1";
inline constexpr char16_t c_xml_ns_vorn[] = u"http://www.vorn.example/schemas/current";

// The XML Schema namespaces, used for the types of simple values.
inline constexpr char16_t c_xml_ns_xsd[] = u"http://www.w3.org/2001/XMLSchema";
inline constexpr char16_t c_xml_ns_xsi[] = u"http://www.w3.org/2001/XMLSchema-instance";

// The maximum nesting depth of a document, for both reading and writing.
inline constexpr size_t kDeepestNesting = 250;

namespace XmlNamespaceUtil {
std::u16string_view MapVersionToNamespace(int32_t documentVersion) noexcept;
// An unknown namespace gives the newest version.
int32_t MapNamespaceToVersion(std::u16string_view uri) noexcept;
// Returns the namespace of the document being written or read; the current namespace if it has none.
std::u16string GetDocumentNamespace(IXMLSerializeData* data);
// Returns the namespace that the properties select, or an empty string.
std::u16string GetNamespace(IPropertySet* properties);
}  // namespace XmlNamespaceUtil

// The name of the property that selects a document's namespace.
inline constexpr char16_t c_xml_doc_ns_property[] = u"DocumentNamespace";

// Finds the class for a document type name, among all classes in the process.
bool findXmlType(std::u16string_view typeName, Guid& clsid) noexcept;

}  // namespace vorn

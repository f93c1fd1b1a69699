// Converts between an object that implements IXMLSerialize and one element of a larger document.
#pragma once

#include <string>

#include "framework/xml/xml_context.h"
#include "framework/xml/xml_elements.h"

namespace vorn {

// Returns the namespace that the properties select, or else the current one.
std::u16string documentNamespaceFor(IPropertySet* properties);

// What an object's element may rely on from the elements around it.
struct XmlScope {
  std::u16string documentNamespace;
  // The prefixes of that namespace and of the XML Schema namespaces. None is empty or kForeignTypePrefix.
  std::string document = "vorn", xsd = "xs", xsi = "xsi";
  size_t depth = 0;  // the number of enclosing elements
};
// An object whose type is in another namespace declares this prefix on its own element.
inline constexpr char kForeignTypePrefix[] = "ns";

struct SerializedObject {
  std::string type;  // empty for a null object
  // Everything between the name in the start tag and the end tag: attributes, the closing bracket and the children.
  std::string xml;
};

// Throws on failure.
SerializedObject serializeObject(IUnknown* object, XmlContext context, XmlScope scope);

// Creates the object that the root of `elements` describes, which may be null.
HRESULT deserializeObject(const XmlElements& elements, XmlContext context, Ref<IUnknown>& object) noexcept;

}  // namespace vorn

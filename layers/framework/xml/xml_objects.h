// Converts between an object that implements IXMLSerialize and one element of a larger document.
#pragma once

#include <string>

#include "framework/xml/xml_context.h"
#include "framework/xml/xml_elements.h"

namespace vorn {

struct SerializedObject {
  std::string type;  // empty for a null object
  // The namespace that the prefix "vorn" must stand for. The text also uses the prefixes "xs" and "xsi".
  std::u16string documentNamespace;
  // Everything between the name in the start tag and the end tag: attributes, the closing bracket and the children.
  std::string xml;
};

// `depth` is the number of elements around the object. Throws on failure.
SerializedObject serializeObject(IUnknown* object, XmlContext context, size_t depth);

// Creates the object that the root of `elements` describes, which may be null.
HRESULT deserializeObject(const XmlElements& elements, XmlContext context, Ref<IUnknown>& object) noexcept;

}  // namespace vorn

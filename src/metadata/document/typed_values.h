// Reads and writes the content of an element according to its vornXmlPropertyType. The functions throw on a failure.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include <vorn/metadata.h>

#include "core/metadata/sync_writer.h"
#include "framework/xml_tree/xml_tree.h"

namespace vorn {

inline constexpr std::string_view kOriginalFileName = "OriginalFileName";

// Both throw E_FAIL unless the node is an element. An unknown type counts as vornXmlText.
vornXmlPropertyType propertyTypeOf(XmlNode element);
void setPropertyType(XmlNode element, int32_t type);

// Returns the attribute as VT_BSTR, or VT_NULL if it is absent. Throws E_FAIL unless the node is an element.
Variant attributeValue(XmlNode element, std::u16string_view name);
// Returns the text of a value that is to be stored as a string, in the form for programs.
std::string storedTextOf(const VARIANT* value);
// Returns a value that was read as a string: empty for VT_EMPTY and VT_NULL. Throws E_FAIL for an object.
BString readTextOf(const VARIANT& value);
// The same for the first value of an array; none if there is no array.
std::optional<BString> firstTextOf(const VARIANT& values);

enum class EmbeddedFiles { Write, NameOnly };

// Reads an element, or one of its children, as a value of the element's type.
Variant ReadValue(XmlNode node, vornXmlPropertyType type, EmbeddedFiles files = EmbeddedFiles::Write);
// Decodes the Base64 text of a node.
std::string embeddedBytesOf(XmlNode node);
// Returns a new path in the user's private temporary folder, and creates the file if `bytes` is not null. A file with
// a name gets a folder of its own. Only the last component of the name is used.
std::filesystem::path temporaryFile(std::string_view name, const std::string* bytes);

// A value in the form in which it is stored. It is encoded before the document is touched, so that a file or a
// stream that cannot be read leaves the old value in place.
class EncodedValue {
 public:
  EncodedValue(const VARIANT& value, int32_t type);
  // Does nothing if the Sync rule protects the element from the author.
  void writeTo(XmlNode element, MetadataAuthor author) const;

 private:
  int32_t type_;
  std::optional<std::string> text_;  // none: the element keeps its content
  std::optional<std::string> fileName_;
};

}  // namespace vorn

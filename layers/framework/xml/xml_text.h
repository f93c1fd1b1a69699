// How the declaration, names and strings are spelled in XML. Narrow strings are UTF-8.
#pragma once

#include <string>
#include <string_view>

namespace vorn {

inline constexpr std::string_view kUtf8ByteOrderMark = "\xEF\xBB\xBF";

// Returns what stands between "<?xml " and "?>" at the start of the text; empty if there is no declaration.
std::string_view declarationOf(std::string_view text) noexcept;
// Returns the part of a declaration that names the encoding; empty if there is none.
std::string_view encodingNameIn(std::string_view declaration);
// Replaces the encoding's name in the document's declaration, if it has one. The text itself is not converted.
void setDeclaredEncoding(std::string& document, std::string_view encoding);

// Throws if the name is not a valid XML name without a colon.
void appendXmlName(std::string& xml, std::u16string_view name);
// Appends character data. Returns false on reaching a character that XML cannot represent.
bool appendXmlText(std::string& xml, std::u16string_view text);
// Appends a value in quotes. Throws if it has a character that XML cannot represent.
void appendXmlAttributeValue(std::string& xml, std::u16string_view value);
// Closes the open start tag and appends any string. Returns true if that needed escaping (see kEscaped).
bool appendXmlContent(std::string& xml, std::u16string_view text);

// Convert to and from the text of an element marked with kEscaped. The second returns false for a malformed escape
// sequence.
std::u16string escapedForXml(std::u16string_view text);
bool unescapeFromXml(std::u16string& text);

}  // namespace vorn

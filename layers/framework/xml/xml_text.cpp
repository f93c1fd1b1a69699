#include "framework/xml/xml_text.h"

#include <fmt/format.h>
#include <libxml/tree.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_names.h"
#include "platform/failure.h"

namespace vorn {
namespace {

enum : uint8_t { kText = 1, kName = 2 };  // the contexts in which a character needs no escaping
constexpr auto kPlain = [] {
  std::array<uint8_t, 128> plain{};
  for (int c = ' '; c < 128; ++c) {
    const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
    plain[c] = (c != '&' && c != '<' && c != '>' ? kText : 0) | (letter || (c >= '0' && c <= '9') ? kName : 0);
  }
  plain['\t'] = plain['\n'] = kText;
  return plain;
}();
bool isPlain(char16_t character, uint8_t where) { return character < 128 && kPlain[character] & where; }

bool isXmlCharacter(char32_t character) {
  return character >= ' ' ? !U_IS_SURROGATE(character) && character != 0xFFFE && character != 0xFFFF
                          : character == '\t' || character == '\n' || character == '\r';
}

}  // namespace

std::string_view declarationOf(std::string_view text) noexcept {
  constexpr std::string_view kStart = "<?xml";
  if (text.starts_with(kUtf8ByteOrderMark)) text.remove_prefix(kUtf8ByteOrderMark.size());
  if (!text.starts_with(kStart) || !trimmed(text.substr(kStart.size(), 1)).empty()) return {};
  text.remove_prefix(kStart.size());
  return trimmed(text.substr(0, text.find("?>")));
}

std::string_view encodingNameIn(std::string_view declaration) {
  const size_t quote = declaration.find_first_of("\"'", declaration.find("encoding"));
  if (quote == declaration.npos) return {};
  const std::string_view rest = declaration.substr(quote + 1);
  return rest.substr(0, rest.find(declaration[quote]));
}

void setDeclaredEncoding(std::string& document, std::string_view encoding) {
  const std::string_view name = encodingNameIn(declarationOf(document));
  if (!name.empty()) document.replace(name.data() - document.data(), name.size(), encoding);
}

void appendXmlName(std::string& xml, std::u16string_view name) {
  const size_t start = xml.size();
  appendUtf8(xml, name);
  if (!name.empty() && (name[0] < '0' || name[0] > '9') &&
      std::ranges::all_of(name, [](char16_t c) { return isPlain(c, kName); }))
    return;
  if (name.find(u'\0') != name.npos || xmlValidateNCName(reinterpret_cast<const xmlChar*>(xml.c_str() + start), 0) != 0)
    throw Failure(E_INVALIDARG, u"\"" + std::u16string(name) + u"\" is not a valid XML name.");
}

bool appendXmlText(std::string& xml, std::u16string_view text) {
  for (size_t i = 0;;) {
    size_t end = i;
    while (end < text.size() && isPlain(text[end], kText)) ++end;
    const size_t start = xml.size();
    xml.resize(start + end - i);
    for (char* target = xml.data() + start; i < end; ++i) *target++ = static_cast<char>(text[i]);
    if (i == text.size()) return true;
    char32_t character;
    U16_NEXT(text.data(), i, text.size(), character);
    if (!isXmlCharacter(character)) return false;
    if (character < 128)
      xml += character == '&' ? "&amp;" : character == '<' ? "&lt;" : character == '>' ? "&gt;" : "&#13;";
    else
      appendUtf8(xml, text.substr(i - U16_LENGTH(character), U16_LENGTH(character)));
  }
}

void appendXmlAttributeValue(std::string& xml, std::u16string_view value) {
  xml += '"';
  for (;;) {
    // A parser would turn a literal tab or line feed into a space.
    const size_t special = value.find_first_of(u"\"\t\n");
    if (!appendXmlText(xml, value.substr(0, special)))
      throw Failure(E_INVALIDARG, u"An attribute value or namespace URI contains an invalid character.");
    if (special == value.npos) break;
    xml += value[special] == '"' ? "&quot;" : value[special] == '\t' ? "&#9;" : "&#10;";
    value.remove_prefix(special + 1);
  }
  xml += '"';
}

bool appendXmlContent(std::string& xml, std::u16string_view text) {
  const size_t start = xml.size();
  if (appendXmlText(xml += '>', text)) return false;
  xml.resize(start);
  xml.append(" ").append(kEscaped).append("=\"true\">");
  appendXmlText(xml, escapedForXml(text));
  return true;
}

std::u16string escapedForXml(std::u16string_view text) {
  std::u16string result;
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    char32_t character;
    U16_NEXT(text.data(), i, text.size(), character);
    if (character == '\\')
      result += u"\\\\";
    else if (isXmlCharacter(character))
      result += text.substr(start, i - start);
    else
      result += toUtf16(fmt::format("\\u{:04x}", static_cast<uint32_t>(character)));
  }
  return result;
}

bool unescapeFromXml(std::u16string& text) {
  size_t length = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != u'\\') {
      text[length++] = text[i];
    } else if (text.compare(i, 2, u"\\\\") == 0) {
      text[length++] = text[i++];
    } else if (text.compare(i, 2, u"\\u") == 0 && i + 6 <= text.size()) {
      const std::string digits = toUtf8(std::u16string_view(text).substr(i + 2, 4));
      uint16_t unit = 0;
      if (digits.size() != 4 || std::from_chars(digits.data(), digits.data() + 4, unit, 16).ptr != digits.data() + 4)
        return false;
      text[length++] = unit;
      i += 5;
    } else {
      return false;
    }
  }
  text.resize(length);
  return true;
}

}  // namespace vorn

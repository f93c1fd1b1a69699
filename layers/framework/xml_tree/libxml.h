// Helpers for calling libxml2, private to this directory.
#pragma once

#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/tree.h>

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "framework/xml/quiet_libxml.h"
#include "framework/xml/xml_parser.h"
#include "framework/xml_tree/xml_loading.h"

namespace vorn::libxml {

inline const xmlChar* chars(const char* text) noexcept { return reinterpret_cast<const xmlChar*>(text); }
inline std::string_view viewOf(const xmlChar* text) noexcept { return text ? reinterpret_cast<const char*>(text) : ""; }

template <auto Free>
struct Deleter {
  void operator()(auto* pointer) const noexcept { Free(pointer); }
};
template <class T, auto Free>
using Owned = std::unique_ptr<T, Deleter<Free>>;
inline void freeString(xmlChar* text) noexcept { xmlFree(text); }
using String = Owned<xmlChar, freeString>;
using Parser = Owned<xmlParserCtxt, xmlFreeParserCtxt>;

// Returns a parser for the bytes. Throws XmlSyntaxError if there are none, or too many.
inline Parser parserFor(std::string_view xml) {
  if (xml.empty()) throw XmlSyntaxError({}, "The document is empty.");
  if (xml.size() > INT32_MAX) throw XmlSyntaxError({}, "The document is larger than two gigabytes.");
  return Parser(allocated(xmlCreateMemoryParserCtxt(xml.data(), static_cast<int>(xml.size()))));
}

inline XmlSyntaxError syntaxErrorOf(const xmlError& error) {
  return XmlSyntaxError({std::max(error.line, 1), error.int2}, trimmed(error.message ? error.message : ""));
}

// A handler for the end of the document type. One long default value could otherwise be copied to every element.
inline void dropDefaultAttributes(void* parser, const xmlChar*, const xmlChar*, const xmlChar*) noexcept {
  xmlHashFree(std::exchange(static_cast<xmlParserCtxt*>(parser)->attsDefault, nullptr), xmlHashDefaultDeallocator);
}

// ICU, which libxml2 uses too, would take other characters for options, or for the path of a data file.
inline bool isEncodingName(std::string_view name) noexcept {
  const auto isAllowed = [](uint8_t c) { return (c < 0x80 && std::isalnum(c)) || c == '-' || c == '_' || c == '.'; };
  return !name.empty() && std::ranges::all_of(name, isAllowed);
}

}  // namespace vorn::libxml

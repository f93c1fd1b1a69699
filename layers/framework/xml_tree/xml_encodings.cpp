// libxml2 only ever reads and writes UTF-8 here. It converts its input in blocks, so it would fail on the data that
// follows a document, and could not tell where the document ends.
#include <libxml/xmlsave.h>
#include <unicode/ucnv.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include "framework/xml/xml_text.h"
#include "framework/xml_tree/libxml.h"
#include "framework/xml_tree/tree_parser.h"

namespace vorn {
namespace {

using Converter = libxml::Owned<UConverter, ucnv_close>;

std::string encodingIn(std::string_view declaration) {
  const std::string_view name = encodingNameIn(declaration);
  return std::string(name.empty() ? "UTF-8" : name);
}

bool isUtf8(const std::string& encoding) { return ucnv_compareNames(encoding.c_str(), "UTF-8") == 0; }

// Returns null for an unknown encoding.
Converter converterFor(const std::string& encoding) {
  if (!libxml::isEncodingName(encoding)) return nullptr;
  UErrorCode status = U_ZERO_ERROR;
  return Converter(ucnv_open(encoding.c_str(), &status));
}

// Returns null if the bytes are UTF-8.
Converter detectEncoding(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("<\0"sv)) return converterFor("UTF-16LE");
  if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\0<"sv)) return converterFor("UTF-16BE");
  const std::string encoding = encodingIn(declarationOf(bytes));
  if (isUtf8(encoding) || bytes.starts_with(kUtf8ByteOrderMark)) return nullptr;
  Converter converter = converterFor(encoding);
  if (!converter) throw XmlSyntaxError({}, "The document's encoding is not supported.");
  // The declaration was read as single bytes. If it names UTF-16, the text was converted without changing it.
  return ucnv_getMinCharSize(converter.get()) == 1 ? std::move(converter) : nullptr;
}

// Converts to UTF-8 until the text has `limit` bytes or the input is invalid. Returns the number of bytes read.
size_t decode(UConverter* converter, std::string_view bytes, size_t limit, std::string& text) {
  UErrorCode status = U_ZERO_ERROR;
  ucnv_reset(converter);
  ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
  const char* at = bytes.data();
  for (text.clear(); text.size() < limit;) {
    const UChar32 character = ucnv_getNextUChar(converter, &at, bytes.data() + bytes.size(), &status);
    if (U_FAILURE(status)) break;
    char units[U8_MAX_LENGTH];
    size_t count = 0;
    U8_APPEND_UNSAFE(units, count, character);
    text.append(units, count);
  }
  return at - bytes.data();
}

// A character that the encoding lacks is written as a character reference.
std::string encode(UConverter* converter, const std::string& text) {
  UErrorCode status = U_ZERO_ERROR;
  ucnv_setFromUCallBack(converter, UCNV_FROM_U_CALLBACK_ESCAPE, UCNV_ESCAPE_XML_DEC, nullptr, nullptr, &status);
  const auto units = icu::UnicodeString::fromUTF8(text);
  if (units.isBogus()) throw std::bad_alloc();
  std::string bytes(units.extract(nullptr, 0, converter, status), '\0');
  status = U_ZERO_ERROR;
  units.extract(bytes.data(), static_cast<int32_t>(bytes.size()), converter, status);
  if (U_FAILURE(status)) throw Failure(E_FAIL, u"The document cannot be converted to its encoding.");
  return bytes;
}

std::string markupOf(const XmlTree& tree) {
  if (!tree.root()) throw Failure(E_FAIL, u"The document has no root element.");
  return tree.document().xml();
}

// A character reference has no meaning in a CDATA section, so those that may need one are written as plain text.
std::string markupForEncoding(const XmlTree& tree) {
  std::string text = markupOf(tree);
  if (text.find("<![CDATA[") == text.npos) return text;
  const auto copy = tree.copy();
  for (const XmlNode node : selectFrom(copy->document(), "//text()")) {
    if (std::ranges::none_of(libxml::viewOf(node.raw()->content), [](char c) { return c & 0x80; })) continue;
    node.raw()->type = XML_TEXT_NODE;
    node.raw()->name = xmlStringText;
  }
  return markupOf(*copy);
}

std::string encodeDocument(const std::string& text, const std::string& encoding) {
  const Converter converter = converterFor(encoding);
  if (!converter) throw Failure(E_FAIL, u"The document's encoding is not supported: " + toUtf16(encoding));
  const std::string bytes = encode(converter.get(), text);
  // A character reference cannot stand in a name, and not every encoding can be detected again.
  try {
    parseXmlBytes(bytes, nullptr);
  } catch (const XmlSyntaxError&) {
    throw Failure(E_FAIL, u"The document cannot be written in the encoding " + toUtf16(encoding));
  }
  return bytes;
}

}  // namespace

std::string XmlNode::xml() const {
  std::string text;
  const auto append = [](void* target, const char* data, int size) {
    return failed(guard([&] { static_cast<std::string*>(target)->append(data, size); })) ? -1 : size;
  };
  const libxml::Quiet quiet;
  xmlSaveCtxt* writer = libxml::allocated(xmlSaveToIO(append, nullptr, &text, nullptr, XML_SAVE_NO_XHTML));
  xmlSaveSetEscape(writer, nullptr);  // keeps the non-ASCII characters
  bool isComplete = true;
  if (isDocument()) {
    for (XmlNode child = firstChild(); child; child = child.nextSibling()) {
      xmlSaveTree(writer, child.node_);
      isComplete &= xmlSaveFlush(writer) >= 0 && (!child.nextSibling() || append(&text, "\n", 1) >= 0);
    }
  } else {
    xmlSaveTree(writer, node_);
  }
  if (xmlSaveClose(writer) < 0 || !isComplete) throw std::bad_alloc();
  return text;
}

std::shared_ptr<XmlTree> parseXmlBytes(std::string_view bytes, size_t* size) {
  const Converter converter = detectEncoding(bytes);
  if (!converter) return parseXmlTree(bytes, size);
  std::string text;
  const size_t decoded = decode(converter.get(), bytes, SIZE_MAX, text);
  if (!size) {
    if (decoded < bytes.size()) throw XmlSyntaxError({}, "The document is not valid in its encoding.");
    return parseXmlText(text);
  }
  size_t textSize = 0;
  auto tree = parseXmlTree(text, &textSize);
  *size = decode(converter.get(), bytes, textSize, text);
  return tree;
}

std::string xmlBytesOf(const XmlTree& tree) {
  std::string text = markupOf(tree);
  const std::string encoding = encodingIn(declarationOf(text));
  if (isUtf8(encoding)) return text;
  if (converterFor(encoding)) return encodeDocument(markupForEncoding(tree), encoding);
  setDeclaredEncoding(text, "UTF-8");  // a document that was loaded from a string may declare anything
  return text;
}

std::string xmlBytesOf(const XmlTree& tree, XmlEncoding encoding) {
  const bool isAscii = encoding == XmlEncoding::Ascii;
  std::string text = markupForEncoding(tree);
  setDeclaredEncoding(text, isAscii ? "UTF-8" : "UTF-16LE");  // ASCII is valid UTF-8
  return encodeDocument(text, isAscii ? "US-ASCII" : "UTF-16LE");
}

}  // namespace vorn

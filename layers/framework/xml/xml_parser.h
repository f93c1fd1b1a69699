// Parses XML with libxml2 and reports its elements and text as events.
//
// The input is untrusted. A document type declaration is rejected because it could define entities, no external
// resource is fetched, and nesting, attributes and names are limited.
#pragma once

#include <libxml/parser.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/unknown.h>

#include "framework/documents/document_error.h"

namespace vorn {

// The limit on attributes in a tag and on namespaces in scope. The parser's cost is quadratic in both.
inline constexpr size_t kMaxNames = 256;
// Checks the number of attributes before parsing, because the parser reports a tag only after processing it.
bool hasTooManyAttributes(std::string_view xml) noexcept;

// The names belong to the parser and are valid as long as it exists.
struct XmlElement {
  const char* name = nullptr;
  const char* type = nullptr;  // the xsi:type without its prefix
  const char* typeNamespace = nullptr;
  XmlPosition position;
  uint32_t first = 0;  // in XmlElements: index of the first child, or offset of the text
  uint32_t size = 0;   // in XmlElements: number of children, or length of the text in bytes
  bool hasChildren = false;
  bool isNull = false;
  bool isEscaped = false;
};

// The attributes of a start tag as libxml2 reports them. The values are valid only during the event.
struct XmlAttributeViews {
  static constexpr size_t kPartsEach = 5;
  std::span<const xmlChar*> parts;

  size_t size() const noexcept { return parts.size() / kPartsEach; }
  const char* name(size_t index) const noexcept;
  const char* uri(size_t index) const noexcept;            // null without a namespace
  std::string_view rawValue(size_t index) const noexcept;  // an ampersand is still spelled "&#38;"
};

// Receives the content of a document. The methods may throw. No event follows an error in the document.
class XmlEvents {
 public:
  virtual void startElement(const XmlElement& element, XmlAttributeViews attributes) = 0;
  virtual void characters(std::string_view text) = 0;  // a text may arrive in several pieces
  virtual void endElement() = 0;

 protected:
  ~XmlEvents() = default;
};

// Parses one document. Malformed XML throws, and the error information gives the position and the reason.
class XmlParser {
 public:
  explicit XmlParser(XmlEvents& events) noexcept : events_(events) {}
  XmlParser(const XmlParser&) = delete;
  XmlParser& operator=(const XmlParser&) = delete;

  void parse(std::string_view xml);
  // Parses the next chunk of the stream. Returns false once the whole document has been parsed. An error in a chunk
  // is thrown by the next call, so that the caller can use the events that precede it.
  bool parseMore(IStream& stream);
  // Throws the error that has stopped the parser, if there is one.
  void throwIfStopped() const;

 private:
  struct Namespace {
    const xmlChar* prefix;
    const xmlChar* uri;
    size_t depth;
  };

  template <class Create>
  void createContext(Create&& create);
  static xmlSAXHandler handler() noexcept;
  template <class Action>
  void safely(Action&& action) noexcept;
  void stop(const char* reason) noexcept;
  void finish() noexcept;
  bool isStopped() const noexcept { return failed(failure_) || !reason_.empty(); }
  [[noreturn]] void throwParseError(std::string_view reason) const;
  XmlPosition position() const noexcept;

  void start(const xmlChar* name, std::span<const xmlChar*> declared, XmlAttributeViews attributes);
  void end();
  void setType(XmlElement& element, std::string_view type);

  XmlEvents& events_;
  std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> context_{nullptr, xmlFreeParserCtxt};
  std::string chunk_;
  std::vector<Namespace> namespaces_;
  size_t depth_ = 0;
  bool isComplete_ = false;  // the root element has ended
  bool isFinished_ = false;  // the input has ended
  std::string reason_;       // the first error in the document
  XmlPosition reasonAt_;
  HRESULT failure_ = S_OK;  // of the stream or of an event
};

}  // namespace vorn

#include "framework/xml/xml_parser.h"

#include <libxml/parserInternals.h>

#include <algorithm>

#include <vorn/errors.h>

#include "framework/documents/document.h"
#include "framework/text/value_text.h"
#include "framework/xml/quiet_libxml.h"
#include "framework/xml/xml_names.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// libxml2 must be initialized before several threads use it.
[[gnu::constructor]] void initializeLibxml() noexcept { xmlInitParser(); }

constexpr size_t kChunkSize = 16 * 1024;
// The limit in bytes on a document's distinct names. The parser's hash table of names stops growing at some
// point, and lookups then become slow.
constexpr size_t kMaxNameBytes = 64 * 1024;

const char* chars(const xmlChar* text) noexcept { return reinterpret_cast<const char*>(text); }

}  // namespace

bool hasTooManyAttributes(std::string_view xml) noexcept {
  for (size_t at = xml.find('<'), next; at != xml.npos; at = next) {
    next = xml.find('<', at + 1);  // '<' cannot occur inside a tag, even in quotes
    const std::string_view tag = xml.substr(at, next - at);
    if (tag.size() <= kMaxNames || tag[1] == '!' || tag[1] == '?') continue;
    size_t values = 0;
    for (size_t end = 0; (end = tag.find_first_of("\"'>", end)) != tag.npos && tag[end] != '>'; ++end) {
      if (++values > kMaxNames) return true;
      if ((end = tag.find(tag[end], end + 1)) == tag.npos) break;
    }
  }
  return false;
}

const char* XmlAttributeViews::name(size_t index) const noexcept { return chars(parts[kPartsEach * index]); }
const char* XmlAttributeViews::uri(size_t index) const noexcept { return chars(parts[kPartsEach * index + 2]); }
std::string_view XmlAttributeViews::rawValue(size_t index) const noexcept {
  return {chars(parts[kPartsEach * index + 3]), chars(parts[kPartsEach * index + 4])};
}

void XmlParser::parse(std::string_view xml) {
  if (xml.empty()) throwParseError("the document is empty");
  if (xml.size() > INT32_MAX) throwParseError("the document is larger than two gigabytes");
  if (hasTooManyAttributes(xml)) throwParseError("an element has too many attributes");
  const libxml::Quiet quiet;
  createContext([&] { return xmlCreateMemoryParserCtxt(xml.data(), static_cast<int>(xml.size())); });
  xmlParseDocument(context_.get());
  quiet.requireMemory();
  finish();
  throwIfStopped();
}

bool XmlParser::parseMore(IStream& stream) {
  throwIfStopped();
  if (isFinished_) return false;
  if (!context_) createContext([] { return xmlCreatePushParserCtxt(nullptr, nullptr, nullptr, 0, nullptr); });

  // libxml2 holds back an incomplete tag and scans it again with every chunk. The attributes are counted from the
  // start of that tag, and the chunks grow with it so that the time stays linear.
  chunk_.assign(chars(context_->input->cur), chars(context_->input->end));
  const size_t held = chunk_.size(), wanted = std::max(kChunkSize, held);
  if (held > INT32_MAX / 4) stop("a tag or comment is too long");
  throwIfStopped();
  chunk_.resize(held + wanted);
  size_t size = held;
  while (size < chunk_.size()) {
    uint32_t read = 0;
    failure_ = stream.Read(chunk_.data() + size, static_cast<uint32_t>(chunk_.size() - size), &read);
    check(failure_);
    if (!read) break;
    size += read;
  }
  const bool isLast = size < chunk_.size();
  if (hasTooManyAttributes({chunk_.data(), size})) {
    stop("an element has too many attributes");
    return true;
  }
  const libxml::Quiet quiet;
  const bool isBroken = xmlParseChunk(context_.get(), chunk_.data() + held, static_cast<int>(size - held), isLast);
  quiet.requireMemory();
  if (isLast) finish();
  // libxml2 halts without calling back if it cannot buffer its input.
  if (isBroken && context_->instate == XML_PARSER_EOF && !isLast) stop("the input cannot be read");
  return true;
}

template <class Create>
void XmlParser::createContext(Create&& create) {
  context_.reset(create());
  if (!context_) throw std::bad_alloc();
  context_->userData = this;
  *context_->sax = handler();
  // XML_PARSE_HUGE lifts the limit on the length of a text node, which is safe without entities. The parser
  // reads on after an error in any case; with XML_PARSE_RECOVER it keeps calling back, so we can stop it.
  xmlCtxtUseOptions(context_.get(), XML_PARSE_NONET | XML_PARSE_HUGE | XML_PARSE_RECOVER);
  xmlDictSetLimit(context_->dict, kMaxNameBytes);
}

xmlSAXHandler XmlParser::handler() noexcept {
  xmlSAXHandler handler{};
  handler.initialized = XML_SAX2_MAGIC;
  handler.startDocument = [](void* self) {
    auto& parser = *static_cast<XmlParser*>(self);
    if (const auto* input = parser.context_->input->buf; input && input->encoder)
      parser.stop("the document is not in UTF-8");
  };
  handler.startElementNs = [](void* self, const xmlChar* name, const xmlChar*, const xmlChar*, int namespaces,
                              const xmlChar** declared, int attributes, int, const xmlChar** values) {
    static_cast<XmlParser*>(self)->safely([&](XmlParser& parser) {
      parser.start(name, {declared, 2 * size_t(namespaces)}, {{values, XmlAttributeViews::kPartsEach * attributes}});
    });
  };
  handler.endElementNs = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
    static_cast<XmlParser*>(self)->safely([](XmlParser& parser) { parser.end(); });
  };
  handler.characters = handler.ignorableWhitespace = [](void* self, const xmlChar* text, int length) {
    static_cast<XmlParser*>(self)->safely([&](XmlParser& parser) {
      if (parser.depth_ && !parser.isStopped()) parser.events_.characters({chars(text), size_t(length)});
    });
  };
  handler.internalSubset = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
    static_cast<XmlParser*>(self)->stop("a document type is not allowed");
  };
  handler.serror = [](void* self, xmlErrorPtr error) {
    static_cast<XmlParser*>(self)->safely([&](XmlParser& parser) {
      if (error->code == XML_ERR_NO_MEMORY) throw std::bad_alloc();
      if (error->level < XML_ERR_ERROR || parser.isStopped()) return;
      // The push parser reports a document that ends early as having extra content; finish describes it better.
      if (error->code == XML_ERR_DOCUMENT_END && !parser.isComplete_) return;
      parser.reason_ = error->message ? trimmed(error->message) : "unknown error";
      parser.reasonAt_ = {error->line, error->int2};
    });
  };
  return handler;
}

// libxml2 is C, so no exception may propagate through it.
template <class Action>
void XmlParser::safely(Action&& action) noexcept {
  if (const HRESULT result = guard([&] { action(*this); }); failed(result)) {
    failure_ = result;
    xmlStopParser(context_.get());
  }
}

void XmlParser::stop(const char* reason) noexcept {
  if (!isStopped()) {
    reasonAt_ = position();
    safely([&](XmlParser& parser) { parser.reason_ = reason; });
  }
  xmlStopParser(context_.get());
}

void XmlParser::finish() noexcept {
  isFinished_ = true;
  if (!isComplete_) stop(depth_ ? "the document ends inside an element" : "there is no element");
}

void XmlParser::throwIfStopped() const {
  if (!isStopped()) return;
  if (xmlDictGetUsage(context_->dict) > kMaxNameBytes) throwParseError("there are too many different names");
  check(failure_);
  throwParseError(reason_);
}

void XmlParser::throwParseError(std::string_view reason) const {
  throwCalleeFailure(explainXml(error::XmlNotParsed, reasonAt_, reason));
}

XmlPosition XmlParser::position() const noexcept {
  return {xmlSAX2GetLineNumber(context_.get()), xmlSAX2GetColumnNumber(context_.get())};
}

void XmlParser::start(const xmlChar* name, std::span<const xmlChar*> declared, XmlAttributeViews attributes) {
  if (isStopped()) return xmlStopParser(context_.get());
  if (namespaces_.size() > kMaxNames) return stop("there are too many namespaces");
  if (depth_ > kDeepestNesting) return stop("the elements are nested too deeply");
  XmlElement element{.name = chars(name), .position = position()};
  for (size_t i = 0; i < declared.size(); i += 2) namespaces_.push_back({declared[i], declared[i + 1], depth_});
  for (size_t i = 0; i < attributes.size(); ++i) {
    const std::string_view attribute = attributes.name(i), value = attributes.rawValue(i);
    if (!attributes.uri(i))
      element.isEscaped |= attribute == kEscaped && value == "true";
    else if (attributes.uri(i) == std::string_view(kXsi) && attribute == "nil")
      element.isNull = value == "true" || value == "1";
    else if (attributes.uri(i) == std::string_view(kXsi) && attribute == "type")
      setType(element, trimmed(value));
  }
  ++depth_;
  events_.startElement(element, attributes);
}

void XmlParser::end() {
  if (isStopped()) return;
  isComplete_ = --depth_ == 0;
  while (!namespaces_.empty() && namespaces_.back().depth == depth_) namespaces_.pop_back();
  events_.endElement();
}

void XmlParser::setType(XmlElement& element, std::string_view type) {
  const auto keep = [&](std::string_view text) {
    const xmlChar* kept =
        xmlDictLookup(context_->dict, reinterpret_cast<const xmlChar*>(text.data()), static_cast<int>(text.size()));
    if (!kept) throw std::bad_alloc();
    return kept;
  };
  const size_t colon = type.find(':');
  const xmlChar* prefix = colon == type.npos ? nullptr : keep(type.substr(0, colon));
  if (prefix) type.remove_prefix(colon + 1);
  element.type = chars(keep(type));
  const auto found = std::find_if(namespaces_.rbegin(), namespaces_.rend(),
                                  [&](const Namespace& each) { return each.prefix == prefix; });
  if (found != namespaces_.rend()) element.typeNamespace = chars(found->uri);
}

}  // namespace vorn

#include "framework/xml/xml_elements.h"

#include <libxml/parser.h>
#include <libxml/parserInternals.h>

#include <cstring>

#include <vorn/errors.h>

#include "framework/documents/document.h"
#include "framework/documents/document_error.h"
#include "framework/text/value_text.h"
#include "framework/xml/xml_names.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// The limit on attributes in a tag and on namespaces in scope. The parser's cost is quadratic in both.
constexpr size_t kMaxNames = 256;
// The limit in bytes on a document's distinct names. The parser's hash table of names stops growing at some
// point, and lookups then become slow.
constexpr size_t kMaxNameBytes = 64 * 1024;

// Checks the number of attributes before parsing, because the parser reports a tag only after processing it.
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

}  // namespace

// Builds XmlElements from libxml2's SAX events. libxml2 is C, so no exception may propagate through it.
class XmlParser {
 public:
  explicit XmlParser(XmlElements& result) : result_(result) {}

  HRESULT run(std::string_view xml) {
    static const bool ready = (xmlInitParser(), true);
    static_cast<void>(ready);
    if (xml.size() > INT32_MAX) return parseError("the document is larger than two gigabytes");
    if (hasTooManyAttributes(xml)) return parseError("an element has too many attributes");
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> context(
        xmlCreateMemoryParserCtxt(xml.data(), static_cast<int>(xml.size())), xmlFreeParserCtxt);
    if (!context) return xml.empty() ? parseError("the document is empty") : E_OUTOFMEMORY;
    context_ = context.get();
    context->userData = this;
    *context->sax = handler();
    // XML_PARSE_HUGE lifts the limit on the length of a text node, which is safe without entities. The parser
    // reads on after an error in any case; with XML_PARSE_RECOVER it keeps calling back, so we can stop it.
    xmlCtxtUseOptions(context.get(), XML_PARSE_NONET | XML_PARSE_HUGE | XML_PARSE_RECOVER);
    xmlDictSetLimit(context->dict, kMaxNameBytes);
    xmlParseDocument(context.get());
    if ((failed(failure_) || !reason_.empty()) && xmlDictGetUsage(context->dict) > kMaxNameBytes)
      return parseError("there are too many different names");
    if (failed(failure_)) return failure_;
    if (!reason_.empty()) return parseError(reason_);
    if (!open_.empty() || pending_.size() != 1) return parseError("there is no element");
    result_.root_ = pending_.front();
    result_.names_.reset(context->dict);
    xmlDictReference(context->dict);
    return S_OK;
  }

 private:
  struct Namespace {
    const xmlChar* prefix;
    const xmlChar* uri;
    size_t depth;
  };

  static xmlSAXHandler handler() {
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
        parser.start(name, {declared, 2 * size_t(namespaces)}, {values, 5 * size_t(attributes)});
      });
    };
    handler.endElementNs = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
      static_cast<XmlParser*>(self)->safely([](XmlParser& parser) { parser.end(); });
    };
    handler.characters = handler.ignorableWhitespace = [](void* self, const xmlChar* text, int length) {
      static_cast<XmlParser*>(self)->safely([&](XmlParser& parser) {
        if (!parser.open_.empty() && !parser.pending_[parser.open_.back()].hasChildren)
          parser.result_.text_.append(reinterpret_cast<const char*>(text), length);
      });
    };
    handler.internalSubset = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
      static_cast<XmlParser*>(self)->stop("a document type is not allowed");
    };
    handler.serror = [](void* self, xmlErrorPtr error) {
      if (error->level < XML_ERR_ERROR) return;
      static_cast<XmlParser*>(self)->safely([&](XmlParser& parser) {
        if (!parser.reason_.empty()) return;
        parser.reason_ = error->message ? trimmed(error->message) : "unknown error";
        parser.reasonAt_ = {error->line, error->int2};
      });
    };
    return handler;
  }

  template <class Action>
  void safely(Action&& action) noexcept {
    if (const HRESULT result = guard([&] { action(*this); }); failed(result)) {
      failure_ = result;
      xmlStopParser(context_);
    }
  }
  void stop(const char* reason) noexcept {
    if (reason_.empty()) {
      reasonAt_ = position();
      safely([&](XmlParser& parser) { parser.reason_ = reason; });
    }
    xmlStopParser(context_);
  }
  XmlPosition position() const noexcept { return {xmlSAX2GetLineNumber(context_), xmlSAX2GetColumnNumber(context_)}; }
  HRESULT parseError(std::string_view reason) const { return explainXml(error::XmlNotParsed, reasonAt_, reason); }

  // Elements stay in pending_ until their parent is closed. Its children then move to the result as one block.
  void start(const xmlChar* name, std::span<const xmlChar*> declared, std::span<const xmlChar*> attributes) {
    if (!reason_.empty()) return xmlStopParser(context_);
    if (namespaces_.size() > kMaxNames) return stop("there are too many namespaces");
    if (open_.size() > kDeepestNesting) return stop("the elements are nested too deeply");
    auto& text = result_.text_;
    if (!open_.empty()) {
      XmlElement& parent = pending_[open_.back()];
      if (!parent.hasChildren) text.resize(parent.first);
      parent.hasChildren = true;
    }
    XmlElement element{.name = reinterpret_cast<const char*>(name),
                       .position = position(),
                       .first = static_cast<uint32_t>(text.size())};
    for (size_t i = 0; i < declared.size(); i += 2) namespaces_.push_back({declared[i], declared[i + 1], open_.size()});
    for (size_t i = 0; i < attributes.size(); i += 5) {
      const auto chars = [&](size_t part) { return reinterpret_cast<const char*>(attributes[i + part]); };
      const std::string_view attribute = chars(0), value(chars(3), chars(4) - chars(3));
      if (!attributes[i + 2])
        element.isEscaped |= attribute == kEscaped && value == "true";
      else if (chars(2) == std::string_view(kXsi) && attribute == "nil")
        element.isNull = value == "true" || value == "1";
      else if (chars(2) == std::string_view(kXsi) && attribute == "type")
        setType(element, trimmed(value));
    }
    open_.push_back(static_cast<uint32_t>(pending_.size()));
    pending_.push_back(element);
  }
  void end() {
    if (!reason_.empty()) return;
    const auto children = pending_.begin() + open_.back() + 1;
    XmlElement& element = children[-1];
    if (element.hasChildren) {
      element.first = static_cast<uint32_t>(result_.elements_.size());
      element.size = static_cast<uint32_t>(pending_.end() - children);
      result_.elements_.insert(result_.elements_.end(), children, pending_.end());
      pending_.erase(children, pending_.end());
    } else {
      element.size = static_cast<uint32_t>(result_.text_.size() - element.first);
    }
    open_.pop_back();
    while (!namespaces_.empty() && namespaces_.back().depth == open_.size()) namespaces_.pop_back();
  }

  void setType(XmlElement& element, std::string_view type) {
    const auto keep = [&](std::string_view text) {
      const xmlChar* kept =
          xmlDictLookup(context_->dict, reinterpret_cast<const xmlChar*>(text.data()), static_cast<int>(text.size()));
      if (!kept) throw std::bad_alloc();
      return kept;
    };
    const size_t colon = type.find(':');
    const xmlChar* prefix = colon == type.npos ? nullptr : keep(type.substr(0, colon));
    if (prefix) type.remove_prefix(colon + 1);
    element.type = reinterpret_cast<const char*>(keep(type));
    const auto found = std::find_if(namespaces_.rbegin(), namespaces_.rend(),
                                    [&](const Namespace& each) { return each.prefix == prefix; });
    if (found != namespaces_.rend()) element.typeNamespace = reinterpret_cast<const char*>(found->uri);
  }

  XmlElements& result_;
  xmlParserCtxt* context_ = nullptr;
  std::vector<XmlElement> pending_;
  std::vector<uint32_t> open_;  // indexes of the pending elements that are not closed yet
  std::vector<Namespace> namespaces_;
  std::string reason_;
  XmlPosition reasonAt_;
  HRESULT failure_ = S_OK;
};

HRESULT XmlElements::parse(std::string_view xml) noexcept {
  return guard([&] { return XmlParser(*this).run(xml); });
}

}  // namespace vorn

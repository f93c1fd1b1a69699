#include "framework/xml_tree/tree_parser.h"

#include <libxml/SAX2.h>

#include <exception>

#include "framework/documents/document.h"
#include "framework/xml/xml_parser.h"
#include "framework/xml/xml_text.h"
#include "framework/xml_tree/libxml.h"

namespace vorn {
namespace {

constexpr int kPreservesSpace = 1;  // in the parser's stack: the element has, or inherits, xml:space="preserve"

// Deletes the white space between the children of an element, unless the element also holds text. A blank between two
// children stays, as in "<p><b>Big</b> <i>trees</i></p>": indentation has a line feed. libxml2's own option would
// delete it.
void dropIndentation(const xmlNode* element) noexcept {
  if (!element || element->children == element->last) return;  // an only child may be a text of spaces
  const auto isBlank = [](xmlNode* node) { return node->type == XML_TEXT_NODE && xmlIsBlankNode(node); };
  const auto separatesWords = [](const xmlNode* blank) {
    return blank->prev && blank->next && !xmlStrchr(blank->content, '\n');
  };
  for (xmlNode* child = element->children; child; child = child->next)
    if (!isBlank(child) && (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE)) return;
  for (xmlNode *child = element->children, *next; child; child = next) {
    next = child->next;
    if (!isBlank(child) || separatesWords(child)) continue;
    xmlUnlinkNode(child);
    xmlFreeNode(child);
  }
}

// Passes libxml2's SAX events on to its own tree builder, after checking them and removing the namespaces.
// libxml2 is C, so no exception may propagate through it.
class TreeParser {
 public:
  TreeParser(std::string_view text, bool mayBeFollowed)
      : parser_(libxml::parserFor(text)), text_(text), mayBeFollowed_(mayBeFollowed) {
    // XML_PARSE_HUGE lifts the limit on the length of a text node. It and XML_PARSE_NOENT are safe without entities.
    // The parser reads on after an error in any case; with XML_PARSE_RECOVER it keeps calling back, so we can stop it.
    xmlCtxtUseOptions(parser_.get(), XML_PARSE_NONET | XML_PARSE_HUGE | XML_PARSE_NOENT | XML_PARSE_IGNORE_ENC |
                                         XML_PARSE_RECOVER | XML_PARSE_COMPACT);
    parser_->loadsubset = XML_SKIP_IDS;
    parser_->_private = this;
    installHandlers(*parser_->sax);
  }
  ~TreeParser() { xmlFreeDoc(parser_->myDoc); }

  std::shared_ptr<XmlTree> run() {
    const libxml::Quiet quiet;
    xmlParseDocument(parser_.get());
    quiet.requireMemory();
    if (failure_) std::rethrow_exception(failure_);
    if (!size_) throw XmlSyntaxError(position(), "The document has no root element.");
    addDeclaration();
    return std::make_shared<XmlTree>(XmlTree::OwnedDocument(std::exchange(parser_->myDoc, nullptr), xmlFreeDoc));
  }
  size_t size() const noexcept { return size_; }

 private:
  // Runs a handler, unless an error has ended the document.
  template <class Action>
  static void handle(void* context, Action&& action) noexcept {
    TreeParser& self = of(context);
    try {
      if (!self.hasEnded_) return action(self);
    } catch (...) {
      self.failure_ = std::current_exception();
      self.hasEnded_ = true;
    }
    xmlStopParser(self.parser_.get());
  }
  static TreeParser& of(void* context) noexcept {
    return *static_cast<TreeParser*>(static_cast<xmlParserCtxt*>(context)->_private);
  }
  static void refuseEntity(void* context) noexcept {
    handle(context, [](TreeParser& self) { self.fail("A document must not declare entities."); });
  }

  static void installHandlers(xmlSAXHandler& sax) {
    sax.startDocument = [](void* context) {
      handle(context, [&](TreeParser& self) {
        if (const auto* input = self.parser_->input->buf; input && input->encoder)
          self.fail("The document's encoding is not supported.");
        xmlSAX2StartDocument(context);
      });
    };
    sax.entityDecl = [](void* context, const xmlChar*, int, const xmlChar*, const xmlChar*, xmlChar*) {
      refuseEntity(context);
    };
    sax.unparsedEntityDecl = [](void* context, const xmlChar*, const xmlChar*, const xmlChar*, const xmlChar*) {
      refuseEntity(context);
    };
    sax.externalSubset = libxml::dropDefaultAttributes;
    sax.startElementNs = [](void* context, const xmlChar* name, const xmlChar* prefix, const xmlChar*, int namespaces,
                            const xmlChar** declared, int attributes, int, const xmlChar** values) {
      handle(context, [&](TreeParser& self) {
        self.start(self.qualified(prefix, name), {declared, 2 * size_t(namespaces)}, {values, 5 * size_t(attributes)});
      });
    };
    sax.endElementNs = [](void* context, const xmlChar* name, const xmlChar*, const xmlChar*) {
      handle(context, [&](TreeParser& self) {
        if (*self.parser_->space != kPreservesSpace) dropIndentation(self.parser_->node);
        xmlSAX2EndElementNs(context, name, nullptr, nullptr);
        if (--self.depth_ == 0) self.markEnd();
      });
    };
    sax.comment = [](void* context, const xmlChar* text) {
      handle(context, [&](TreeParser& self) {
        xmlSAX2Comment(context, text);
        if (self.size_) self.markEnd();
      });
    };
    sax.processingInstruction = [](void* context, const xmlChar* target, const xmlChar* data) {
      handle(context, [&](TreeParser& self) {
        xmlSAX2ProcessingInstruction(context, target, data);
        if (self.size_) self.markEnd();
      });
    };
    // The parser cannot be stopped safely from here, so the next handler does that.
    sax.serror = [](void* context, xmlErrorPtr error) {
      TreeParser& self = of(context);
      if (self.hasEnded_ || !isSyntaxError(*error)) return;
      self.hasEnded_ = true;
      if (self.size_ && self.mayBeFollowed_) return;
      try {
        if (error->code == XML_ERR_NO_MEMORY) throw std::bad_alloc();
        throw libxml::syntaxErrorOf(*error);
      } catch (...) {
        self.failure_ = std::current_exception();
      }
    };
  }

  static bool isSyntaxError(const xmlError& error) noexcept {
    if (error.code == XML_NS_ERR_ATTRIBUTE_REDEFINED) return true;
    return error.level >= XML_ERR_ERROR && error.domain != XML_FROM_NAMESPACE && error.domain != XML_FROM_VALID &&
           error.domain != XML_FROM_DTD;
  }

  XmlPosition position() const noexcept {
    return {xmlSAX2GetLineNumber(parser_.get()), xmlSAX2GetColumnNumber(parser_.get())};
  }
  [[noreturn]] void fail(std::string_view reason) const { throw XmlSyntaxError(position(), reason); }
  void markEnd() noexcept { size_ = parser_->input->consumed + (parser_->input->cur - parser_->input->base); }

  const xmlChar* qualified(const xmlChar* prefix, const xmlChar* name) const {
    return prefix ? libxml::allocated(xmlDictQLookup(parser_->dict, prefix, name)) : name;
  }

  // An attribute is five pointers: its name, prefix and namespace, and the start and the end of its value.
  void start(const xmlChar* name, std::span<const xmlChar*> declared, std::span<const xmlChar*> attributes) {
    if (++depth_ > kDeepestNesting) fail("The elements are nested too deeply.");
    if (size_t(parser_->nsNr) > 2 * kMaxNames) fail("There are too many namespaces.");
    attributes_.clear();
    for (size_t i = 0; i < declared.size(); i += 2) {
      const xmlChar* prefix = declared[i];
      const xmlChar* uri = declared[i + 1] ? declared[i + 1] : libxml::chars("");
      attributes_.insert(attributes_.end(), {prefix ? qualified(parser_->str_xmlns, prefix) : parser_->str_xmlns,
                                             nullptr, nullptr, uri, uri + xmlStrlen(uri)});
    }
    for (size_t i = 0; i < attributes.size(); i += 5)
      attributes_.insert(attributes_.end(), {qualified(attributes[i + 1], attributes[i]), nullptr, nullptr,
                                             attributes[i + 3], attributes[i + 4]});
    xmlSAX2StartElementNs(parser_.get(), name, nullptr, nullptr, 0, nullptr, static_cast<int>(attributes_.size() / 5),
                          0, attributes_.data());
  }

  // libxml2 does not keep the declaration as a node.
  void addDeclaration() {
    const std::string declaration(declarationOf(text_));
    if (declaration.empty()) return;
    xmlDoc* document = parser_->myDoc;
    const libxml::Quiet quiet;
    libxml::Owned<xmlNode, xmlFreeNode> node(
        libxml::allocated(xmlNewDocPI(document, libxml::chars("xml"), libxml::chars(declaration.c_str()))));
    quiet.requireMemory();
    xmlAddPrevSibling(document->children, node.release());
  }

  const libxml::Parser parser_;
  const std::string_view text_;
  const bool mayBeFollowed_;
  std::vector<const xmlChar*> attributes_;
  size_t depth_ = 0;
  size_t size_ = 0;  // 0 until the root is complete
  bool hasEnded_ = false;
  std::exception_ptr failure_;
};

}  // namespace

XmlSyntaxError::XmlSyntaxError(XmlPosition position, std::string_view reason)
    : Failure(error::XmlNotParsed, toUtf16(reason)), position(position) {}

std::shared_ptr<XmlTree> parseXmlTree(std::string_view text, size_t* size) {
  // The parser takes a null character for the end of its input. What follows is not this document's markup.
  const size_t end = text.find('\0');
  if (end != text.npos && !size) throw XmlSyntaxError({}, "The document contains a null character.");
  text = text.substr(0, end);
  if (hasTooManyAttributes(text)) throw XmlSyntaxError({}, "An element has too many attributes.");
  TreeParser parser(text, size != nullptr);
  auto tree = parser.run();
  if (size) *size = parser.size();
  return tree;
}

std::shared_ptr<XmlTree> parseXmlText(std::string_view text) { return parseXmlTree(text, nullptr); }

bool isReadableXml(std::string_view text) {
  try {
    return parseXmlText(text) != nullptr;
  } catch (const XmlSyntaxError&) {
    return false;
  }
}

}  // namespace vorn

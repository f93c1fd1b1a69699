/*
 * Parses XML into a libxml2 document that keeps its namespaces, while limiting what its entities
 * may do. parseWithNamespaces replaces several SAX handlers before the parser runs. As these are
 * called from C, they only record a problem or stop the parser, and the exceptions are thrown
 * after it has returned.
 */
#include "framework/xml_tree/namespace_parser.h"

#include <libxml/SAX2.h>

#include "framework/xml_tree/libxml.h"

namespace vorn::libxml {
namespace {

// Limits the text that the entities of one document expand to. libxml2's own limit misses references in attributes, and
// entities that contain elements: either lets 100 KB grow to a gigabyte.
class EntityBudget {
 public:
  // The parser keeps a pointer to this object, which must therefore stay in place until parsing
  // ends.
  void install(xmlParserCtxt& parser) noexcept {
    parser._private = this;
    parser.sax->getEntity = onReference;
  }
  bool isExceeded() const noexcept { return isExceeded_; }

 private:
  static constexpr size_t kMostBytes = 1 << 20, kDeepestReference = 20;

  static xmlEntity* onReference(void* context, const xmlChar* name) noexcept {
    auto& parser = *static_cast<xmlParserCtxt*>(context);
    auto& self = *static_cast<EntityBudget*>(parser._private);
    xmlEntity* entity = xmlSAX2GetEntity(context, name);
    self.charge(entity, 0);
    if (!self.isExceeded_) return entity;
    parser.wellFormed = 0;  // otherwise the parser looks the entity up itself
    return nullptr;
  }

  // Counts an entity and those that it refers to.
  void charge(const xmlEntity* entity, size_t depth) noexcept {
    // Predefined entities such as "amp" belong to no document and cost nothing.
    if (!entity || !entity->doc || isExceeded_) return;
    const std::string_view text = viewOf(entity->content);
    // Text is counted anew for each reference: if a holds 10 bytes and b is "&a;&a;", a use of b
    // costs 6 + 10 + 10 = 26.
    bytes_ += text.size();
    // The depth limit also ends the recursion for an entity that refers to itself.
    isExceeded_ = bytes_ > kMostBytes || depth > kDeepestReference;
    for (size_t at = 0; !isExceeded_ && (at = text.find('&', at)) != text.npos;) {
      const std::string_view rest = text.substr(++at);
      const std::string_view name = rest.substr(0, rest.find_first_of(";&"));
      const String key(xmlCharStrndup(name.data(), static_cast<int>(name.size())));
      charge(xmlGetDocEntity(entity->doc, key.get()), depth + 1);
    }
  }

  size_t bytes_ = 0;
  bool isExceeded_ = false;
};

}  // namespace

Document parseWithNamespaces(std::string_view xml, int options, xmlDict* dictionary) {
  if (hasTooManyAttributes(xml)) throw XmlSyntaxError({}, "An element has too many attributes.");
  const Quiet quiet;
  const Parser parser = parserFor(xml);
  if (dictionary) {
    // The parser releases its dictionary when it is freed, so it needs a reference of its own. The
    // exchange must precede parsing, which stores names there.
    xmlDictReference(dictionary);
    xmlDictFree(std::exchange(parser->dict, dictionary));
  }
  xmlCtxtUseOptions(parser.get(), options | XML_PARSE_NONET | XML_PARSE_NOENT | XML_PARSE_NOCDATA);
  EntityBudget entities;
  entities.install(*parser);
  parser->sax->externalSubset = dropDefaultAttributes;
  parser->sax->ignorableWhitespace = parser->sax->characters;  // whatever default the host has chosen
  parser->sax->entityDecl = [](void* context, const xmlChar* name, int type, const xmlChar*, const xmlChar*,
                               xmlChar* content) {
    // Any other kind of entity stops the parser, which leaves XML_ERR_USER_STOP for the check
    // below.
    if (type == XML_INTERNAL_GENERAL_ENTITY) return xmlSAX2EntityDecl(context, name, type, nullptr, nullptr, content);
    xmlStopParser(static_cast<xmlParserCtxt*>(context));
  };
  xmlParseDocument(parser.get());
  Document document(parser->myDoc);
  quiet.requireMemory();
  // These two causes are tested before wellFormed, which they can also clear, so that the error
  // names the real reason.
  if (parser->errNo == XML_ERR_USER_STOP)
    throw XmlSyntaxError({}, "A document must not declare external or parameter entities.");
  if (entities.isExceeded()) throw XmlSyntaxError({}, "The entities of a document expand to too much text.");
  if (!document || !parser->wellFormed) throw syntaxErrorOf(parser->lastError);
  return document;
}

}  // namespace vorn::libxml

#include "framework/xml_tree/style_sheet.h"

#include <libxml/SAX2.h>
#include <libxml/uri.h>
#include <libxslt/documents.h>
#include <libxslt/imports.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <cstdarg>
#include <filesystem>
#include <mutex>

#include "framework/files/files.h"
#include "framework/files/private_files.h"
#include "framework/xml_tree/libxml.h"

namespace vorn {
namespace {

namespace fs = std::filesystem;
using OwnedDocument = libxml::Owned<xmlDoc, xmlFreeDoc>;

constexpr size_t kLargestStyleSheetFile = 64 << 20;

// Limits the text that the entities of one file expand to. libxml2's own limit misses references in attributes, and
// entities that contain elements: either lets 100 KB grow to a gigabyte.
class EntityBudget {
 public:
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
    if (!entity || !entity->doc || isExceeded_) return;
    const std::string_view text = libxml::viewOf(entity->content);
    bytes_ += text.size();
    isExceeded_ = bytes_ > kMostBytes || depth > kDeepestReference;
    for (size_t at = 0; !isExceeded_ && (at = text.find('&', at)) != text.npos;) {
      const std::string_view rest = text.substr(++at);
      const std::string_view name = rest.substr(0, rest.find_first_of(";&"));
      const libxml::String key(xmlCharStrndup(name.data(), static_cast<int>(name.size())));
      charge(xmlGetDocEntity(entity->doc, key.get()), depth + 1);
    }
  }

  size_t bytes_ = 0;
  bool isExceeded_ = false;
};

// Parses with namespaces, as XSLT needs. Style sheets often declare entities such as "nbsp", so internal ones are
// allowed. Nothing external is loaded.
OwnedDocument parseForXslt(std::string_view xml, int options, xmlDict* dictionary = nullptr) {
  const libxml::Parser parser = libxml::parserFor(xml);
  if (dictionary) {
    xmlDictReference(dictionary);
    xmlDictFree(std::exchange(parser->dict, dictionary));
  }
  xmlCtxtUseOptions(parser.get(), options | XML_PARSE_NONET | XML_PARSE_NOENT | XML_PARSE_NOCDATA);
  EntityBudget entities;
  entities.install(*parser);
  parser->sax->externalSubset = libxml::dropDefaultAttributes;
  parser->sax->ignorableWhitespace = parser->sax->characters;  // whatever default the host has chosen
  parser->sax->serror = [](void*, xmlErrorPtr) {};
  parser->sax->entityDecl = [](void* context, const xmlChar* name, int type, const xmlChar*, const xmlChar*,
                               xmlChar* content) {
    if (type == XML_INTERNAL_GENERAL_ENTITY) return xmlSAX2EntityDecl(context, name, type, nullptr, nullptr, content);
    xmlStopParser(static_cast<xmlParserCtxt*>(context));
  };
  xmlParseDocument(parser.get());
  OwnedDocument document(parser->myDoc);
  if (parser->errNo == XML_ERR_USER_STOP)
    throw XmlSyntaxError({}, "A style sheet must not declare external or parameter entities.");
  if (entities.isExceeded()) throw XmlSyntaxError({}, "The entities of a style sheet expand to too much text.");
  if (!document || !parser->wellFormed) throw libxml::syntaxErrorOf(parser->lastError);
  return document;
}

// Returns the path that a URL names. Throws unless it is on this machine.
fs::path localPathOf(const std::string& url) {
  const libxml::Owned<xmlURI, xmlFreeURI> parts(xmlParseURI(url.c_str()));
  const auto isAbsentOr = [](const char* part, const char* value) {
    return !part || !*part || xmlStrcasecmp(libxml::chars(part), libxml::chars(value)) == 0;
  };
  if (!parts || !parts->path || !isAbsentOr(parts->scheme, "file") || !isAbsentOr(parts->server, "localhost"))
    throwPathError(E_ACCESSDENIED, "Not the URL of a local file", url);
  return parts->path;
}

fs::path styleSheetPath(std::u16string_view name) {
  const std::string text = toUtf8(name);
  // A client's URL may contain spaces and other characters that should have been escaped.
  const libxml::String url(libxml::allocated(xmlURIEscapeStr(libxml::chars(text.c_str()), libxml::chars(":/%"))));
  const bool isUrl = text.find("://") != text.npos;
  std::error_code error;
  fs::path path = fs::canonical(isUrl ? localPathOf(std::string(libxml::viewOf(url.get()))) : nativePath(name), error);
  if (error) throw XmlSyntaxError({}, error.message() + ": " + text);
  return path;
}

// Confines one transformation. libxslt has one document loader and one error handler for the whole process, so they
// are replaced only while a Sandbox exists, and pass the calls of other threads on to the previous ones.
class Sandbox {
 public:
  explicit Sandbox(fs::path folder) : folder_(std::move(folder)) {
    previousLoader_ = xsltDocDefaultLoader;
    previousHandler_ = xsltGenericError;
    current_ = this;
    xsltSetLoaderFunc(onLoad);
    xsltSetGenericErrorFunc(xsltGenericErrorContext, onError);
  }
  ~Sandbox() {
    xsltSetGenericErrorFunc(xsltGenericErrorContext, previousHandler_);
    xsltSetLoaderFunc(previousLoader_);
    current_ = nullptr;
  }

  OwnedDocument load(const fs::path& path, xmlDict* dictionary) const {
    OwnedDocument document = parseForXslt(readSmallFile(path, kLargestStyleSheetFile), 0, dictionary);
    // Relative references are resolved against this.
    document->URL = libxml::allocated(xmlURIEscapeStr(libxml::chars(path.c_str()), libxml::chars("/")));
    return document;
  }

  void confine(xsltTransformContext& context) {
    for (const auto option : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY, XSLT_SECPREF_WRITE_NETWORK})
      xsltSetSecurityPrefs(preferences_.get(), option, onWrite);
    xsltSetCtxtSecurityPrefs(preferences_.get(), &context);
    context.xinclude = 0;
  }

  // Throws if the style sheet broke a rule, or else if the last step failed.
  void require(bool hasSucceeded) const {
    if (violation_) std::rethrow_exception(violation_);
    quiet_.requireMemory();
    if (!hasSucceeded) throw Failure(E_FAIL, u"The style sheet failed: " + toUtf16(trimmed(messages_)));
  }

 private:
  static xmlDoc* onLoad(const xmlChar* url, xmlDict* dictionary, int options, void* context, xsltLoadType type) {
    if (!current_) return previousLoader_(url, dictionary, options, context, type);
    try {
      const fs::path path = current_->allowedPath(std::string(libxml::viewOf(url)));
      return fs::exists(path) ? current_->load(path, dictionary).release() : nullptr;  // XSLT can test for absence
    } catch (...) {
      current_->violation_ = std::current_exception();
      return nullptr;
    }
  }
  static int onWrite(xsltSecurityPrefs*, xsltTransformContext*, const char* path) {
    try {
      throwPathError(E_ACCESSDENIED, "A style sheet must not write files", path);
    } catch (...) {
      current_->violation_ = std::current_exception();
      return 0;
    }
  }
  static void onError(void* context, const char* format, ...) {
    constexpr size_t kLongestMessage = 1000;
    char text[kLongestMessage];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    if (!current_) return previousHandler_(context, "%s", text);
    if (current_->messages_.size() < kLongestMessage) static_cast<void>(guard([&] { current_->messages_ += text; }));
  }

  fs::path allowedPath(const std::string& url) const {
    const auto path = resolvedWithin(folder_, folder_ / localPathOf(url));
    if (!path) throwPathError(E_ACCESSDENIED, "A style sheet can read only files in its own folder", url);
    return *path;
  }

  static inline std::mutex hooksLock_;
  static inline xsltDocLoaderFunc previousLoader_;
  static inline xmlGenericErrorFunc previousHandler_;
  static inline thread_local Sandbox* current_;

  const std::lock_guard<std::mutex> locked_{hooksLock_};
  const libxml::Quiet quiet_;
  const fs::path folder_;
  const libxml::Owned<xsltSecurityPrefs, xsltFreeSecurityPrefs> preferences_{libxml::allocated(xsltNewSecurityPrefs())};
  std::exception_ptr violation_;
  std::string messages_;
};

// The document type is left out so that its default attributes are not applied here either.
std::string markupWithoutDocumentType(const XmlTree& tree) {
  std::string xml;
  for (XmlNode node = tree.document().firstChild(); node; node = node.nextSibling())
    if (node.raw()->type != XML_DTD_NODE) xml += node.xml();
  return xml;
}

bool isKnownEncoding(std::string_view name) {
  using Handler = libxml::Owned<xmlCharEncodingHandler, xmlCharEncCloseFunc>;
  return libxml::isEncodingName(name) && Handler(xmlFindCharEncodingHandler(std::string(name).c_str()));
}

// For an unknown encoding, libxslt would write UTF-8 and label it with the unknown name.
void chooseEncoding(xsltStylesheet& style, OutputEncoding wanted) {
  const xmlChar* named = nullptr;
  XSLT_GET_IMPORT_PTR(named, &style, encoding)
  if (wanted.overridesStyleSheet || !isKnownEncoding(libxml::viewOf(named)))
    libxml::freeString(std::exchange(style.encoding, libxml::allocated(xmlCharStrdup(wanted.name))));
}

}  // namespace

std::string applyStyleSheet(std::u16string_view styleSheet, const XmlTree& tree, OutputEncoding encoding) {
  const fs::path path = styleSheetPath(styleSheet);
  Sandbox sandbox(path.parent_path());
  OwnedDocument rules = sandbox.load(path, nullptr);
  const libxml::Owned<xsltStylesheet, xsltFreeStylesheet> style(xsltParseStylesheetDoc(rules.get()));
  if (style) static_cast<void>(rules.release());  // the style sheet owns it now
  sandbox.require(style && style->errors == 0);
  chooseEncoding(*style, encoding);

  const OwnedDocument source = parseForXslt(markupWithoutDocumentType(tree), XML_PARSE_HUGE | XML_PARSE_IGNORE_ENC);
  const libxml::Owned<xsltTransformContext, xsltFreeTransformContext> context(
      libxml::allocated(xsltNewTransformContext(style.get(), source.get())));
  sandbox.confine(*context);
  const OwnedDocument result(
      xsltApplyStylesheetUser(style.get(), source.get(), nullptr, nullptr, nullptr, context.get()));
  sandbox.require(result && context->state == XSLT_STATE_OK);

  xmlChar* bytes = nullptr;
  int size = 0;
  const int status = xsltSaveResultToString(&bytes, &size, result.get(), style.get());
  const libxml::String owner(bytes);
  sandbox.require(status == 0);
  return bytes ? std::string(reinterpret_cast<const char*>(bytes), size) : "";
}

}  // namespace vorn

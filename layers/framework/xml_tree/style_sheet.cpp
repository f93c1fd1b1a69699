/*
 * Runs an XSLT style sheet from a local file over an XmlTree and returns the output as bytes.
 * applyStyleSheet first creates a Sandbox, whose hooks and lock stay in force while the style
 * sheet is loaded, compiled, run and its result saved, so only one transformation runs at a time
 * in the process. The tree is turned back into markup and parsed again, because XSLT needs the
 * namespaces. Hooks called by libxslt store their exceptions, and require() throws them after the
 * compiling, transforming and saving steps.
 */
#include "framework/xml_tree/style_sheet.h"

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
#include "framework/xml_tree/namespace_parser.h"

namespace vorn {
namespace {

namespace fs = std::filesystem;

constexpr size_t kLargestStyleSheetFile = 64 << 20;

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
  // The percent sign is exempt from escaping so that existing escapes survive: "a%20b c" becomes
  // "a%20b%20c".
  const std::string text = toUtf8(name);
  // A client's URL may contain spaces and other characters that should have been escaped.
  const libxml::String url(libxml::allocated(xmlURIEscapeStr(libxml::chars(text.c_str()), libxml::chars(":/%"))));
  const bool isUrl = text.find("://") != text.npos;
  std::error_code error;
  // canonical resolves symbolic links, so the folder later opened to the style sheet is the one
  // that really holds it. It also fails if the file is absent.
  fs::path path = fs::canonical(isUrl ? localPathOf(std::string(libxml::viewOf(url.get()))) : nativePath(name), error);
  if (error) throw XmlSyntaxError({}, error.message() + ": " + text);
  return path;
}

// Confines one transformation. libxslt has one document loader and one error handler for the whole process, so they
// are replaced only while a Sandbox exists, and pass the calls of other threads on to the previous ones.
class Sandbox {
 public:
  explicit Sandbox(fs::path folder) : folder_(std::move(folder)) {
    // The lock is a member and so is already held here. The destructor's body likewise restores
    // the hooks before the lock is released. The lock is not recursive: a thread must not create a
    // second Sandbox while its first exists.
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

  libxml::Document load(const fs::path& path, xmlDict* dictionary) const {
    libxml::Document document = libxml::parseWithNamespaces(readSmallFile(path, kLargestStyleSheetFile), 0, dictionary);
    // Relative references are resolved against this.
    document->URL = libxml::allocated(xmlURIEscapeStr(libxml::chars(path.c_str()), libxml::chars("/")));
    return document;
  }

  // The context keeps a pointer to preferences_, so it must be destroyed before the Sandbox.
  void confine(xsltTransformContext& context) {
    for (const auto option : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY, XSLT_SECPREF_WRITE_NETWORK})
      xsltSetSecurityPrefs(preferences_.get(), option, onWrite);
    xsltSetCtxtSecurityPrefs(preferences_.get(), &context);
    context.xinclude = 0;
  }

  // Throws if the style sheet broke a rule, or else if the last step failed.
  void require(bool hasSucceeded) const {
    // The violation comes first, because libxslt may carry on after a refused load and report a
    // vaguer failure, or none.
    if (violation_) std::rethrow_exception(violation_);
    quiet_.requireMemory();
    if (!hasSucceeded) throw Failure(E_FAIL, u"The style sheet failed: " + toUtf16(trimmed(messages_)));
  }

 private:
  static xmlDoc* onLoad(const xmlChar* url, xmlDict* dictionary, int options, void* context, xsltLoadType type) {
    // current_ is null on threads without a Sandbox, whose calls go to the loader that was there
    // before.
    if (!current_) return previousLoader_(url, dictionary, options, context, type);
    try {
      const fs::path path = current_->allowedPath(std::string(libxml::viewOf(url)));
      return fs::exists(path) ? current_->load(path, dictionary).release() : nullptr;  // XSLT can test for absence
    } catch (...) {
      // An exception must not pass through libxslt's C code, so it is kept for require().
      current_->violation_ = std::current_exception();
      return nullptr;
    }
  }
  static int onWrite(xsltSecurityPrefs*, xsltTransformContext*, const char* path) {
    try {
      throwPathError(E_ACCESSDENIED, "A style sheet must not write files", path);
    } catch (...) {
      current_->violation_ = std::current_exception();
      // Zero tells libxslt to refuse the operation.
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
    // The text is already formatted, so it is passed as an argument; a percent sign in it would
    // otherwise be read as a format.
    if (!current_) return previousHandler_(context, "%s", text);
    // Stops adding once 1000 characters are reached. As each message has at most 999, the total
    // never exceeds 999 + 999 = 1998.
    if (current_->messages_.size() < kLongestMessage) static_cast<void>(guard([&] { current_->messages_ += text; }));
  }

  fs::path allowedPath(const std::string& url) const {
    // Joining keeps an absolute path as it is: in folder "/s", "a.xsl" becomes "/s/a.xsl", but
    // "/t/b.xsl" stays outside and is refused.
    const auto path = resolvedWithin(folder_, folder_ / localPathOf(url));
    if (!path) throwPathError(E_ACCESSDENIED, "A style sheet can read only files in its own folder", url);
    return *path;
  }

  static inline std::mutex hooksLock_;
  static inline xsltDocLoaderFunc previousLoader_;
  static inline xmlGenericErrorFunc previousHandler_;
  static inline thread_local Sandbox* current_;

  // Declared before the other members so that it is locked first and released last.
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
  // The name is checked before the lookup, so that no name with other characters reaches ICU.
  return libxml::isEncodingName(name) && Handler(xmlFindCharEncodingHandler(std::string(name).c_str()));
}

// For an unknown encoding, libxslt would write UTF-8 and label it with the unknown name.
void chooseEncoding(xsltStylesheet& style, OutputEncoding wanted) {
  // Finds the encoding in the style sheet or in those it imports. The replacement is set on the
  // main one, which takes precedence over its imports.
  const xmlChar* named = nullptr;
  XSLT_GET_IMPORT_PTR(named, &style, encoding)
  if (wanted.overridesStyleSheet || !isKnownEncoding(libxml::viewOf(named)))
    libxml::freeString(std::exchange(style.encoding, libxml::allocated(xmlCharStrdup(wanted.name))));
}

}  // namespace

std::string applyStyleSheet(std::u16string_view styleSheet, const XmlTree& tree, OutputEncoding encoding) {
  const fs::path path = styleSheetPath(styleSheet);
  // Created before the libxslt objects so that they are destroyed first, while the hooks and the
  // lock are still in place.
  Sandbox sandbox(path.parent_path());
  libxml::Document rules = sandbox.load(path, nullptr);
  const libxml::Owned<xsltStylesheet, xsltFreeStylesheet> style(xsltParseStylesheetDoc(rules.get()));
  // xsltParseStylesheetDoc takes over the document only if it succeeds; after a failure `rules`
  // still frees it.
  if (style) static_cast<void>(rules.release());  // the style sheet owns it now
  // A style sheet can be returned even though errors were counted, so both are tested.
  sandbox.require(style && style->errors == 0);
  chooseEncoding(*style, encoding);

  // The markup was written afresh from the tree, so an encoding named in its declaration no longer
  // describes the bytes and is ignored.
  const libxml::Document source =
      libxml::parseWithNamespaces(markupWithoutDocumentType(tree), XML_PARSE_HUGE | XML_PARSE_IGNORE_ENC);
  const libxml::Owned<xsltTransformContext, xsltFreeTransformContext> context(
      libxml::allocated(xsltNewTransformContext(style.get(), source.get())));
  sandbox.confine(*context);
  const libxml::Document result(
      xsltApplyStylesheetUser(style.get(), source.get(), nullptr, nullptr, nullptr, context.get()));
  // A result can exist even if the transformation was stopped midway, for instance by a
  // terminating xsl:message, so the state is checked too.
  sandbox.require(result && context->state == XSLT_STATE_OK);

  xmlChar* bytes = nullptr;
  int size = 0;
  const int status = xsltSaveResultToString(&bytes, &size, result.get(), style.get());
  // Takes ownership before require() can throw.
  const libxml::String owner(bytes);
  sandbox.require(status == 0);
  // An empty output may leave the pointer null, which gives an empty string rather than an error.
  return bytes ? std::string(reinterpret_cast<const char*>(bytes), size) : "";
}

}  // namespace vorn

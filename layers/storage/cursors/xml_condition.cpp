/*
 * Adds an SQL function that tests an XML document against an XPath expression. The expression is
 * compiled once as a check and the result remembered in SQLite's auxiliary data, while the
 * document is parsed again for each call. An unusable expression ends the statement with an error,
 * but an unusable document merely makes the condition false.
 */
#include "storage/cursors/xml_condition.h"

#include <memory>
#include <new>
#include <optional>
#include <string_view>

#include "framework/xml/quiet_libxml.h"
#include "framework/xml/xpath.h"
#include "framework/xml_tree/namespace_parser.h"
#include "framework/xml_tree/xml_loading.h"

namespace vorn::storage {
namespace {

struct Free {
  void operator()(xmlXPathCompExpr* expression) const noexcept { xmlXPathFreeCompExpr(expression); }
};

bool isValidXPath(const unsigned char* expression) {
  const libxml::Quiet quiet;
  const std::unique_ptr<xmlXPathCompExpr, Free> compiled(xmlXPathCompile(expression));
  quiet.requireMemory();
  return compiled != nullptr;
}

// Returns nullopt if the expression cannot be evaluated, for example because it calls an unknown function.
std::optional<bool> isTrueFor(std::string_view document, const char* expression) {
  // Declared outside the try block so that only the parsing is guarded: a syntax error in the
  // document means false, while failures of the evaluation are reported separately.
  libxml::Document parsed;
  try {
    parsed = libxml::parseWithNamespaces(document);
  } catch (const XmlSyntaxError&) {
    return false;
  }
  const auto result = libxml::evaluateXPath(expression, *libxml::newXPathContext(parsed.get()));
  if (!result) return std::nullopt;
  // XPath's own conversion applies: a node set is true if it is not empty, and a number if it is
  // neither 0 nor NaN.
  return xmlXPathCastToBoolean(result.get()) != 0;
}

void testXPath(sqlite3_context* call, int, sqlite3_value** values) noexcept {
  constexpr int kExpression = 1;
  try {
    const unsigned char* expression = sqlite3_value_text(values[kExpression]);
    // SQLite keeps this mark while the statement runs.
    if (!sqlite3_get_auxdata(call, kExpression)) {
      if (!expression || !isValidXPath(expression))
        return sqlite3_result_error(call, "The XPath expression is invalid.", -1);
      // Only the address serves as the mark. It is static, so SQLite needs no destructor for it.
      static char isValid;
      sqlite3_set_auxdata(call, kExpression, &isValid, nullptr);
    }
    // SQLite returns a null pointer for NULL and also for a value of length zero, so both give 0.
    const auto* document = static_cast<const char*>(sqlite3_value_blob(values[0]));
    const std::string_view text(document, sqlite3_value_bytes(values[0]));
    const std::optional<bool> isTrue = document ? isTrueFor(text, reinterpret_cast<const char*>(expression)) : false;
    if (!isTrue) return sqlite3_result_error(call, "The XPath expression cannot be evaluated.", -1);
    sqlite3_result_int(call, *isTrue);
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(call);
  }
}

}  // namespace

void registerXmlConditions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;
  if (sqlite3_create_function_v2(database, "vorn_xpath", 2, kFlags, nullptr, testXPath, nullptr, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

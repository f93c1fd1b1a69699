#include "storage/cursors/xml_condition.h"

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <memory>
#include <new>

namespace vorn::storage {
namespace {

struct Free {
  void operator()(xmlDoc* document) const noexcept { xmlFreeDoc(document); }
  void operator()(xmlXPathContext* context) const noexcept { xmlXPathFreeContext(context); }
  void operator()(xmlXPathCompExpr* expression) const noexcept { xmlXPathFreeCompExpr(expression); }
};
using Context = std::unique_ptr<xmlXPathContext, Free>;
using Expression = std::unique_ptr<xmlXPathCompExpr, Free>;

Context contextOf(xmlDoc* document) {
  Context context(xmlXPathNewContext(document));
  if (context) context->error = [](void*, xmlErrorPtr) {};  // keeps libxml2 from printing errors
  return context;
}

void evaluateXPath(sqlite3_context* call, int, sqlite3_value** values) {
  // SQLite caches the compiled expression while the statement runs.
  constexpr int kExpression = 1;
  auto* expression = static_cast<xmlXPathCompExpr*>(sqlite3_get_auxdata(call, kExpression));
  Expression compiled;
  if (!expression) {
    const Context context = contextOf(nullptr);
    if (context) compiled.reset(xmlXPathCtxtCompile(context.get(), sqlite3_value_text(values[kExpression])));
    if (!compiled) return sqlite3_result_error(call, "The XPath expression is invalid.", -1);
    expression = compiled.get();
  }
  const auto* text = static_cast<const char*>(sqlite3_value_blob(values[0]));
  constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  const std::unique_ptr<xmlDoc, Free> document(
      text ? xmlReadMemory(text, sqlite3_value_bytes(values[0]), nullptr, nullptr, kOptions) : nullptr);
  const Context context = document ? contextOf(document.get()) : nullptr;
  sqlite3_result_int(call, context && xmlXPathCompiledEvalToBoolean(expression, context.get()) == 1);
  if (compiled)
    sqlite3_set_auxdata(call, kExpression, compiled.release(),
                        [](void* old) { xmlXPathFreeCompExpr(static_cast<xmlXPathCompExpr*>(old)); });
}

}  // namespace

void registerXmlConditions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;
  if (sqlite3_create_function_v2(database, "vorn_xpath", 2, kFlags, nullptr, evaluateXPath, nullptr, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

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
  if (context) context->error = [](void*, xmlErrorPtr) {};  // nothing goes to the terminal
  return context;
}

void holds(sqlite3_context* call, int, sqlite3_value** values) {
  // Read once for a whole search.
  constexpr int kExpression = 1;
  auto* expression = static_cast<xmlXPathCompExpr*>(sqlite3_get_auxdata(call, kExpression));
  Expression read;
  if (!expression) {
    const Context context = contextOf(nullptr);
    if (context) read.reset(xmlXPathCtxtCompile(context.get(), sqlite3_value_text(values[kExpression])));
    if (!read) return sqlite3_result_error(call, "The XPath expression can't be read.", -1);
    expression = read.get();
  }
  const auto* text = static_cast<const char*>(sqlite3_value_blob(values[0]));
  constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  const std::unique_ptr<xmlDoc, Free> document(
      text ? xmlReadMemory(text, sqlite3_value_bytes(values[0]), nullptr, nullptr, kOptions) : nullptr);
  const Context context = document ? contextOf(document.get()) : nullptr;
  sqlite3_result_int(call, context && xmlXPathCompiledEvalToBoolean(expression, context.get()) == 1);
  if (read)
    sqlite3_set_auxdata(call, kExpression, read.release(),
                        [](void* old) { xmlXPathFreeCompExpr(static_cast<xmlXPathCompExpr*>(old)); });
}

}  // namespace

void registerXmlConditions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;
  if (sqlite3_create_function_v2(database, "vorn_xpath", 2, kFlags, nullptr, holds, nullptr, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

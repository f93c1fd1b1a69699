#include "framework/xml/xpath.h"

#include <libxml/xpathInternals.h>

#include <new>

#include "framework/xml/quiet_libxml.h"

namespace vorn::libxml {
namespace {

struct FreeParser {
  void operator()(xmlXPathParserContext* parser) const noexcept { xmlXPathFreeParserContext(parser); }
};

template <class T>
T* allocated(T* pointer) {
  if (!pointer) throw std::bad_alloc();
  return pointer;
}

}  // namespace

XPathContext newXPathContext(xmlDoc* document) { return XPathContext(allocated(xmlXPathNewContext(document))); }

XPathResult evaluateXPath(const char* expression, xmlXPathContext& context) {
  Quiet quiet;
  context.depth = 0;  // a failed evaluation leaves it raised
  context.error = Quiet::handle;
  context.userData = &quiet;
  const std::unique_ptr<xmlXPathParserContext, FreeParser> parser(
      allocated(xmlXPathNewParserContext(reinterpret_cast<const xmlChar*>(expression), &context)));
  // If xmlXPathEvalExpr cannot allocate the stack of values, it frees the parser, and everybody frees it once more.
  if (!parser->valueTab) {
    constexpr int kStackSize = 10;
    parser->valueTab = static_cast<xmlXPathObject**>(allocated(xmlMalloc(kStackSize * sizeof(xmlXPathObject*))));
    parser->valueMax = kStackSize;
  }
  xmlXPathEvalExpr(parser.get());
  XPathResult result(parser->error == XPATH_EXPRESSION_OK ? valuePop(parser.get()) : nullptr);
  quiet.requireMemory();
  return result;
}

}  // namespace vorn::libxml

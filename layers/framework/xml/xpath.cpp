#include "framework/xml/xpath.h"

#include <libxml/xpathInternals.h>

#include "framework/xml/quiet_libxml.h"

namespace vorn::libxml {
namespace {

struct FreeParser {
  void operator()(xmlXPathParserContext* parser) const noexcept { xmlXPathFreeParserContext(parser); }
};

// libxml2 continues without the objects that it could not allocate, and then crashes. So this error handler leaves the
// evaluation. What libxml2 has allocated for it is lost.
void leaveWithoutMemory(void*, xmlErrorPtr error) {
  if (error->code == XML_ERR_NO_MEMORY) throw std::bad_alloc();
}

}  // namespace

XPathContext newXPathContext(xmlDoc* document) { return XPathContext(allocated(xmlXPathNewContext(document))); }

XPathResult evaluateXPath(const char* expression, xmlXPathContext& context) {
  const Quiet quiet;  // also restores the handler that is set below
  // An evaluation that was left has not reset these.
  context.depth = 0;
  context.contextSize = context.proximityPosition = -1;
  const std::unique_ptr<xmlXPathParserContext, FreeParser> parser(
      allocated(xmlXPathNewParserContext(reinterpret_cast<const xmlChar*>(expression), &context)));
  // If xmlXPathEvalExpr cannot allocate the stack of values, it frees the parser, which would then be freed twice.
  if (!parser->valueTab) {
    constexpr int kStackSize = 10;
    parser->valueTab = static_cast<xmlXPathObject**>(allocated(xmlMalloc(kStackSize * sizeof(xmlXPathObject*))));
    parser->valueMax = kStackSize;
  }
  context.error = leaveWithoutMemory;
  xmlSetStructuredErrorFunc(nullptr, leaveWithoutMemory);  // for errors without a context
  xmlXPathEvalExpr(parser.get());
  return XPathResult(parser->error == XPATH_EXPRESSION_OK ? valuePop(parser.get()) : nullptr);
}

}  // namespace vorn::libxml

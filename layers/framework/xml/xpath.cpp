/*
 * Creates XPath contexts and evaluates expressions in them with libxml2, so that running out of
 * memory throws instead of looking like an invalid expression.
 */
#include "framework/xml/xpath.h"

#include "framework/xml/quiet_libxml.h"

namespace vorn::libxml {

XPathContext newXPathContext(xmlDoc* document) { return XPathContext(allocated(xmlXPathNewContext(document))); }

XPathResult evaluateXPath(const char* expression, xmlXPathContext& context) {
  const Quiet quiet;
  context.depth = 0;  // a failed evaluation leaves it raised
  XPathResult result(xmlXPathEval(reinterpret_cast<const xmlChar*>(expression), &context));
  // The result already has an owner, so it is freed if this throws.
  quiet.requireMemory();
  return result;
}

}  // namespace vorn::libxml

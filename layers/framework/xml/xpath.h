#pragma once

#include <libxml/xpath.h>

#include <memory>

namespace vorn::libxml {

struct FreeXPath {
  void operator()(xmlXPathContext* context) const noexcept { xmlXPathFreeContext(context); }
  void operator()(xmlXPathObject* result) const noexcept { xmlXPathFreeObject(result); }
};
using XPathContext = std::unique_ptr<xmlXPathContext, FreeXPath>;
using XPathResult = std::unique_ptr<xmlXPathObject, FreeXPath>;

// Throws std::bad_alloc if memory runs out. `document` may be null.
XPathContext newXPathContext(xmlDoc* document);

// Evaluates an XPath expression at the context's node. Returns null if it is invalid or its evaluation fails.
XPathResult evaluateXPath(const char* expression, xmlXPathContext& context);

}  // namespace vorn::libxml

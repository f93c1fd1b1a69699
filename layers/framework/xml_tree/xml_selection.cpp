#include "framework/xml/xpath.h"
#include "framework/xml_tree/libxml.h"
#include "framework/xml_tree/xml_tree.h"

namespace vorn {
namespace {

bool startsPathName(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || (c & 0x80); }

size_t endOfPathName(std::string_view path, size_t at) {
  const auto continues = [](char c) { return startsPathName(c) || (c >= '0' && c <= '9') || c == '-' || c == '.'; };
  while (at < path.size() && continues(path[at])) ++at;
  return at;
}

// Each of these translates the token at `at`, and returns the position after it.

// A name with a prefix is compared literally, because the tree has no namespaces.
size_t translateName(std::string_view path, size_t at, std::string& xpath) {
  size_t end = endOfPathName(path, at);
  if (end + 1 < path.size() && path[end] == ':' && startsPathName(path[end + 1])) {
    end = endOfPathName(path, end + 1);
    xpath.append("*[name()='").append(path, at, end - at).append("']");
  } else {
    xpath.append(path, at, end - at);
  }
  return end;
}

// A predicate that is a bare number is raised by one.
size_t translateBracket(std::string_view path, size_t at, std::string& xpath) {
  xpath += '[';
  const size_t end = path.find_first_not_of("0123456789 \t\r\n", at + 1);
  uint32_t position = 0;
  if (end == path.npos || path[end] != ']' || failed(readValue(path.substr(at + 1, end - at - 1), position)))
    return at + 1;
  appendValue(xpath, uint64_t{position} + 1);
  return end;
}

size_t copyLiteral(std::string_view path, size_t at, std::string& xpath) {
  const size_t end = std::min(path.find(path[at], at + 1), path.size() - 1) + 1;
  xpath.append(path, at, end - at);
  return end;
}

// The parentheses keep libxml2 from matching a simple path against every node of the document.
std::string toXPath(std::string_view path) {
  std::string xpath;
  xpath.reserve(path.size() + 8);
  xpath += '(';
  for (size_t at = 0; at < path.size();) {
    if (path[at] == '"' || path[at] == '\'')
      at = copyLiteral(path, at, xpath);
    else if (path[at] == '[')
      at = translateBracket(path, at, xpath);
    else if (startsPathName(path[at]))
      at = translateName(path, at, xpath);
    else
      xpath += path[at++];
  }
  xpath += ')';
  return xpath;
}

// A namespace node belongs to the result, not to the tree. What a document type contains is freed with it.
bool isSelectable(const xmlNode* node) noexcept {
  return node->type != XML_NAMESPACE_DECL && !(node->parent && node->parent->type == XML_DTD_NODE);
}

}  // namespace

std::optional<std::vector<XmlNode>> XmlNode::select(std::string_view expression) const {
  XmlTree& owner = tree();
  owner.freeDetached();
  if (expression.find('\0') != expression.npos) return std::nullopt;
  if (!owner.paths_) owner.paths_ = libxml::newXPathContext(owner.document_).release();
  owner.paths_->node = node_;
  const libxml::XPathResult result = libxml::evaluateXPath(toXPath(expression).c_str(), *owner.paths_);
  if (!result || result->type != XPATH_NODESET) return std::nullopt;

  std::vector<XmlNode> nodes;
  if (!result->nodesetval) return nodes;
  nodes.reserve(result->nodesetval->nodeNr);
  for (xmlNode* node : std::span(result->nodesetval->nodeTab, result->nodesetval->nodeNr))
    if (isSelectable(node)) nodes.emplace_back(node);
  return nodes;
}

std::vector<XmlNode> selectFrom(XmlNode context, std::string_view expression) {
  auto nodes = context.select(expression);
  if (!nodes) throw Failure(E_FAIL, u"Not a valid path: " + toUtf16(expression));
  return *std::move(nodes);
}

}  // namespace vorn

#include "metadata/document/metadata_document.h"

#include <unordered_set>

#include "framework/text/text.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// Splits at the first "/" that is outside of predicates and their literals.
std::pair<std::string_view, std::string_view> splitFirstStep(std::string_view path) {
  int depth = 0;
  for (size_t at = 0; at < path.size(); ++at) {
    const char c = path[at];
    if (c == '/' && depth == 0) return {path.substr(0, at), path.substr(at + 1)};
    if (c == '"' || c == '\'') at = std::min(path.find(c, at + 1), path.size());
    depth += (c == '[') - (c == ']');
  }
  return {path, {}};
}

}  // namespace

XmlTree& MetadataDocument::tree() const {
  if (!tree_) throw Failure(E_UNEXPECTED, u"There is no metadata document.");
  return *tree_;
}

void MetadataDocument::replaceContent(const std::function<std::shared_ptr<XmlTree>()>& build) {
  if (!tree_) tree_ = std::make_shared<XmlTree>();
  const std::shared_ptr<XmlTree> tree = build();
  std::string rootName(tree->root().name());
  tree->takeDocumentHandle(*tree_);
  adopt(tree, std::move(rootName));
}

void MetadataDocument::adopt(std::shared_ptr<XmlTree> tree, std::string rootName) noexcept {
  tree_ = std::move(tree);
  rootName_ = std::move(rootName);
}

std::string MetadataDocument::forReading(BSTR path) const {
  return view(path).starts_with(u'/') ? toUtf8(view(path)) : forWriting(path);
}

std::string MetadataDocument::forWriting(BSTR path) const {
  std::string expression = rootName_ + '/';
  appendUtf8(expression, view(path));
  return expression;
}

std::vector<XmlNode> MetadataDocument::select(std::string_view expression) const {
  return selectFrom(tree().document(), expression);
}

std::vector<XmlNode> MetadataDocument::find(std::string_view expression) const {
  return tree().document().select(expression).value_or(std::vector<XmlNode>());
}

// The value is compared here, not in the expression, where a quote in it could change what is selected.
std::vector<XmlNode> MetadataDocument::selectByAttribute(std::string_view expression, BSTR attribute,
                                                         BSTR value) const {
  std::vector<XmlNode> nodes = select(expression);
  const std::string name = toUtf8(view(attribute)), wanted = toUtf8(view(value));
  requireXmlName(name);
  std::erase_if(nodes, [&](XmlNode node) {
    const auto text = node.attribute(name);
    return !text || (!wanted.empty() && *text != wanted);
  });
  return nodes;
}

XmlNode MetadataDocument::findOnly(std::string_view expression) const {
  const std::vector<XmlNode> nodes = find(expression);
  return nodes.size() == 1 ? nodes.front() : XmlNode();
}

std::vector<XmlNode> MetadataDocument::CreatePath(std::string_view expression, bool addNew,
                                                  AddedElements& added) const {
  std::vector<XmlNode> level{tree().document()};
  for (std::string_view rest = expression; !rest.empty();) {
    std::string_view step;
    std::tie(step, rest) = splitFirstStep(rest);
    std::vector<XmlNode> below;
    for (const XmlNode parent : level) {
      const std::vector<XmlNode> matches = selectFrom(parent, step);
      if (matches.empty() || (addNew && rest.empty()))
        below.push_back(added.add(parent, step.substr(0, step.find('['))));
      else
        below.insert(below.end(), matches.begin(), matches.end());
    }
    level = std::move(below);
  }

  std::vector<XmlNode> matches = select(expression);
  if (addNew) {
    std::unordered_set<const void*> last;
    for (const XmlNode node : level) last.insert(node.raw());
    std::erase_if(matches, [&](XmlNode node) { return !last.contains(node.raw()); });
  }
  return matches;
}

std::string MetadataDocument::GetRelativePath(XmlNode node) const {
  std::string path;
  for (; node && !node.isDocument(); node = node.parent())
    if (node.name() != rootName_) path.insert(0, std::string(node.name()) + (path.empty() ? "" : "/"));
  return path;
}

HRESULT DeleteNodes(const std::vector<XmlNode>& nodes, bool removeParent) {
  for (const XmlNode node : nodes)
    if (const XmlNode removed = removeParent ? node.parent() : node) removed.remove();
  return nodes.empty() ? S_FALSE : S_OK;
}

XmlNode findInstruction(const XmlTree& tree, std::u16string_view target) {
  XmlNode node = tree.document().firstChild();
  while (node && !(node.isInstruction() && wcsicmp(toUtf16(node.name()), target) == 0)) node = node.nextSibling();
  return node;
}

}  // namespace vorn

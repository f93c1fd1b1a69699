// The state that the entries of XmlPropertySet share: the XML tree, and the name of its root, which paths start with.
// The functions throw on a failure, and E_UNEXPECTED if they need a tree and there is none.
#pragma once

#include <functional>

#include "framework/xml_tree/xml_tree.h"

namespace vorn {

class MetadataDocument {
 public:
  bool hasTree() const noexcept { return tree_ != nullptr; }
  XmlTree& tree() const;
  const std::string& rootName() const noexcept { return rootName_; }

  // Replaces the content by the tree that `build` returns. A client's handle of the document node follows. If `build`
  // throws, the content is kept; an object without a tree then has an empty one.
  void replaceContent(const std::function<std::shared_ptr<XmlTree>()>& build);
  // Replaces the tree itself.
  void adopt(std::shared_ptr<XmlTree> tree, std::string rootName) noexcept;

  // Both turn a client's path into an expression. The first leaves a path that starts with "/" as it is.
  std::string forReading(BSTR path) const;
  std::string forWriting(BSTR path) const;

  // Both evaluate an expression from the document node. If it is invalid, the first throws and the second finds
  // nothing.
  std::vector<XmlNode> select(std::string_view expression) const;
  std::vector<XmlNode> find(std::string_view expression) const;
  // Returns the matches that have the attribute, with this value unless it is empty.
  std::vector<XmlNode> selectByAttribute(std::string_view expression, BSTR attribute, BSTR value) const;
  // Returns null unless there is exactly one match.
  XmlNode findOnly(std::string_view expression) const;

  // Creates the missing steps of an expression, without their predicates. With `addNew`, the last step is created even
  // if it exists. Returns the matches of the expression; with `addNew`, only the new ones.
  std::vector<XmlNode> CreatePath(std::string_view expression, bool addNew, AddedElements& added) const;
  // Returns the path of a node below the root; empty for the root.
  std::string GetRelativePath(XmlNode node) const;

 private:
  std::shared_ptr<XmlTree> tree_;
  std::string rootName_;  // editing does not change it, even if the root is replaced
};

// Removes the nodes, or their parents. Returns S_FALSE if there are none.
HRESULT DeleteNodes(const std::vector<XmlNode>& nodes, bool removeParent);

// Returns the processing instruction with this target, ignoring case, among the document's children, or null.
XmlNode findInstruction(const XmlTree& tree, std::u16string_view target);

}  // namespace vorn

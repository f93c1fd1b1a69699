// An editable XML document, on libxml2. Strings are UTF-8, and the functions throw on a failure.
//
// - Names are literal. "gmd:title" is a name with a colon in it, and "xmlns" is an attribute like any other.
// - The XML declaration is the document's first child: a processing instruction named "xml".
// - An edit that would make the saved document unreadable is refused: an invalid name or character, a second root,
//   more than kDeepestNesting levels.
// - A removed node stays valid until the next `select` on its tree, and after that while a handle holds it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include <vorn/ref.h>

struct _xmlDoc;
struct _xmlNode;
struct _xmlXPathContext;

namespace vorn {

class XmlNodeHandle;
class XmlTree;

// Throws E_INVALIDARG unless the string may be the name of an element or an attribute.
void requireXmlName(std::string_view name);
// Throws E_INVALIDARG unless XML can hold every character of the string. Most control characters are excluded.
void requireXmlText(std::string_view text);

// A non-owning pointer to a node. It may be null; only `raw` and the comparisons accept a null node.
class XmlNode {
 public:
  XmlNode() noexcept : node_(nullptr) {}
  explicit XmlNode(_xmlNode* node) noexcept : node_(node) {}
  explicit operator bool() const noexcept { return node_ != nullptr; }
  bool operator==(const XmlNode&) const = default;
  _xmlNode* raw() const noexcept { return node_; }
  XmlTree& tree() const noexcept;

  bool isElement() const noexcept;
  bool isDocument() const noexcept;
  bool isInstruction() const noexcept;
  // The nodes that have no name of their own return "#text", "#cdata-section", "#comment" or "#document".
  std::string_view name() const noexcept;

  // These return null if there is no such node. An attribute has no parent, children or siblings.
  XmlNode parent() const noexcept;
  XmlNode firstChild() const noexcept;
  XmlNode nextSibling() const noexcept;
  XmlNode childAt(int32_t index) const noexcept;
  // The first child element, and the next sibling element, with exactly this name.
  XmlNode child(std::string_view name) const noexcept;
  XmlNode nextSibling(std::string_view name) const noexcept;
  int32_t childCount() const noexcept;

  // For an element, joins all text below it.
  std::string text() const;
  // Replaces all children of an element.
  void setText(std::string_view text) const;

  // Only elements have attributes. The view is valid until the attribute is changed.
  std::optional<std::string_view> attribute(std::string_view name) const noexcept;
  void setAttribute(std::string_view name, std::string_view value) const;
  void removeAttribute(std::string_view name) const;

  // These add a child in front of the child `before`, or at the end if that is null.
  XmlNode addElement(std::string_view name, XmlNode before = {}) const;
  XmlNode addInstruction(std::string_view target, std::string_view data, XmlNode before = {}) const;
  // Moves a node here, and returns it. A node of another tree is replaced by a copy, and its handles follow.
  XmlNode insert(XmlNode child, XmlNode before = {}) const;
  // Takes the node out of its parent, and an attribute out of its element.
  void remove() const;
  // Until the next `select` on the tree, `remove` and `insert` of this node then cannot run out of memory.
  void prepareRemoval() const;

  // Evaluates an XPath expression in which a numeric predicate counts from 0: "a[0]" is the first a. Returns the nodes
  // in document order, or nothing if the expression is invalid or does not yield nodes.
  std::optional<std::vector<XmlNode>> select(std::string_view expression) const;

  // Returns the markup of the node and everything below it.
  std::string xml() const;

  // Returns an object that keeps the node and its tree alive. While it is held, the node returns the same object.
  Ref<IUnknown> handle() const;
  // Returns null if the object is null or not a handle.
  static XmlNode ofHandle(IUnknown* handle) noexcept;

 private:
  _xmlNode* node_;
};

// Returns the node. Throws E_FAIL unless it is an element.
XmlNode requireElement(XmlNode node);

// Adds elements, and deletes them again unless `keep` is called. Until then, nothing may hold or move them.
class AddedElements {
 public:
  AddedElements() = default;
  ~AddedElements();
  AddedElements(const AddedElements&) = delete;
  AddedElements& operator=(const AddedElements&) = delete;

  XmlNode add(XmlNode parent, std::string_view name);
  void keep() noexcept { elements_.clear(); }

 private:
  std::vector<XmlNode> elements_;
};

// Like XmlNode::select, but throws E_FAIL if the expression is invalid.
std::vector<XmlNode> selectFrom(XmlNode context, std::string_view expression);

// Owns the nodes of a document. It must be held in a std::shared_ptr.
class XmlTree : public std::enable_shared_from_this<XmlTree> {
 public:
  XmlTree();
  using OwnedDocument = std::unique_ptr<_xmlDoc, void (*)(_xmlDoc*)>;
  explicit XmlTree(OwnedDocument document);  // throws std::bad_alloc for null
  ~XmlTree();
  XmlTree(const XmlTree&) = delete;
  XmlTree& operator=(const XmlTree&) = delete;

  XmlNode document() const noexcept;
  XmlNode root() const noexcept;  // null if there is none
  // Creates an element that has no parent yet. It is prepared as by XmlNode::prepareRemoval.
  XmlNode newElement(std::string_view name);
  std::shared_ptr<XmlTree> copy() const;
  // Makes the handle of another tree's document node, if one is held, refer to this tree's.
  void takeDocumentHandle(XmlTree& previous);

  // Every edit sets this flag.
  bool isModified() const noexcept { return isModified_; }
  void markSaved() noexcept { isModified_ = false; }

 private:
  friend class XmlNode;
  friend class XmlNodeHandle;

  void listIfDetached(_xmlNode* node);
  void detach(_xmlNode* node);
  bool holdsHandle(_xmlNode* node) const noexcept;
  void freeDetached() noexcept;

  _xmlDoc* const document_;
  _xmlXPathContext* paths_ = nullptr;  // created by the first selection
  // The nodes that may be free to delete. Every node without a parent is listed here, or has a handle in its subtree.
  // It is listed again when a handle is released, and when a node leaves its subtree.
  std::unordered_set<_xmlNode*> detached_;
  // Not kept in the nodes' `_private`: a host can have libxml2 pass it every new node, and store its own data there.
  std::unordered_map<_xmlNode*, XmlNodeHandle*> handles_;
  bool isModified_ = false;
};

}  // namespace vorn

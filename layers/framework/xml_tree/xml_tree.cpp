// The document's `psvi` points to the XmlTree. An attribute has at most one child, its text.
#include "framework/xml_tree/xml_tree.h"

#include <libxml/xpath.h>

#include <algorithm>

#include "framework/documents/document.h"
#include "framework/xml/xml_parser.h"
#include "framework/xml_tree/libxml.h"
#include "platform/component.h"

namespace vorn {

// Stands for one node outside the tree. The map in `handles_` refers to the handle without owning
// it, while the handle owns a share of the tree, so a handle keeps its tree alive but not the
// reverse. As long as it exists, freeDetached spares the detached piece that its node is in.
class XmlNodeHandle final : public Implements<XmlNodeHandle> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid{"5C0E7B52-9A4D-4E6B-8F31-27D9C6A1B0E4"}, .name = u"XmlNode", .isCreatable = false};

  explicit XmlNodeHandle(xmlNode* node) : node_(node), tree_(XmlNode(node).tree().shared_from_this()) {
    tree_->handles_.emplace(node, this);
  }
  ~XmlNodeHandle() override {
    // freeDetached drops a piece from its list when a handle refers into it. Listing the piece
    // again here lets a later call free it. The insertion can throw, which a destructor must not.
    static_cast<void>(guard([&] { tree_->listIfDetached(node_); }));
    tree_->handles_.erase(node_);
  }

  xmlNode* node() const noexcept { return node_; }
  // Makes the handle of `from`, if it has one, refer to `to`.
  static void transfer(xmlNode* from, xmlNode* to) noexcept {
    // The map entry itself moves and gets a new key, so no entry is allocated. The target map
    // needs room beforehand, because a rehash could throw out of this noexcept function.
    auto entry = XmlNode(from).tree().handles_.extract(from);
    if (!entry) return;
    XmlNodeHandle& handle = *entry.mapped();
    handle.node_ = entry.key() = to;
    // This may give up the last share of the old tree, so the caller must hold its own reference
    // during the call, as insert does with `source`.
    handle.tree_ = XmlNode(to).tree().shared_from_this();
    handle.tree_->handles_.insert(std::move(entry));
  }

 private:
  xmlNode* node_;
  std::shared_ptr<XmlTree> tree_;
};

namespace {

using libxml::allocated;
using libxml::viewOf;
using OwnedNode = libxml::Owned<xmlNode, xmlFreeNode>;

// An xmlAttr begins with the same fields as an xmlNode, up to `doc`. Later fields, such as
// `content`, must not be read through the result.
xmlNode* asNode(xmlAttr* attribute) noexcept { return reinterpret_cast<xmlNode*>(attribute); }
// The type is tested first because only an element has `properties`. The structure of a document
// or an attribute holds other data there.
xmlNode* firstAttribute(xmlNode* node) noexcept {
  return node->type == XML_ELEMENT_NODE ? asNode(node->properties) : nullptr;
}
xmlNode* firstChildOf(xmlNode* node) noexcept { return XmlNode(node).firstChild().raw(); }

bool hasName(const xmlNode* node, std::string_view name) noexcept {
  const auto* own = reinterpret_cast<const char*>(node->name);
  // A terminator in the node's name ends the loop, so a null character in `name` matches nothing.
  // With `name` "ab" and a node "abc", the loop passes but 'c' is left over, and the result is
  // false.
  for (const char c : name)
    if (!*own || *own++ != c) return false;
  return !*own;
}

// Searches a node and its following siblings.
xmlNode* findNamed(xmlNode* node, xmlElementType type, std::string_view name) noexcept {
  while (node && !(node->type == type && hasName(node, name))) node = node->next;
  return node;
}

// Unlike xmlAddChild, this never merges a text node into its neighbour, which would free it.
XmlNode linkChild(xmlNode* parent, xmlNode* child, xmlNode* before) noexcept {
  // The child must be unlinked, and `before` must be null, which appends, or a child of `parent`.
  // Nothing is checked here. `before->prev` has to be read before it is overwritten below.
  child->parent = parent;
  child->next = before;
  child->prev = before ? before->prev : parent->last;
  (child->prev ? child->prev->next : parent->children) = child;
  (before ? before->prev : parent->last) = child;
  return XmlNode(child);
}

// Copies a subtree into another document. Unlike xmlDocCopyNode, it does not merge neighbouring text nodes.
OwnedNode copyInto(xmlDoc* document, xmlNode* node) {
  // Copies the attributes but not the children, which the loop below copies one by one so that
  // neighbouring texts stay apart.
  constexpr int kWithAttributes = 2;
  const libxml::Quiet quiet;
  OwnedNode copy(allocated(xmlDocCopyNode(node, document, kWithAttributes)));
  quiet.requireMemory();
  for (xmlNode* child = firstChildOf(node); child; child = child->next)
    linkChild(copy.get(), copyInto(document, child).release(), nullptr);
  return copy;
}

// Walks both trees in step, which relies on the copy having the same shape. If copyInto merged two
// texts, the later siblings would be paired with the wrong nodes.
void transferHandles(xmlNode* from, xmlNode* copy) noexcept {
  XmlNodeHandle::transfer(from, copy);
  for (const auto first : {firstAttribute, firstChildOf})
    for (xmlNode *a = first(from), *b = first(copy); a && b; a = a->next, b = b->next) transferHandles(a, b);
}

// The number of levels of elements at and below a node.
size_t heightOf(const xmlNode* node) noexcept {
  // Text and comments add no level: `<a>x</a>` has height 1 and `<a><b/></a>` has height 2.
  if (node->type != XML_ELEMENT_NODE) return 0;
  size_t below = 0;
  for (const xmlNode* child = node->children; child; child = child->next) below = std::max(below, heightOf(child));
  return below + 1;
}

bool isXmlName(std::string_view name) {
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
  const auto isPlain = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); };
  // The null character is refused here because c_str() below would cut the name off at it, and
  // only the part before it would be checked.
  if (name.empty() || name.find('\0') != name.npos) return false;
  if (isLetter(name[0]) && std::ranges::all_of(name, isPlain)) return true;
  const libxml::Quiet quiet;
  // Reached by names with a colon, hyphen, dot or non-ASCII character. One prefix is allowed, as
  // in "a:b".
  return xmlValidateQName(libxml::chars(std::string(name).c_str()), 0) == 0;
}

bool isDeclaration(const xmlNode* node) noexcept { return node && node->type == XML_PI_NODE && hasName(node, "xml"); }

bool fitsInDocument(const xmlNode* document, const xmlNode* child, const xmlNode* before) noexcept {
  // A declaration must become the very first node. In an empty document both `before` and
  // `children` are null, so appending it is accepted there.
  if (isDeclaration(child)) return before == document->children && !isDeclaration(before);
  if (child->type == XML_COMMENT_NODE || child->type == XML_PI_NODE) return !isDeclaration(before);
  if (child->type != XML_ELEMENT_NODE || isDeclaration(before)) return false;
  // The root must come after the document type, so none may stand at or after the place of
  // insertion.
  for (const xmlNode* each = before; each; each = each->next)
    if (each->type == XML_DTD_NODE) return false;
  const xmlNode* root = xmlDocGetRootElement(document->doc);
  // A second root is refused, but the present root may move among the comments and instructions.
  return !root || root == child;
}

bool fitsInElement(const xmlNode* element, const xmlNode* child) noexcept {
  if (child->type == XML_ATTRIBUTE_NODE || child->type == XML_DOCUMENT_NODE || child->type == XML_DTD_NODE ||
      isDeclaration(child))
    return false;
  // Moving a child within its own parent changes no depth and cannot form a cycle.
  if (child->parent == element) return true;
  // Counts `element` and its ancestors, and refuses a child that is one of them, since it would
  // then contain itself. Under /r/a/b the depth is 3, so a child of height 2 reaches level 5.
  size_t depth = 0;
  for (; element && element->type == XML_ELEMENT_NODE; element = element->parent, ++depth)
    if (element == child) return false;
  return depth + heightOf(child) <= kDeepestNesting;
}

void requirePlace(const xmlNode* parent, const xmlNode* child, const xmlNode* before) {
  // An attribute also has the element as its parent, but it is linked in another list, so it
  // cannot mark a place among the children.
  if (before && (before->parent != parent || before->type == XML_ATTRIBUTE_NODE))
    throw Failure(E_INVALIDARG, u"The reference node is not a child of the parent.");
  const bool fits = parent->type == XML_DOCUMENT_NODE
                        ? fitsInDocument(parent, child, before)
                        : parent->type == XML_ELEMENT_NODE && fitsInElement(parent, child);
  if (!fits) throw Failure(E_FAIL, u"The node cannot be inserted at this place.");
}

// Returns null for an empty text, so an empty value is stored as no child at all.
OwnedNode newText(xmlDoc* document, std::string_view text) {
  requireXmlText(text);
  if (text.empty()) return nullptr;
  const libxml::Quiet quiet;
  OwnedNode node(allocated(xmlNewDocTextLen(document, libxml::chars(text.data()), static_cast<int>(text.size()))));
  allocated(node->content);  // libxml2 returns a new node even if it could not copy the text or the name
  return node;
}

OwnedNode newElementOf(xmlDoc* document, std::string_view name) {
  requireXmlName(name);
  const libxml::Quiet quiet;
  OwnedNode element(allocated(xmlNewDocNode(document, nullptr, libxml::chars(std::string(name).c_str()), nullptr)));
  allocated(element->name);
  return element;
}

}  // namespace

void requireXmlName(std::string_view name) {
  if (!isXmlName(name)) throw Failure(E_INVALIDARG, u"Not a valid XML name: " + toUtf16(name));
}

// All bytes are combined in `bits`, so the searches for malformed UTF-8 and noncharacters run only
// if some byte has its high bit set. For "é", the bytes C3 A9 set it.
void requireXmlText(std::string_view text) {
  const auto isControl = [](uint8_t c) { return c < 0x20 && c != '\t' && c != '\n' && c != '\r'; };
  bool hasControl = false;
  uint8_t bits = 0;
  for (const uint8_t c : text) hasControl |= isControl(c), bits |= c;
  const bool hasNonCharacter =
      (bits & 0x80) && (!isWellFormed(text) || text.find("\uFFFE") != text.npos || text.find("\uFFFF") != text.npos);
  if (hasControl || hasNonCharacter) throw Failure(E_INVALIDARG, u"XML cannot hold a character of the text.");
  // libxml2 takes lengths as int, and newText relies on this limit for its cast.
  if (text.size() >= INT32_MAX) throw Failure(E_INVALIDARG, u"The text is larger than two gigabytes.");
}

XmlNode requireElement(XmlNode node) {
  if (!node.isElement()) throw Failure(E_FAIL, u"The node is not an element.");
  return node;
}

// --- Reading -------------------------------------------------------------------------------------

XmlTree& XmlNode::tree() const noexcept { return *static_cast<XmlTree*>(node_->doc->psvi); }
bool XmlNode::isElement() const noexcept { return node_->type == XML_ELEMENT_NODE; }
bool XmlNode::isDocument() const noexcept { return node_->type == XML_DOCUMENT_NODE; }
bool XmlNode::isInstruction() const noexcept { return node_->type == XML_PI_NODE; }

std::string_view XmlNode::name() const noexcept {
  switch (node_->type) {
    case XML_TEXT_NODE:
      return "#text";
    case XML_CDATA_SECTION_NODE:
      return "#cdata-section";
    case XML_COMMENT_NODE:
      return "#comment";
    case XML_DOCUMENT_NODE:
      return "#document";
    default:
      return viewOf(node_->name);
  }
}

// An attribute reports no parent and no next sibling, although libxml2 links it to its element and
// to the next attribute.
XmlNode XmlNode::parent() const noexcept {
  return XmlNode(node_->type == XML_ATTRIBUTE_NODE ? nullptr : node_->parent);
}
XmlNode XmlNode::firstChild() const noexcept {
  return XmlNode(isElement() || isDocument() ? node_->children : nullptr);
}
XmlNode XmlNode::nextSibling() const noexcept {
  return XmlNode(node_->type == XML_ATTRIBUTE_NODE ? nullptr : node_->next);
}

// Counts from zero over nodes of every kind. A negative index or one past the end gives an empty
// node. Each call walks from the first child.
XmlNode XmlNode::childAt(int32_t index) const noexcept {
  XmlNode child = index < 0 ? XmlNode() : firstChild();
  for (; child && index > 0; --index) child = child.nextSibling();
  return child;
}

XmlNode XmlNode::child(std::string_view name) const noexcept {
  return XmlNode(findNamed(firstChild().node_, XML_ELEMENT_NODE, name));
}

XmlNode XmlNode::nextSibling(std::string_view name) const noexcept {
  return XmlNode(findNamed(node_->next, XML_ELEMENT_NODE, name));
}

int32_t XmlNode::childCount() const noexcept {
  int32_t count = 0;
  for (XmlNode child = firstChild(); child; child = child.nextSibling()) ++count;
  return count;
}

// For an element this joins the text of all its descendants: `<a>x<b>y</b></a>` gives "xy".
std::string XmlNode::text() const {
  if (node_->type == XML_TEXT_NODE) return std::string(viewOf(node_->content));
  const libxml::Quiet quiet;
  const libxml::String content(xmlNodeGetContent(node_));
  quiet.requireMemory();
  return std::string(viewOf(content.get()));
}

// A missing attribute gives nullopt, an attribute without text gives an empty view. The view
// points into the tree and ends with the text node.
std::optional<std::string_view> XmlNode::attribute(std::string_view name) const noexcept {
  const xmlNode* attribute = findNamed(firstAttribute(node_), XML_ATTRIBUTE_NODE, name);
  if (!attribute) return std::nullopt;
  return viewOf(attribute->children ? attribute->children->content : nullptr);
}

// --- Editing -------------------------------------------------------------------------------------

void XmlNode::setText(std::string_view text) const {
  requireElement(*this);
  // Created before the old children are detached, so that a text that is refused leaves the
  // element as it was.
  OwnedNode child = newText(node_->doc, text);
  while (node_->children) tree().detach(node_->children);
  if (child) linkChild(node_, child.release(), nullptr);
  tree().isModified_ = true;
}

void XmlNode::setAttribute(std::string_view name, std::string_view value) const {
  requireElement(*this);
  OwnedNode text = newText(node_->doc, value);
  xmlNode* attribute = findNamed(firstAttribute(node_), XML_ATTRIBUTE_NODE, name);
  if (attribute) {
    if (attribute->children) tree().detach(attribute->children);
  } else {
    // Only a new attribute needs this check, as a name that was found is already in the tree. The
    // limit below likewise does not stop a change to an existing attribute.
    requireXmlName(name);
    xmlAttr* last = nullptr;
    size_t count = 0;
    for (xmlAttr* each = node_->properties; each; each = each->next, ++count) last = each;
    if (count >= kMaxNames) throw Failure(E_FAIL, u"The element has too many attributes.");
    const libxml::Quiet quiet;
    // Linked by hand, because xmlNewProp would register an attribute that the document type declares as an ID.
    libxml::Owned<xmlAttr, xmlFreeProp> owned(
        allocated(xmlNewDocProp(node_->doc, libxml::chars(std::string(name).c_str()), nullptr)));
    allocated(owned->name);
    xmlAttr* added = owned.release();
    added->parent = node_;
    added->prev = last;
    (last ? last->next : node_->properties) = added;
    attribute = asNode(added);
  }
  if (text) linkChild(attribute, text.release(), nullptr);
  tree().isModified_ = true;
}

void XmlNode::removeAttribute(std::string_view name) const {
  if (xmlNode* attribute = findNamed(firstAttribute(node_), XML_ATTRIBUTE_NODE, name)) tree().detach(attribute);
}

XmlNode XmlNode::addElement(std::string_view name, XmlNode before) const {
  OwnedNode element = newElementOf(node_->doc, name);
  requirePlace(node_, element.get(), before.node_);
  tree().isModified_ = true;
  return linkChild(node_, element.release(), before.node_);
}

// The search for "?>" is needed besides the trial parse: data such as `x?><!--c--><?y z` would end
// the instruction early and still parse.
XmlNode XmlNode::addInstruction(std::string_view target, std::string_view data, XmlNode before) const {
  requireXmlName(target);
  // The parser knows which targets are reserved, and what a declaration may hold.
  if (data.find("?>") != data.npos || !isReadableXml("<?" + std::string(target) + ' ' + std::string(data) + "?><a/>"))
    throw Failure(E_INVALIDARG, u"Not a valid processing instruction: " + toUtf16(target));
  OwnedNode instruction(allocated(
      xmlNewDocPI(node_->doc, libxml::chars(std::string(target).c_str()), libxml::chars(std::string(data).c_str()))));
  allocated(instruction->name);
  // Without data the content may rightly be null, so it is checked only if there was something to
  // copy.
  if (!data.empty()) allocated(instruction->content);
  requirePlace(node_, instruction.get(), before.node_);
  tree().isModified_ = true;
  return linkChild(node_, instruction.release(), before.node_);
}

// Between documents the node is copied, so the result is a different node from `child`. Callers
// must go on with the returned one. Handles follow to the copy.
XmlNode XmlNode::insert(XmlNode child, XmlNode before) const {
  requirePlace(node_, child.node_, before.node_);
  if (child == before) return child;
  xmlNode* moved = child.node_;
  if (moved->doc == node_->doc) {
    // Must precede the unlinking, after which the top of a detached piece that the node leaves
    // could no longer be found from it.
    tree().listIfDetached(moved);
    xmlUnlinkNode(moved);
  } else {
    // The strings of a node may belong to its document's dictionary, so the node itself cannot move.
    const auto source = child.tree().shared_from_this();
    OwnedNode copy = copyInto(node_->doc, moved);
    tree().handles_.reserve(tree().handles_.size() + source->handles_.size());  // so that no transfer can fail
    // The copy and the room for handles exist by now, so a failure there leaves the source
    // unchanged.
    source->detach(moved);
    transferHandles(moved, copy.get());
    moved = copy.release();
  }
  tree().isModified_ = true;
  return linkChild(node_, moved, before.node_);
}

void XmlNode::remove() const {
  if (node_->parent) tree().detach(node_);
}

// Lists the node while it is still linked, so that a later remove finds it already there. A select
// in between undoes this, because freeDetached drops listed nodes that have a parent.
void XmlNode::prepareRemoval() const { tree().detached_.insert(node_); }

AddedElements::~AddedElements() {
  for (; !elements_.empty(); elements_.pop_back()) {  // the last one first, because it may be inside an earlier one
    xmlUnlinkNode(elements_.back().raw());
    xmlFreeNode(elements_.back().raw());
  }
}

XmlNode AddedElements::add(XmlNode parent, std::string_view name) {
  elements_.emplace_back();  // first, so that an added element is always listed
  // If addElement throws, an empty entry stays in the list. The destructor passes it to libxml2 as
  // null, which is ignored.
  return elements_.back() = parent.addElement(name);
}

// --- Lifetime ------------------------------------------------------------------------------------

Ref<IUnknown> XmlNode::handle() const {
  // A node has at most one handle at a time, so repeated calls return the same object while it
  // lives.
  const auto& handles = tree().handles_;
  if (const auto found = handles.find(node_); found != handles.end()) return found->second;
  return make<XmlNodeHandle, IUnknown>(node_);
}

XmlNode XmlNode::ofHandle(IUnknown* handle) noexcept {
  const XmlNodeHandle* found = implementationOf<XmlNodeHandle>(handle);
  return XmlNode(found ? found->node() : nullptr);
}

XmlTree::XmlTree() : XmlTree(OwnedDocument(xmlNewDoc(nullptr), xmlFreeDoc)) {}

XmlTree::XmlTree(OwnedDocument document) : document_(allocated(document.release())) {
  // XmlNode::tree finds the owner through this pointer, so the XmlTree must stay at its address.
  document_->psvi = this;
  // Without an encoding, libxml2 would write the non-ASCII characters of attributes as numbers.
  libxml::freeString(const_cast<xmlChar*>(std::exchange(document_->encoding, xmlCharStrdup("UTF-8"))));
}

XmlTree::~XmlTree() {
  xmlXPathFreeContext(paths_);
  // Detached nodes may have strings in the document's dictionary, so they go before the document.
  // Each handle holds a share of the tree, so none is left to spare a piece.
  freeDetached();
  xmlFreeDoc(document_);
}

XmlNode XmlTree::document() const noexcept { return XmlNode(reinterpret_cast<xmlNode*>(document_)); }
XmlNode XmlTree::root() const noexcept { return XmlNode(xmlDocGetRootElement(document_)); }

XmlNode XmlTree::newElement(std::string_view name) {
  OwnedNode element = newElementOf(document_, name);
  // Listed before it is released, so that a failed insertion still frees it. The next select frees
  // the element unless it has a parent or a handle by then.
  detached_.insert(element.get());
  return XmlNode(element.release());
}

// Detached nodes and handles stay with the original.
std::shared_ptr<XmlTree> XmlTree::copy() const {
  const libxml::Quiet quiet;
  auto copy = std::make_shared<XmlTree>(OwnedDocument(xmlCopyDoc(document_, 1), xmlFreeDoc));
  quiet.requireMemory();
  return copy;
}

void XmlTree::takeDocumentHandle(XmlTree& previous) {
  // Room for one entry is enough only if this tree has no handles yet.
  handles_.reserve(1);  // so that the transfer cannot fail
  XmlNodeHandle::transfer(previous.document().raw(), document().raw());
}

// Lists the topmost ancestor of a node, unless that is the document.
void XmlTree::listIfDetached(xmlNode* node) {
  while (node->parent) node = node->parent;
  if (node->type != XML_DOCUMENT_NODE) detached_.insert(node);
}

void XmlTree::detach(xmlNode* node) {
  // The node may leave a piece that was unlisted because of a handle. With `<a><b/></a>` detached
  // and a handle on b, detaching b must list a again, or nothing would free it.
  listIfDetached(node);
  // Both insertions come before the unlinking, so if one throws, the node is still in its place.
  detached_.insert(node);
  xmlUnlinkNode(node);
  isModified_ = true;
}

bool XmlTree::holdsHandle(xmlNode* node) const noexcept {
  if (handles_.contains(node)) return true;
  for (xmlNode* each : {firstAttribute(node), firstChildOf(node)})
    for (; each; each = each->next)
      if (holdsHandle(each)) return true;
  return false;
}

// Runs at the start of each select, so a detached node without a handle must not be used after
// one.
void XmlTree::freeDetached() noexcept {
  if (detached_.empty()) return;
  // A listed node may have been inserted again, even below another listed node. So decide for all before freeing any.
  std::erase_if(detached_, [&](xmlNode* node) { return node->parent || (!handles_.empty() && holdsHandle(node)); });
  // What remains has no parent, so no listed node lies inside another, and each piece is freed
  // once, with all its descendants.
  for (xmlNode* node : detached_) xmlFreeNode(node);
  detached_ = decltype(detached_)();  // clear() would keep the buckets, and visit them all on every later call
}

}  // namespace vorn

// Reads and edits a document by node. Clients hold nodes as the handles of XmlNode.
#include "framework/text/text.h"
#include "metadata/document/xml_property_set.h"

namespace vorn {
namespace {

using Nodes = IXmlPropertySetImpl;
using FoundNode = std::optional<Ref<IUnknown>>;  // none gives S_FALSE

XmlNode nodeOf(IUnknown* handle) {
  const XmlNode node = XmlNode::ofHandle(handle);
  if (!node) throw Failure(E_FAIL, u"The object is not a node of a metadata document.");
  return node;
}
XmlNode elementOf(IUnknown* handle) { return requireElement(nodeOf(handle)); }
XmlNode parentOf(XmlNode node) {
  if (!node.parent()) throw Failure(E_FAIL, u"The node has no parent.");
  return node.parent();
}
XmlNode existingChild(XmlNode parent, int32_t index) {
  const XmlNode child = parent.childAt(index);
  if (!child) throw Failure(E_INVALIDARG, u"The node has no child at this index.");
  return child;
}

Ref<IUnknown> handleOrNull(XmlNode node) { return node ? node.handle() : nullptr; }
FoundNode foundNode(XmlNode node) { return node ? FoundNode(node.handle()) : std::nullopt; }

// Each returns the index of the first matching child, or -1.
template <class Matches>
int32_t indexOfFirst(XmlNode parent, const Matches& matches) {
  int32_t index = 0;
  for (XmlNode child = parent.firstChild(); child; child = child.nextSibling(), ++index)
    if (matches(child)) return index;
  return -1;
}
int32_t indexOfNode(XmlNode parent, XmlNode node) {
  return indexOfFirst(parent, [&](XmlNode child) { return child == node; });
}
int32_t indexOfName(XmlNode parent, BSTR name) {
  return indexOfFirst(parent, [&](XmlNode child) { return wcsicmp(toUtf16(child.name()), view(name)) == 0; });
}
int32_t indexOfAttribute(XmlNode parent, BSTR attribute, BSTR value) {
  const std::string name = toUtf8(view(attribute));
  return indexOfFirst(parent, [&](XmlNode child) {
    const auto text = child.attribute(name);
    return text && wcsicmp(toUtf16(*text), view(value)) == 0;
  });
}

// Like produce, but the index is -1 after a failure.
template <class Find>
HRESULT produceIndex(int32_t* index, const Find& find) noexcept {
  RETURN_IF_FAILED(answer(index, -1));
  return attempt<Nodes>([&] { *index = find(); });
}

// Returns the moved child, or null if nothing is moved.
Ref<IUnknown> moveChildTo(XmlNode parent, int32_t from, int64_t to) {
  if (from < 0 || to == -1 || from == to || to >= parent.childCount()) return {};
  const XmlNode child = existingChild(parent, from);
  const XmlNode displaced = existingChild(parent, static_cast<int32_t>(std::max<int64_t>(to, -1)));
  Ref<IUnknown> handle = child.handle();  // first, because it can fail
  parent.insert(child, from < to ? displaced.nextSibling() : displaced);
  return handle;
}

}  // namespace

// --- Selecting -----------------------------------------------------------------------------------

XmlNode DocumentNodes::contextOf(IUnknown* handle) {
  const XmlNode node = XmlNode::ofHandle(handle);
  return node ? node : document().tree().document();
}

HRESULT DocumentNodes::CountNodes(IUnknown* context, BSTR path, int32_t* count) noexcept {
  return produce<Nodes>(count, [&] {
    const auto nodes = contextOf(context).select(document().forReading(path));
    return nodes ? std::optional(nodes->size()) : std::nullopt;
  });
}

HRESULT DocumentNodes::GetNodeAt(IUnknown* context, BSTR path, int32_t index, IUnknown** node) noexcept {
  return produce<Nodes>(node, [&] {
    const auto nodes = contextOf(context).select(document().forReading(path));
    return foundNode(nodes && index >= 0 && index < std::ssize(*nodes) ? (*nodes)[index] : XmlNode());
  });
}

HRESULT DocumentNodes::SelectSingleNode(IUnknown* context, BSTR expression, IUnknown** node) noexcept {
  return produce<Nodes>(node, [&] {
    const std::vector<XmlNode> nodes = selectFrom(contextOf(context), toUtf8(view(expression)));
    return foundNode(nodes.empty() ? XmlNode() : nodes.front());
  });
}

HRESULT DocumentNodes::get_Document(IUnknown** top) noexcept {
  return produce<Nodes>(top, [&] { return document().hasTree() ? document().tree().document().handle() : nullptr; });
}

HRESULT DocumentNodes::GetNode(BSTR path, IUnknown** node) noexcept {
  return produce<Nodes>(node, [&] { return foundNode(document().findOnly(document().forReading(path))); });
}

HRESULT DocumentNodes::GetRootNode(IUnknown** root) noexcept {
  return produce<Nodes>(root, [&] { return foundNode(document().findOnly('/' + document().rootName())); });
}

// --- Walking -------------------------------------------------------------------------------------

HRESULT DocumentNodes::GetNodeName(IUnknown* node, BSTR* name) noexcept {
  return produce<Nodes>(name, [&] { return toUtf16(nodeOf(node).name()); });
}

HRESULT DocumentNodes::GetChildCount(IUnknown* node, int32_t* count) noexcept {
  return produce<Nodes>(count, [&] { return nodeOf(node).childCount(); });
}

HRESULT DocumentNodes::GetChild(IUnknown* node, int32_t index, IUnknown** child) noexcept {
  return produce<Nodes>(child, [&] {
    const XmlNode parent = nodeOf(node);
    return parent.firstChild() ? foundNode(parent.childAt(index)) : FoundNode(nullptr);
  });
}

HRESULT DocumentNodes::GetChildByName(IUnknown* node, BSTR name, IUnknown** child) noexcept {
  return produce<Nodes>(child, [&] { return foundNode(nodeOf(node).childAt(indexOfName(nodeOf(node), name))); });
}

HRESULT DocumentNodes::GetChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, IUnknown** child) noexcept {
  return produce<Nodes>(
      child, [&] { return handleOrNull(nodeOf(parent).childAt(indexOfAttribute(nodeOf(parent), attribute, value))); });
}

HRESULT DocumentNodes::GetParent(IUnknown* node, IUnknown** parent) noexcept {
  return produce<Nodes>(parent, [&] { return foundNode(nodeOf(node).parent()); });
}

HRESULT DocumentNodes::IndexOfChild(IUnknown* parent, IUnknown* child, int32_t* index) noexcept {
  if (!parent || !child) return E_POINTER;
  return produceIndex(index, [&] { return indexOfNode(nodeOf(parent), nodeOf(child)); });
}

HRESULT DocumentNodes::IndexInParent(IUnknown* node, int32_t* index) noexcept {
  return produceIndex(index, [&] { return indexOfNode(parentOf(nodeOf(node)), nodeOf(node)); });
}

HRESULT DocumentNodes::FindChildByAttribute(IUnknown* parent, BSTR attribute, BSTR value, int32_t* index) noexcept {
  return produceIndex(index, [&] { return indexOfAttribute(nodeOf(parent), attribute, value); });
}

HRESULT DocumentNodes::FindChildByName(IUnknown* parent, BSTR name, int32_t* index) noexcept {
  RETURN_IF_FAILED(produceIndex(index, [&] { return indexOfName(nodeOf(parent), name); }));
  return *index < 0 ? S_FALSE : S_OK;
}

// --- Values and attributes -----------------------------------------------------------------------

HRESULT DocumentNodes::GetNodeValue(IUnknown* node, VARIANT* value) noexcept {
  return produce<Nodes>(value, [&] { return ReadValue(nodeOf(node), propertyTypeOf(nodeOf(node))); });
}

HRESULT DocumentNodes::GetNodeText(IUnknown* node, BSTR* text) noexcept {
  return produce<Nodes>(text, [&] { return readTextOf(ReadValue(nodeOf(node), propertyTypeOf(nodeOf(node)))); });
}

HRESULT DocumentNodes::SetNodeValue(IUnknown* node, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  return attempt<Nodes>(
      [&] { EncodedValue(*value, propertyTypeOf(nodeOf(node))).writeTo(nodeOf(node), MetadataAuthor::Person); });
}

HRESULT DocumentNodes::GetAttribute(IUnknown* node, BSTR name, VARIANT* value) noexcept {
  return produce<Nodes>(value, [&] { return attributeValue(nodeOf(node), view(name)); });
}

HRESULT DocumentNodes::GetAttributeText(IUnknown* node, BSTR name, BSTR* text) noexcept {
  return produce<Nodes>(text, [&] { return readTextOf(attributeValue(nodeOf(node), view(name))); });
}

HRESULT DocumentNodes::SimpleGetAttribute(BSTR path, BSTR name, BSTR* text) noexcept {
  return produce<Nodes>(text, [&] {
    Variant values;
    check(entry<DocumentPaths>().GetAttributeValues(path, name, &values));
    return firstTextOf(values);
  });
}

HRESULT DocumentNodes::SetAttribute(IUnknown* node, BSTR name, const VARIANT* value) noexcept {
  return attempt<Nodes>([&] { elementOf(node).setAttribute(toUtf8(view(name)), storedTextOf(value)); });
}

HRESULT DocumentNodes::RemoveAttribute(IUnknown* node, BSTR name) noexcept {
  return attempt<Nodes>([&] { elementOf(node).removeAttribute(toUtf8(view(name))); });
}

HRESULT DocumentNodes::GetPropertyType(IUnknown* node, int32_t* type) noexcept {
  return produce<Nodes>(type, [&] { return propertyTypeOf(nodeOf(node)); });
}

HRESULT DocumentNodes::SetPropertyType(IUnknown* node, int32_t type) noexcept {
  return attempt<Nodes>([&] { setPropertyType(nodeOf(node), type); });
}

// --- Changing the structure ----------------------------------------------------------------------

HRESULT DocumentNodes::CreateChild(IUnknown* parent, BSTR name, int32_t index, IUnknown** child) noexcept {
  return produce<Nodes>(child, [&] {
    const XmlNode element = nodeOf(parent).tree().newElement(toUtf8(view(name)));
    Ref<IUnknown> handle = element.handle();  // first, because it can fail
    nodeOf(parent).insert(element, nodeOf(parent).childAt(index));
    return handle;
  });
}

HRESULT DocumentNodes::InsertBefore(IUnknown* newChild, IUnknown* parent, IUnknown* reference,
                                    IUnknown** inserted) noexcept {
  if (inserted) *inserted = nullptr;
  if (!newChild || !parent) return E_POINTER;
  return attempt<Nodes>([&] {
    const XmlNode child = nodeOf(parent).insert(nodeOf(newChild), reference ? nodeOf(reference) : XmlNode());
    if (inserted) *inserted = child.handle().detach();
  });
}

HRESULT DocumentNodes::MoveChild(IUnknown* parent, int32_t from, int32_t to, IUnknown** moved) noexcept {
  return produce<Nodes>(moved, [&] {
    if (!parent) throw Failure(E_POINTER);
    return moveChildTo(nodeOf(parent), from, to);
  });
}

HRESULT DocumentNodes::MoveNode(IUnknown* node, int32_t offset, IUnknown** moved) noexcept {
  return produce<Nodes>(moved, [&]() -> Ref<IUnknown> {
    if (offset == 0) return nullptr;
    const XmlNode parent = parentOf(nodeOf(node));
    const int32_t index = indexOfNode(parent, nodeOf(node));
    return moveChildTo(parent, index, int64_t{index} + offset);
  });
}

HRESULT DocumentNodes::RemoveChild(IUnknown* parent, int32_t index) noexcept {
  return attempt<Nodes>([&] { existingChild(nodeOf(parent), index).remove(); });
}

HRESULT DocumentNodes::RemoveNode(IUnknown* node) noexcept {
  return attempt<Nodes>([&] {
    parentOf(nodeOf(node));
    nodeOf(node).remove();
  });
}

HRESULT DocumentNodes::RemoveAllChildren(IUnknown* node) noexcept {
  return attempt<Nodes>([&] {
    while (const XmlNode child = nodeOf(node).firstChild()) child.remove();
  });
}

HRESULT DocumentNodes::AddProcessingInstruction(BSTR target, BSTR data) noexcept {
  if (view(target).empty()) return S_FALSE;
  return attempt<Nodes>([&] {
    const XmlTree& tree = document().tree();
    if (findInstruction(tree, view(target))) return;
    // Nothing may precede the declaration.
    const XmlNode before = view(target) == u"xml" ? tree.document().firstChild() : tree.root();
    tree.document().addInstruction(toUtf8(view(target)), toUtf8(view(data)), before);
  });
}

HRESULT DocumentNodes::get_RootName(BSTR* name) noexcept {
  return answer(name, std::string_view(document().rootName()));
}

HRESULT DocumentNodes::put_IsDirty(VARIANT_BOOL isDirty) noexcept {
  entry<DocumentPaths>().setDirty(isDirty);
  return S_OK;
}

}  // namespace vorn

// Walking and editing a metadata document by node.
#include "metadata_documents/documents.h"

namespace vorn::documents {
namespace {

using Node = Ref<IUnknown>;

// Binds a parsed document to its node interface, so that a test can call that interface through
// the arrow and use the helpers below for the common lookups.
struct Nodes {
  explicit Nodes(std::string_view xml) : document(documentOf(xml)) {}
  IXmlPropertySetImpl* operator->() const { return nodes.get(); }

  // Demands exactly S_OK, so the path has to select one node; Walks shows that "*", which matches
  // two elements, answers S_FALSE. The expectation records a failure but does not stop the test,
  // so the caller then goes on with whatever the call left in node.
  Node at(const char* path) const {
    Node node;
    EXPECT_EQ(nodes->GetNode(bstr(path), node.out()), S_OK) << path;
    return node;
  }
  Node child(const Node& parent, int32_t index) const {
    Node node;
    check(nodes->GetChild(parent.get(), index, node.out()));
    return node;
  }
  std::string name(const Node& node) const {
    BString name;
    check(nodes->GetNodeName(node.get(), name.out()));
    return toUtf8(name.view());
  }
  std::string text(const Node& node) const {
    BString text;
    check(nodes->GetNodeText(node.get(), text.out()));
    return toUtf8(text.view());
  }

  // Has to stay above nodes, because members are initialised in the order of declaration and nodes
  // is queried from this one.
  const Document document;
  const Ref<IXmlPropertySetImpl> nodes = query<IXmlPropertySetImpl>(document);
};

TEST(MetadataNodesTest, Walks) {
  // The children of m are the text at index 0, a at 1 and A at 2. The index checks below rely on
  // this, and on text being counted as a child.
  const Nodes nodes("<?xml version='1.0'?><m>text<a k='One'>x<b>y</b></a><A k='two'/></m>");
  // top stands for the document and root for its outermost element m. The declaration is child 0
  // of top, which makes m child 1.
  const Node top = ask(*nodes.nodes, &IXmlPropertySetImpl::get_Document);
  const Node root = ask(*nodes.nodes, &IXmlPropertySetImpl::GetRootNode), a = nodes.at("a");
  EXPECT_EQ(nodes.name(nodes.child(top, 0)), "xml");
  EXPECT_EQ(nodes.child(top, 1), root);
  EXPECT_EQ(nodes.name(nodes.child(root, 0)), "#text");
  EXPECT_EQ(nodes.text(a), "xy");

  Node found;
  // Both a and A match, and GetNode reports that as S_FALSE.
  EXPECT_EQ(nodes->GetNode(bstr("*"), found.out()), S_FALSE);
  // This lookup ignores case, so asking for A stops at a, which comes first. Paths do respect
  // case: at("a") and at("A") find different elements.
  EXPECT_EQ(nodes->GetChildByName(root.get(), bstr("A"), found.out()), S_OK);
  EXPECT_EQ(found, a);
  EXPECT_EQ(nodes->GetChildByName(root.get(), bstr("c"), found.out()), S_FALSE);
  // The attribute's value is compared without regard to case too, so TWO finds 'two'.
  EXPECT_EQ(nodes->GetChildByAttribute(root.get(), bstr("k"), bstr("TWO"), found.out()), S_OK);
  EXPECT_EQ(found, nodes.at("A"));
  EXPECT_EQ(nodes->SelectSingleNode(a.get(), bstr("b"), found.out()), S_OK);
  EXPECT_EQ(found, nodes.at("a/b"));
  // Position 1 counts from zero among the matching elements and gives A. Its index in the parent
  // is 2, since there the leading text counts as well.
  EXPECT_EQ(nodes->GetNodeAt(nullptr, bstr("*"), 1, found.out()), S_OK);
  int32_t index = 0;
  EXPECT_EQ(nodes->IndexInParent(found.get(), &index), S_OK);
  EXPECT_EQ(index, 2);
  // A node that is no child of the given parent is not an error: the call succeeds and the index
  // is -1.
  EXPECT_EQ(nodes->IndexOfChild(a.get(), root.get(), &index), S_OK);
  EXPECT_EQ(index, -1);
  // The next three calls fail because the document node has no parent, a document object is not a
  // node, and a text node is refused by GetNodeText.
  EXPECT_EQ(nodes->IndexInParent(top.get(), &index), E_FAIL);
  EXPECT_EQ(nodes->GetChildCount(nodes.document.get(), &index), E_FAIL);
  EXPECT_EQ(nodes->GetNodeText(nodes.child(root, 0).get(), BString().out()), E_FAIL);

  // After a new load, top shows the new content, while the node held in a keeps its old text.
  check(nodes.document->LoadFromText(bstr("<other/>")));
  EXPECT_EQ(nodes.name(nodes.child(top, 0)), "other");
  EXPECT_EQ(nodes.text(a), "xy");
}

TEST(MetadataNodesTest, Edits) {
  const Nodes nodes("<m><a Sync='TRUE' old='1'><x/>y</a><b><c/><d/></b></m>");
  const Node root = nodes.at("/m"), a = nodes.at("a");
  const Variant value(int32_t{3});
  Node created;
  // Index 1 puts the new element between a and b. Further down, index 9 lies past the end and
  // appends instead of failing.
  EXPECT_EQ(nodes->CreateChild(root.get(), bstr("before"), 1, created.out()), S_OK);
  EXPECT_EQ(nodes->SetPropertyType(created.get(), 9), S_OK);
  EXPECT_EQ(nodes->CreateChild(root.get(), bstr("last"), 9, created.out()), S_OK);
  EXPECT_EQ(nodes->SetAttribute(created.get(), bstr("k"), &value), S_OK);
  // Replaces the whole content, so the child x goes along with the text. The Sync attribute goes
  // too, as no other call here touches it.
  EXPECT_EQ(nodes->SetNodeValue(a.get(), &value), S_OK);
  EXPECT_EQ(nodes->RemoveAttribute(a.get(), bstr("old")), S_OK);
  EXPECT_EQ(nodes->RemoveAllChildren(nodes.at("b").get()), S_OK);
  // By now m holds a, before, b and last, so 4 is one past the end. Removal refuses such an index,
  // unlike CreateChild.
  EXPECT_EQ(nodes->RemoveChild(root.get(), 4), E_INVALIDARG);
  // Targets are compared without case: two calls leave a single style instruction in the saved
  // text.
  for (const char* target : {"style", "STYLE"})
    EXPECT_EQ(nodes->AddProcessingInstruction(bstr(target), bstr("s")), S_OK);
  // Added after style, yet saved ahead of it, because an XML declaration has to open the document.
  EXPECT_EQ(nodes->AddProcessingInstruction(bstr("xml"), bstr("version='1.0'")), S_OK);
  // The characters ?> would end the instruction early and turn the rest into markup, so such data
  // is refused.
  EXPECT_EQ(nodes->AddProcessingInstruction(bstr("other"), bstr("?><?injected")), E_INVALIDARG);
  EXPECT_EQ(
      savedBytes(nodes.document),
      "<?xml version='1.0'?>\n<?style s?>\n<m><a>3</a><before VornPropertyType=\"Text\"/><b/><last k=\"3\"/></m>");
}

TEST(MetadataNodesTest, MovesChildren) {
  // Here to is the final index of the child: moving 0 to 3 turns abcd into bcda. Targets outside 0
  // to 3, or equal to from, leave the order alone and still return S_OK.
  const struct {
    int32_t from, to;
    const char* order;
  } cases[] = {{0, 1, "bacd"}, {0, 3, "bcda"}, {3, 0, "dabc"}, {2, 1, "acbd"},
               {1, 1, "abcd"}, {0, 4, "abcd"}, {0, -1, "abcd"}};
  for (const auto& [from, to, order] : cases) {
    // MoveNode takes a distance where MoveChild takes an index, so moving 3 to 0 is passed as -3.
    // Both must give the same order.
    for (const bool byOffset : {false, true}) {
      const Nodes nodes("<m><a/><b/><c/><d/></m>");
      const Node root = nodes.at("/m"), child = nodes.child(root, from);
      Node moved;
      EXPECT_EQ(byOffset ? nodes->MoveNode(child.get(), to - from, moved.out())
                         : nodes->MoveChild(root.get(), from, to, moved.out()),
                S_OK);
      std::string names;
      for (const std::string& name : strings(nodes.document, "/m")) names += name;
      EXPECT_EQ(names, order);
      // A move that changes nothing hands back no node.
      EXPECT_EQ(moved, names == "abcd" ? nullptr : child);
    }
  }
}

TEST(MetadataNodesTest, RefusesAnInsertionThatBreaksTheDocument) {
  const std::string xml = "<?xml version='1.0'?>\n<m><a><b/></a>text</m>";
  const Nodes nodes(xml);
  const Node top = nodes.at("/"), root = nodes.at("/m"), a = nodes.at("a"), b = nodes.at("a/b");
  const Node declaration = nodes.child(top, 0), text = nodes.child(root, 1);
  // Each entry is a child, its new parent and the sibling to insert before, which is null if left
  // out. The entries cover cycles, a second root, text at the top level, a parent that cannot hold
  // children, a sibling from another parent, and a declaration that would no longer come first.
  const std::array<Node, 3> cases[] = {
      {a, b},   {a, a},          {a, top},           {text, top},         {b, text},
      {top, b}, {text, root, b}, {declaration, top}, {declaration, root}, {root, top, declaration}};
  // Any failure code will do, but S_FALSE will not, since it is a positive value.
  for (const auto& [child, parent, before] : cases)
    EXPECT_LT(nodes->InsertBefore(child.get(), parent.get(), before.get(), nullptr), 0) << nodes.name(child);
  EXPECT_EQ(savedBytes(nodes.document), xml);
}

TEST(MetadataNodesTest, AHeldNodeOutlivesItsRemovalAndItsDocument) {
  Node inner, attribute, text;
  {
    const Nodes first("<m><outer><inner k='1'>kept</inner></outer><t>more</t></m>");
    inner = first.at("outer/inner");
    attribute = first.at("outer/inner/@k");
    text = first.at("t/text()");
    // Removes what lies below m and leaves m itself. From here on only the references held above
    // keep inner and text alive.
    check(first.document->DeletePropertyX(bstr("/*")));
    check(first->RemoveAttribute(inner.get(), bstr("k")));
    EXPECT_EQ(rootXml(first.document), "<m/>");
    // The node is already detached, so there is no parent to remove it from.
    EXPECT_EQ(first->RemoveNode(inner.get()), E_FAIL);
    // A detached node can still be edited. The text is appended to inner as a node of its own,
    // which is why it is child 1 later.
    check(first->InsertBefore(text.get(), inner.get(), nullptr, nullptr));
  }
  const Nodes second("<m><z/></m>");
  EXPECT_EQ(second.name(attribute), "k");
  Node inserted;
  // Moves the node into a different document after its first one is gone. The same node comes
  // back, not a copy.
  ASSERT_EQ(second->InsertBefore(inner.get(), second.at("/m").get(), second.at("z").get(), inserted.out()), S_OK);
  EXPECT_EQ(inserted, inner);
  EXPECT_EQ(second.child(second.at("inner"), 1), text);
  EXPECT_EQ(rootXml(second.document), "<m><inner>keptmore</inner><z/></m>");
}

}  // namespace
}  // namespace vorn::documents

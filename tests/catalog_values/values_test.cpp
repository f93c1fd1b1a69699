// The values beside the items: types, relationships, pages of results, records and workspace items.
#include <gmock/gmock.h>

#include <vorn/catalog_documentation.h>
#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/data_elements.h>
#include <vorn/errors.h>
#include <vorn/persistence.h>
#include <vorn/serialize.h>
#include <vorn/workspace_items.h>

#include "platform/answer.h"
#include "platform/values/text_literal.h"
#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using testing::HasSubstr;

// Calls the given Clone method on the object. The compiler deduces the internal interface from the
// method pointer, so one helper serves types, relationships and others whose Clone has this form.
template <class I, class Impl>
Ref<I> clone(const Ref<I>& object, HRESULT (Impl::*clone)(I**) noexcept) {
  return ask(*query<Impl>(object), clone);
}

// Cloning and XML keep different things. A clone has the UUID and the parent but not the flag,
// which drops from 7 to 0; a type read from XML has its name and a null UUID.
TEST(CatalogValues, ATypeReadFromXmlKeepsOnlyTheName) {
  const auto type = made<ICatalogItemType>(CLSID_CatalogItemType);
  EXPECT_EQ(type->put_Name(nullptr), E_POINTER);
  check(type->put_Name(u"Folder"_bstr));
  check(type->put_ParentTypeID(kItemItemType));
  check(type->put_TypeFlag(7));
  check(query<ICatalogItemTypeImpl>(type)->put_UUID(kFolderItemType));

  const auto copy = clone(type, &ICatalogItemTypeImpl::Clone);
  EXPECT_EQ(ask(*copy, &ICatalogItemType::get_UUID), kFolderItemType);
  EXPECT_EQ(ask(*copy, &ICatalogItemType::get_ParentTypeID), kItemItemType);
  EXPECT_EQ(ask(*copy, &ICatalogItemType::get_TypeFlag), 0);
  const auto read = query<ICatalogItemType>(throughXml(type.get()));
  EXPECT_EQ(ask(*read, &ICatalogItemType::get_Name).view(), u"Folder");
  EXPECT_EQ(ask(*read, &ICatalogItemType::get_UUID), Guid());
}

TEST(CatalogValues, ARelationshipStoresItsAttributesAsXml) {
  const auto membership = made<ITopologyMembership>(CLSID_TopologyMembership);
  check(membership->put_TopologyName(u"Streets"_bstr));
  const auto link = made<ICatalogRelationship>(CLSID_CatalogRelationship);
  EXPECT_EQ(ask(*link, &ICatalogRelationship::get_Attributes), nullptr);
  ASSERT_EQ(link->putref_Attributes(query<IXMLSerialize>(membership).get()), S_OK);
  check(link->put_OriginID(kFolderItemType));
  // The relationship is hidden before it gets a UUID, because its visibility is fixed from then
  // on, as with items.
  check(link->put_Visible(VARIANT_FALSE));
  check(query<ICatalogRelationshipImpl>(link)->put_UUID(CLSID_Feature));
  EXPECT_EQ(link->put_Visible(VARIANT_TRUE), error::ItemVisibilityFixed);

  const auto copy = clone(link, &ICatalogRelationshipImpl::Clone);
  EXPECT_EQ(ask(*copy, &ICatalogRelationship::get_OriginID), kFolderItemType);
  EXPECT_EQ(ask(*copy, &ICatalogRelationship::get_Visible), VARIANT_FALSE);
  // The attributes of the copy are queried for the topology interface, which works only if an
  // object of the right class was restored.
  const auto read = query<ITopologyMembership>(ask(*copy, &ICatalogRelationship::get_Attributes));
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(ask(*read, &ITopologyMembership::get_TopologyName).view(), u"Streets");

  // Null is accepted and removes the attributes, after which the stored value is VT_EMPTY. An
  // empty variant owns nothing, so the plain VARIANT needs no clearing.
  ASSERT_EQ(link->putref_Attributes(nullptr), S_OK);
  VARIANT lent{};
  check(query<ICatalogRelationshipImpl>(link)->get_AttributesValue(&lent));
  EXPECT_EQ(lent.vt, VT_EMPTY);
}

TEST(CatalogValues, APageOfTypesReadsBackUnderTheNameOfRelationships) {
  const auto page = sampleOf(CLSID_CatalogItemTypesResultPortion);
  // The saved page of types carries the element name of relationships, and reading has to accept
  // it. The space in the pattern ends the element name, so a longer name would not match.
  EXPECT_THAT(savedXml(page.get()), HasSubstr("<CatalogRelationships "));
  const auto read = query<ICatalogItemTypesResultPortion>(throughXml(page.get()));
  const auto types = ask(*read, &ICatalogItemTypesResultPortion::get_CatalogItemTypes);
  ASSERT_NE(types, nullptr);
  EXPECT_EQ(ask(*types, &ICatalogItemTypes::get_Count), 1);
  // A page of items refuses a null collection with E_INVALIDARG, not with E_POINTER.
  EXPECT_EQ(made<ICatalogItemsResultPortion>(CLSID_CatalogItemsResultPortion)->putref_CatalogItems(nullptr),
            E_INVALIDARG);
}

// Builds a chain of 100,000 nodes, each the only child of the next. Releasing it by plain
// recursion would nest as deeply as the chain is long and could exhaust the stack; the test passes
// by not crashing.
TEST(CatalogValues, ADeepTreeIsReleased) {
  Ref<INode> root;
  for (int i = 0; i < 100'000; ++i) {
    const auto children = made<INodes>(CLSID_Nodes);
    // In the first round there is no root yet, so the innermost node gets an empty collection.
    if (root) check(children->Add(root.get()));
    // The former root survives this assignment because the collection now holds it.
    root = made<INode>(CLSID_GdbNode);
    check(root->putref_Children(children.get()));
  }
  // The whole chain is released here, on one statement, since nothing else refers to its nodes.
  root = nullptr;
}

TEST(CatalogValues, AnUnknownFieldTypeIsRefused) {
  std::string xml = savedXml(sampleOf(CLSID_DocProp).get());
  const std::string known = "vornFieldTypeString";
  // The sample must contain the known type name. If it did not, find would return npos and replace
  // would throw std::out_of_range.
  xml.replace(xml.find(known), known.size(), "Text");
  Ref<IUnknown> read;
  EXPECT_EQ(loadXml(xml, nullptr, read), error::InvalidRestParameter);
}

TEST(WorkspaceItems, KeepTheirVisibilityOnceTheyHaveAnId) {
  const auto item = made<IWorkspaceItem>(CLSID_WorkspaceItem);
  const auto link = made<IWorkspaceItemRelationship>(CLSID_WorkspaceItemRelationship);
  EXPECT_EQ(ask(*item, &IWorkspaceItem::get_Text1), nullptr) << "not an empty string";
  // Both are hidden while they have no id. The later refusal is thus checked against a value that
  // differs from the default.
  EXPECT_EQ(item->put_Visible(VARIANT_FALSE), S_OK);
  EXPECT_EQ(link->put_Visible(VARIANT_FALSE), S_OK);
  check(query<IWorkspaceItemImpl>(item)->put_ID(CLSID_Feature));
  check(query<IWorkspaceItemRelationshipImpl>(link)->put_ID(CLSID_Feature));
  EXPECT_EQ(item->put_Visible(VARIANT_TRUE), error::ItemVisibilityFixed);
  EXPECT_EQ(link->put_Visible(VARIANT_TRUE), error::ItemVisibilityFixed);
  EXPECT_EQ(ask(*item, &IWorkspaceItem::get_Visible), VARIANT_FALSE);
}

// The list is walked twice on purpose. If Next handed out an item without adding a reference, the
// first round would release the items of the list and the second would meet destroyed objects.
TEST(WorkspaceItems, AnEnumeratorReturnsEachItemWithAReferenceOfItsOwn) {
  const auto items = made<IEnumWorkspaceItem>(CLSID_WorkspaceItemEnum);
  const auto list = query<IEnumWorkspaceItemImpl>(items);
  EXPECT_EQ(list->Add(nullptr), E_INVALIDARG);
  constexpr int32_t kCount = 300;
  for (int32_t i = 0; i < kCount; ++i) {
    const auto item = made<IWorkspaceItem>(CLSID_WorkspaceItem);
    // Each item carries its position, so the loop below checks the order as well as the count.
    check(item->put_Number2(i));
    check(list->Add(item.get()));
  }
  for (int round = 0; round < 2; ++round) {
    int32_t next = 0;
    for (Ref<IWorkspaceItem> item; fetched(items->Next(item.out()));)
      EXPECT_EQ(ask(*item, &IWorkspaceItem::get_Number2), next++);
    EXPECT_EQ(next, kCount);
    // Without Reset the second round would start at the end and count 0 items.
    EXPECT_EQ(items->Reset(), S_OK);
  }
}

}  // namespace
}  // namespace vorn

// Catalog items as values: what they keep, derive and lend.
#include <gmock/gmock.h>

#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>

#include "catalog/values/item_columns.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"
#include "support/class_samples.h"
#include "support/metadata.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

// One catalog item seen through two interfaces: the public one, which the arrow reaches, and the
// internal one in impl. Both refer to the same object, so a change through one shows in the other.
struct Item {
  // Deliberately not explicit: clone() returns what Clone hands out and relies on this conversion.
  // Without an argument, a new item is made for each call.
  Item(const Ref<ICatalogItem>& given = made<ICatalogItem>(CLSID_CatalogItem))
      : item(given), impl(query<ICatalogItemImpl>(given)) {}
  ICatalogItem* operator->() const { return item.get(); }
  Item clone() const { return ask(*impl, &ICatalogItemImpl::Clone); }
  // Returns a bit mask with one bit for each column that has been set.
  uint32_t known() const {
    return ask(*query<catalog::ICatalogItemColumns>(item), &catalog::ICatalogItemColumns::get_KnownColumns);
  }

  Ref<ICatalogItem> item;
  Ref<ICatalogItemImpl> impl;
};

// Turns a variant with an array of bytes into a string, so that the stored document can be
// searched as text.
std::string textIn(const VARIANT& bytes) {
  const auto characters = elementsOf<char>(bytes);
  return {characters.begin(), characters.end()};
}

TEST(CatalogItem, ANewItemIsVisibleAndEmpty) {
  const Item item;
  Ref<IUnknown> element;
  Ref<IItemInfo> info;
  Ref<IGeometry> shape;
  // The absent number is -1, not 0.
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_ObjectID), -1);
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_DatasetSubtype1), -1);
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_Visible), VARIANT_TRUE);
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_IsLink), VARIANT_FALSE);
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_Documentation), nullptr);
  // A missing definition is an error, whereas missing information or a missing shape gives
  // S_FALSE. That is a success code, so a caller who checks for failure alone must still expect a
  // null pointer.
  EXPECT_EQ(item->get_DataElement(element.out()), error::ItemHasNoDefinition);
  EXPECT_EQ(item->get_ItemInfo(info.out()), S_FALSE);
  EXPECT_EQ(item.impl->get_Shape(shape.out()), S_FALSE);
  EXPECT_EQ(item->get_Name(nullptr), E_POINTER);
}

TEST(CatalogItem, OnlyAnItemThatIsNotStoredCanBeHidden) {
  const Item item;
  EXPECT_EQ(item->put_Visible(VARIANT_FALSE), S_OK);
  // The UUID is what makes an item count as stored. Before this line put_Visible works, after it
  // the call is refused.
  ASSERT_EQ(item.impl->put_UUID(CLSID_Feature), S_OK);
  EXPECT_EQ(item->put_Visible(VARIANT_TRUE), error::ItemVisibilityFixed);
  // The refused call must leave the earlier value in place.
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_Visible), VARIANT_FALSE);
  // The internal setter still works on an item with a UUID, and the clone takes over the value.
  EXPECT_EQ(item.impl->put_VisibleValue(VARIANT_TRUE), S_OK);
  EXPECT_EQ(ask(*item.clone().item, &ICatalogItem::get_Visible), VARIANT_TRUE);
}

TEST(CatalogItem, ThePhysicalNameGetsTheCaseOfTheName) {
  constexpr const char16_t* kCases[][3] = {{u"Roads", u"ROADS", u"Roads"},
                                           {u"Roads", u"", u"Roads"},
                                           {u"Sınır", u"SINIR", u"Sınır"},
                                           {u"Roads", u"Roads_2", u"Roads_2"},
                                           {u"roads", u"OWNER.ROADS", u"OWNER.ROADS"},
                                           {u"roads", u"OWNER.roads", u"OWNER.roads"}};
  // One item serves all the cases, so each pair also has to replace what was derived from the pair
  // before.
  const Item item;
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_CasedPhysicalName), nullptr);
  for (const auto& [name, physicalName, expected] : kCases) {
    check(item->put_Name(BString(name)));
    check(item->put_PhysicalName(BString(physicalName)));
    EXPECT_EQ(ask(*item.item, &ICatalogItem::get_CasedPhysicalName).view(), expected);
  }
}

TEST(CatalogItem, KnowsOnlyTheColumnsThatWereSet) {
  const Item item;
  EXPECT_EQ(item.known(), 0u);
  check(item->put_Path(u"\\Town"_bstr));
  // Setting null counts as setting: the column becomes known although there is no document.
  check(item->putref_Documentation(nullptr));
  EXPECT_EQ(item.known(), catalog::PathColumn | catalog::DocumentationColumn);
  EXPECT_EQ(item.clone().known(), item.known());
}

TEST(CatalogItem, StoresItsDocumentWithoutTheDeclaration) {
  const Item item;
  Variant bytes;
  // Without a document the value is an error, not an empty variant.
  EXPECT_EQ(item.impl->get_DocumentationValue(bytes.out()), E_NOINTERFACE);
  // The declaration and the comment both stand before the root element, and both must be missing
  // from the stored bytes.
  const auto document = newMetadata("<?xml version='1.0'?><!-- draft --><metadata><title>Straße</title></metadata>");
  check(item->putref_Documentation(document.get()));
  // The getter hands out the very object that was set, not a copy.
  EXPECT_EQ(ask(*item.item, &ICatalogItem::get_Documentation), document);
  ASSERT_EQ(item.impl->get_DocumentationValue(bytes.out()), S_OK);
  // The escape takes exactly four hexadecimal digits, so the e after it is a letter of the word.
  EXPECT_THAT(textIn(bytes), HasSubstr("<metadata><title>Stra\u00dfe</title>"));
  EXPECT_THAT(textIn(bytes), Not(AnyOf(HasSubstr("<?xml"), HasSubstr("draft"))));
  int32_t comments = 0;
  EXPECT_EQ(query<IXmlPropertySet>(document)->CountX(u"//comment()"_bstr, &comments), S_OK);

  // Changes to the copy must not reach the original.
  const auto copied = ask(*item.clone().item, &ICatalogItem::get_Documentation);
  ASSERT_NE(copied, nullptr);
  const Variant title(u"Trees");
  // The title of the copy changes from Straße to Trees; the original is then serialized again and
  // must still have the old one.
  check(copied->SetProperty(u"title"_bstr, &title));
  ASSERT_EQ(item.impl->get_DocumentationValue(bytes.out()), S_OK);
  EXPECT_THAT(textIn(bytes), HasSubstr("Stra\u00dfe"));

  // A stylesheet instruction starts with the same characters as the declaration but has to stay,
  // so removing whatever begins with <?xml would be wrong.
  check(item->putref_Documentation(newMetadata("<?xml-stylesheet href='s.xsl'?><metadata/>").get()));
  ASSERT_EQ(item.impl->get_DocumentationValue(bytes.out()), S_OK);
  EXPECT_THAT(textIn(bytes), HasSubstr("<?xml-stylesheet"));
}

TEST(CatalogItem, KeepsItemInformation) {
  const Item item;
  const auto info = made<IItemInfo>(CLSID_ItemInfo);
  // The ampersand has to be escaped in XML, so a title that went through XML carelessly would come
  // back changed.
  check(info->put_Title(u"R&D"_bstr));
  ASSERT_EQ(item->putref_ItemInfo(info.get()), S_OK);
  const auto read = ask(*item.clone().item, &ICatalogItem::get_ItemInfo);
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(ask(*read, &IItemInfo::get_Title).view(), u"R&D");
  // Null is refused here, unlike in putref_Documentation, which accepts it.
  EXPECT_EQ(item->putref_ItemInfo(nullptr), E_POINTER);
}

// IsLink is written once it has been set and left out before, so a document does not claim a value
// that nobody gave.
TEST(CatalogItem, ItsDocumentHoldsOnlyAKnownLink) {
  const Item item;
  EXPECT_THAT(savedXml(item.item.get()), Not(HasSubstr("IsLink")));
  check(item->put_IsLink(VARIANT_TRUE));
  EXPECT_EQ(ask(*query<ICatalogItem>(throughXml(item.item.get())), &ICatalogItem::get_IsLink), VARIANT_TRUE);
}

}  // namespace
}  // namespace vorn

// What a catalog keeps with the items of datasets: their metadata and contingent values.
#include <vorn/collections.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>

#include "catalog_search/catalog_searches.h"
#include "support/metadata.h"
#include "support/stream_bytes.h"

namespace vorn::stored {
namespace {

// These tests check how a catalog stores the metadata documents, item information and contingent
// values of its items, and when item objects read and write them. Documents are small XML texts
// that differ in their title, so titleOf is enough to tell which one was stored. Many tests hold
// one item object while the stored values change through another route, which shows whether the
// object uses its own copy or the stored one. Bodies that run with and without the cache restore
// what the next run needs.
Ref<IPropertySet> newDocument(std::u16string_view title) {
  return newMetadata("<?xml version=\"1.0\"?>\n<metadata><title>" + toUtf8(title) + "</title></metadata>");
}
// A missing document gives the text none, so absence can be compared like a title.
std::string titleOf(const Ref<IPropertySet>& document) {
  if (!document) return "none";
  BString title;
  EXPECT_EQ(query<IXmlPropertySet>(document)->SimpleGetProperty(BString(u"title"), title.out()), S_OK);
  return toUtf8(title.view());
}

TEST_F(CatalogSearch, NamesakesHaveTheirOwnDocumentation) {
  const auto metadata = query<ICatalogDatasetMetadata>(catalog_);
  // The two items share a name but differ in type, so a lookup by name alone could return the
  // wrong one.
  const Guid trees = addItem(kFeatureClassItemType, u"Trees"), codes = addItem(kCodedValueDomainItemType, u"Trees");
  sql("UPDATE Test_Items SET Definition = x'3C61' WHERE Name = 'Trees'");  // damaged, which does no harm here
  const BString name(u"TREES");
  withAndWithoutCache([&] {
    Ref<IPropertySet> found;
    EXPECT_EQ(metadata->SetDocumentation(kFeatureClassItemType, name, newDocument(u"Oaks").get()), S_OK) << lastError();
    EXPECT_EQ(metadata->GetDocumentation(kFeatureClassItemType, name, found.out()), S_OK) << lastError();
    EXPECT_EQ(titleOf(found), "Oaks");
    EXPECT_EQ(titleOf(ask(*item(trees), &ICatalogItem::get_Documentation)), "Oaks");
    // The item is a coded value domain, yet it is found under the general domain type. S_FALSE
    // means that the item exists but has no document, unlike ItemNotFound for the table type
    // below, where there is no such item.
    EXPECT_EQ(metadata->GetDocumentation(kDomainItemType, name, found.out()), S_FALSE);
    EXPECT_EQ(titleOf(ask(*item(codes), &ICatalogItem::get_Documentation)), "none");

    // A null document removes the stored one. It also returns the item to its initial state for
    // the second run.
    EXPECT_EQ(metadata->SetDocumentation(kFeatureClassItemType, name, nullptr), S_OK) << lastError();
    EXPECT_EQ(metadata->GetDocumentation(kFeatureClassItemType, name, found.out()), S_FALSE);
    EXPECT_EQ(titleOf(ask(*item(trees), &ICatalogItem::get_Documentation)), "none");
    EXPECT_EQ(metadata->GetDocumentation(kTableItemType, name, found.out()), error::ItemNotFound);
    EXPECT_EQ(metadata->SetDocumentation(kTableItemType, name, newDocument(u"Elms").get()), error::ItemNotFound);
  });
}

TEST_F(CatalogSearch, WhereClausesCompareDocumentsAsText) {
  const auto trees = newItem(kFeatureClassItemType, u"Trees");
  ASSERT_EQ(trees->putref_Documentation(newDocument(u"Old oaks").get()), S_OK);
  ASSERT_EQ(edit_->AddItem(trees.get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
  // The clauses name the column plainly, qualified and quoted, inside functions and inside a cast.
  // In the third one the word also occurs as a string literal, which has to stay a plain value:
  // the single match comes from the LIKE.
  const std::pair<const char16_t*, size_t> cases[] = {
      {u"Documentation LIKE '%oaks%'", 1},
      {u"Test_Items.\"documentation\" LIKE '%oaks%' AND Name = 'Trees'", 1},
      {u"UPPER(Documentation) LIKE '%OAKS%' OR Name = 'Documentation'", 1},
      {u"CAST(Documentation AS TEXT) LIKE '%elms%'", 0},
      {u"Documentation IS NULL", 1},  // the root folder
  };
  withAndWithoutCache([&] {
    for (const auto& [where, count] : cases) {
      const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
      ASSERT_EQ(filter->put_WhereClause(BString(where)), S_OK);
      Ref<ICatalogItemsResultPortion> found;
      EXPECT_EQ(search_->SearchItems(filter.get(), nullptr, found.out()), S_OK) << lastError();
      EXPECT_EQ(uuidsIn(found).size(), count) << toUtf8(where);
    }
  });
}

TEST_F(CatalogSearch, AnUpdateStoresADocumentOnlyIfItWasEdited) {
  const auto metadata = query<ICatalogDatasetMetadata>(catalog_);
  const Guid trees = addItem(kFeatureClassItemType, u"Trees");
  const BString name(u"Trees");
  ASSERT_EQ(metadata->SetDocumentation(kFeatureClassItemType, name, newDocument(u"Oaks").get()), S_OK) << lastError();
  // The held item reads its document while Oaks is stored, and Elms is then stored without its
  // knowledge. Updating the held item must leave Elms in place, because its own document was not
  // edited.
  const auto held = item(trees);
  const auto document = query<IXmlPropertySet>(ask(*held, &ICatalogItem::get_Documentation));
  ASSERT_EQ(metadata->SetDocumentation(kFeatureClassItemType, name, newDocument(u"Elms").get()), S_OK) << lastError();
  ASSERT_EQ(edit_->UpdateItem(held.get()), S_OK) << lastError();
  EXPECT_EQ(titleOf(ask(*item(trees), &ICatalogItem::get_Documentation)), "Elms");
  const Variant title(u"Ashes");
  // Editing a property inside the document counts as a change, although the item itself received
  // no new document. The next update therefore stores Ashes.
  ASSERT_EQ(document->SetPropertyX(BString(u"title"), &title, vornXmlText, vornXmlAddOrReplace, VARIANT_FALSE), S_OK);
  ASSERT_EQ(edit_->UpdateItem(held.get()), S_OK) << lastError();
  EXPECT_EQ(titleOf(ask(*item(trees), &ICatalogItem::get_Documentation)), "Ashes");

  ASSERT_EQ(held->putref_Documentation(newDocument(u"Limes").get()), S_OK);
  // The first update stores Limes, the document just assigned, and Elms then replaces it from
  // outside. The second update finds nothing new in the held item and so must leave Elms alone. An
  // item that kept treating its document as changed would write Limes again.
  for (const char* stored : {"Limes", "Elms"}) {
    ASSERT_EQ(edit_->UpdateItem(held.get()), S_OK) << lastError();
    EXPECT_EQ(titleOf(ask(*item(trees), &ICatalogItem::get_Documentation)), stored);
    ASSERT_EQ(metadata->SetDocumentation(kFeatureClassItemType, name, newDocument(u"Elms").get()), S_OK);
  }
}

TEST_F(CatalogSearch, TheDocumentAndTheInformationAreReadAtTheirOwnFirstUse) {
  const auto metadata = query<ICatalogDatasetMetadata>(catalog_);
  const Guid trees = addItem(kFeatureClassItemType, u"Trees");
  const auto held = item(trees);
  // Reading the information first must not fetch the document too. The document stored on the next
  // line would otherwise be missed, and the held item would report none.
  EXPECT_FALSE(ask(*held, &ICatalogItem::get_ItemInfo));
  ASSERT_EQ(metadata->SetDocumentation(kFeatureClassItemType, BString(u"Trees"), newDocument(u"Oaks").get()), S_OK);
  EXPECT_EQ(titleOf(ask(*held, &ICatalogItem::get_Documentation)), "Oaks");

  // This is the opposite order: the document is read first, then the information is stored through
  // the held item, and the other object must still see it.
  const auto other = item(trees);
  EXPECT_EQ(titleOf(ask(*other, &ICatalogItem::get_Documentation)), "Oaks");
  const auto info = create<IItemInfo>(CLSID_ItemInfo);
  ASSERT_EQ(info->put_Title(BString(u"The oaks")), S_OK);
  ASSERT_EQ(held->putref_ItemInfo(info.get()), S_OK);
  ASSERT_EQ(edit_->UpdateItem(held.get()), S_OK) << lastError();
  const auto found = ask(*other, &ICatalogItem::get_ItemInfo);
  ASSERT_TRUE(found);
  EXPECT_EQ(ask(*found, &IItemInfo::get_Title).view(), u"The oaks");
}

TEST_F(CatalogSearch, ADeletedItemIsAddedAgainOnlyWithItsDocumentAndInformation) {
  const auto plans = newItem(kFolderItemType, u"Plans");
  const auto info = create<IItemInfo>(CLSID_ItemInfo);
  ASSERT_EQ(info->put_Title(BString(u"All plans")), S_OK);
  ASSERT_EQ(plans->putref_Documentation(newDocument(u"2026").get()), S_OK);
  ASSERT_EQ(plans->putref_ItemInfo(info.get()), S_OK);
  withAndWithoutCache([&] {
    // The number says how many of the two values the item object reads before its row is deleted:
    // none, the document, or both. Values not read by then can no longer be fetched.
    for (const int valuesRead : {0, 1, 2}) {
      ASSERT_EQ(edit_->AddItem(plans.get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
      const Guid uuid = ask(*plans, &ICatalogItem::get_UUID);
      const auto cut = item(uuid);
      if (valuesRead > 0) ask(*cut, &ICatalogItem::get_Documentation);
      if (valuesRead > 1) ask(*cut, &ICatalogItem::get_ItemInfo);
      ASSERT_EQ(edit_->DeleteItem(uuid), S_OK);

      Ref<ICatalogItem> pasted;
      // With 0 or 1 values read, the addition fails with ItemNotFound instead of storing an
      // incomplete item. With 2, the object holds everything and the new item gets both values.
      const HRESULT result = edit_->AddItem(cut.get(), {}, pasted.out());
      EXPECT_EQ(result, valuesRead == 2 ? S_OK : error::ItemNotFound) << lastError();
      if (!pasted) continue;
      const auto stored = item(ask(*pasted, &ICatalogItem::get_UUID));
      EXPECT_EQ(titleOf(ask(*stored, &ICatalogItem::get_Documentation)), "2026");
      EXPECT_EQ(ask(*ask(*stored, &ICatalogItem::get_ItemInfo), &IItemInfo::get_Title).view(), u"All plans");
      // The pasted folder is removed so that the next run starts without it, as the failed rounds
      // do.
      ASSERT_EQ(edit_->DeleteItem(ask(*pasted, &ICatalogItem::get_UUID)), S_OK);
    }
  });
}

TEST_F(CatalogSearch, TheDocumentIsFoundWhateverFieldsWereRead) {
  addItem(kTableItemType, u"Trees");
  ASSERT_EQ(query<ICatalogDatasetMetadata>(catalog_)->SetDocumentation(kTableItemType, BString(u"Trees"),
                                                                       newDocument(u"Oaks").get()),
            S_OK);
  // The lists leave out different fields that could identify the row: ObjectID in the first, UUID
  // in the second, and both in the last two. The document must be found in each case.
  for (const char16_t* fields : {u"UUID,Type,Name", u"ObjectID,Type", u"Type", u"Type,Documentation"}) {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    ASSERT_EQ(filter->put_WhereClause(BString(u"Name = 'Trees'")), S_OK);
    ASSERT_EQ(filter->put_SubFields(BString(fields)), S_OK);
    Ref<ICatalogItemsResultPortion> found;
    ASSERT_EQ(search_->SearchItems(filter.get(), nullptr, found.out()), S_OK) << lastError();
    Ref<ICatalogItem> trees, copy;
    ASSERT_EQ(ask(*found, &ICatalogItemsResultPortion::get_CatalogItems)->get_Element(0, trees.out()), S_OK);
    // No list contains Visible and three lack UUID, so these values have to be right even when the
    // search was not asked for them.
    EXPECT_NE(ask(*trees, &ICatalogItem::get_UUID), Guid{});
    EXPECT_TRUE(ask(*trees, &ICatalogItem::get_Visible));
    ASSERT_EQ(trees->put_Name(BString(u"Copy")), S_OK);
    // The copy has a new name and its own row, so its document can come just from the item that
    // was searched for. Its deletion below lets the next list of fields use the name Copy again.
    ASSERT_EQ(edit_->AddItem(trees.get(), {}, copy.out()), S_OK) << lastError();
    const Guid uuid = ask(*copy, &ICatalogItem::get_UUID);
    EXPECT_EQ(titleOf(ask(*item(uuid), &ICatalogItem::get_Documentation)), "Oaks") << toUtf8(fields);
    ASSERT_EQ(edit_->DeleteItem(uuid), S_OK);
  }
}

// A host copies a template several times, and other programs describe the copies.
TEST_F(CatalogSearch, AnAddedItemReadsItsOwnDocumentButCopiesThatOfItsSource) {
  // The description is written through a separate item object, as another program would do it. The
  // objects that the test holds are not told about the change.
  const auto describe = [&](const Guid& uuid, const char16_t* title) {
    const auto other = item(uuid);
    const auto info = create<IItemInfo>(CLSID_ItemInfo);
    ASSERT_EQ(info->put_Title(BString(title)), S_OK);
    ASSERT_EQ(other->putref_ItemInfo(info.get()), S_OK);
    ASSERT_EQ(other->putref_Documentation(newDocument(title).get()), S_OK);
    ASSERT_EQ(edit_->UpdateItem(other.get()), S_OK) << lastError();
  };
  // The title of the document comes first and that of the information second, so a result such as
  // Oaks none would show that just one of them was copied.
  const auto titlesOf = [&](const Ref<ICatalogItem>& each) {
    const auto info = ask(*each, &ICatalogItem::get_ItemInfo);
    return titleOf(ask(*each, &ICatalogItem::get_Documentation)) + ' ' +
           (info ? toUtf8(ask(*info, &IItemInfo::get_Title).view()) : "none");
  };
  const Guid described = addItem(kFolderItemType, u"Template");
  describe(described, u"Oaks");
  withAndWithoutCache([&] {
    // The two sources are an item with both values stored and a new one with neither. They are
    // made inside the body, so each run begins with objects that have read nothing yet.
    for (const auto& [source, titles] :
         {std::pair(item(described), "Oaks Oaks"), {newItem(kFolderItemType, u"New"), "none none"}}) {
      Ref<ICatalogItem> added;
      for (const char16_t* name : {u"First", u"Second", u"Third"}) {
        // The earlier copy is deleted after it was described as Elms. Adding the same source again
        // must still give Oaks Oaks, or none none for the new item, and not the description of the
        // copy that is gone.
        if (added) {
          ASSERT_EQ(edit_->DeleteItem(ask(*added, &ICatalogItem::get_UUID)), S_OK) << lastError();
        }
        ASSERT_EQ(source->put_Name(BString(name)), S_OK);
        ASSERT_EQ(edit_->AddItem(source.get(), {}, added.out()), S_OK) << lastError();
        const Guid uuid = ask(*added, &ICatalogItem::get_UUID);
        EXPECT_EQ(titlesOf(item(uuid)), titles);
        describe(uuid, u"Elms");
      }
      // Neither object has been asked for its values in this loop before, so both read them now.
      // The source stands for the item it was last added as, and therefore also shows Elms. This
      // must happen before the deletion below takes the row away.
      EXPECT_EQ(titlesOf(added), "Elms Elms");
      EXPECT_EQ(titlesOf(source), "Elms Elms");
      ASSERT_EQ(edit_->DeleteItem(ask(*added, &ICatalogItem::get_UUID)), S_OK);
    }
  });
}

TEST_F(CatalogSearch, AnAddedItemDoesNotStoreItsDocumentAgain) {
  const auto trees = newItem(kFeatureClassItemType, u"Trees");
  ASSERT_EQ(trees->putref_Documentation(newDocument(u"Oaks").get()), S_OK);
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(trees.get(), {}, added.out()), S_OK) << lastError();
  const auto metadata = query<ICatalogDatasetMetadata>(catalog_);
  ASSERT_EQ(metadata->SetDocumentation(kFeatureClassItemType, BString(u"Trees"), newDocument(u"Elms").get()), S_OK)
      << lastError();
  // Changing another property makes the update necessary without touching the document. The object
  // returned by AddItem must not treat the Oaks document as unsaved and write it over Elms.
  ASSERT_EQ(added->put_URL(BString(u"town/trees")), S_OK);
  ASSERT_EQ(edit_->UpdateItem(added.get()), S_OK) << lastError();
  EXPECT_EQ(titleOf(ask(*item(ask(*added, &ICatalogItem::get_UUID)), &ICatalogItem::get_Documentation)), "Elms");
}

TEST_F(CatalogSearch, ContingentValuesBelongToTables) {
  const Variant values(streamOf("abc"));
  // The lambda returns void, so ASSERT_EQ can end it before an unset stream is read.
  const auto expectStored = [&](const char16_t* table) {
    Ref<IByteBufferStream> found;
    ASSERT_EQ(catalog_->GetContingentValues(BString(table), found.out()), S_OK) << lastError();
    EXPECT_EQ(bytesOf(found), "abc");
  };
  Ref<IByteBufferStream> found;
  addItem(kTableItemType, u"Trees");
  addItem(kCodedValueDomainItemType, u"Codes");
  // A table without values gives S_FALSE, whereas a domain is reported as not found, although an
  // item named Codes exists.
  EXPECT_EQ(catalog_->GetContingentValues(BString(u"Trees"), found.out()), S_FALSE);
  EXPECT_EQ(catalog_->GetContingentValues(BString(u"Codes"), found.out()), error::ItemNotFound);
  EXPECT_EQ(catalog_->SetContingentValues(BString(u"Codes"), &values), error::ItemNotFound);
  EXPECT_EQ(catalog_->SetContingentValues(BString(u"trees"), &values), S_OK) << lastError();
  expectStored(u"Trees");
  // The values went to the row of Trees alone, even though the name was passed in lower case.
  EXPECT_EQ(sql("SELECT Name FROM Test_Items WHERE ItemContingentValues IS NOT NULL"), Texts{"Trees"});

  // The column is added to a catalog that lacks it.
  const auto items = openTable(workspace_, u"Test_Items");
  ASSERT_EQ(items->DeleteField(fieldOf(items, u"ItemContingentValues").get()), S_OK) << lastError();
  // Without the column the call returns S_OK with a null stream, not the S_FALSE seen above for an
  // empty value. Callers therefore have to test the stream too.
  EXPECT_EQ(catalog_->GetContingentValues(BString(u"Trees"), found.out()), S_OK);
  EXPECT_FALSE(found);
  // Storing a value is what brings the column back; the read above succeeded without needing it.
  EXPECT_EQ(catalog_->SetContingentValues(BString(u"Trees"), &values), S_OK) << lastError();
  expectStored(u"Trees");
}

}  // namespace
}  // namespace vorn::stored

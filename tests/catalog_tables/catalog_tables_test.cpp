/*
 * Checks the tables in which a catalog is stored: how they are created, filled with built-in
 * types, opened again, emptied and read back as items. Changes go through the catalog's
 * interfaces, while many checks count or read the stored rows directly. The steps depend on one
 * another: a catalog is created or opened first, and default categories need the full set of
 * types. Most tests share the catalog named Test from the base class, and others create one of
 * their own beside it. The last test shows that a catalog does not keep its workspace open and can
 * be initialized again.
 */
#include <vorn/catalog_types.h>
#include <vorn/data_elements.h>
#include <vorn/item_info.h>
#include <vorn/names.h>
#include <vorn/versions.h>

#include "catalog_edits/catalogs.h"
#include "platform/values/guid_text.h"
#include "spatial/classes.h"

namespace vorn::stored {
namespace {

// Adds helpers that read the tables themselves, past the catalog and its cache, so a test sees
// what was stored and not what the catalog remembers.
class CatalogTablesTest : public CatalogTest {
 protected:
  // Without a clause, all rows of the table are counted.
  int64_t rows(const char16_t* table, const char16_t* clause = u"") {
    return count(openTable(workspace_, table), where(clause));
  }
  // Returns null if the item is stored without a footprint, which is not an error. The item itself
  // must exist, because its row is used without a check.
  Ref<IGeometry> shapeOf(const Guid& uuid) {
    const auto table = openTable(workspace_, u"Test_Items");
    const auto row = next(search(table, where(u"UUID = '" + FormatGuidString(uuid) + u"'")));
    Ref<IGeometry> shape;
    EXPECT_EQ(query<IFeature>(row)->get_ShapeCopy(shape.out()), S_OK) << lastError();
    return shape;
  }
  // Adds an item whose definition has this extent.
  Guid addWithExtent(const char16_t* name, const Ref<IGeometry>& extent) {
    // The extent is not written to the row directly. It goes into the definition of the item, from
    // which the catalog derives the footprint that shapeOf reads.
    const auto description = create<IGeoDatasetElement>(CLSID_FeatureClassDataElement);
    EXPECT_EQ(description->putref_Extent(query<IEnvelope>(extent).get()), S_OK);
    const auto item = newItem(kFeatureClassItemType, name);
    EXPECT_EQ(item->putref_DataElement(description.get()), S_OK) << lastError();
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), {}, added.out()), S_OK) << lastError();
    // A failed addition gives the zero Guid, and the EXPECT above has reported it by then.
    return added ? ask(*added, &ICatalogItem::get_UUID) : Guid();
  }
};

TEST_F(CatalogTablesTest, StartWithAllTypesOrOnlyWithThoseThatWorkspacesNeed) {
  EXPECT_EQ(rows(u"Test_ItemTypes"), 93);
  EXPECT_EQ(rows(u"Test_ItemRelationshipTypes"), 33);
  // Just one type has no parent. With the 92 below, whose parents are in the table, this accounts
  // for all 93, so no type refers to a missing one.
  EXPECT_EQ(rows(u"Test_ItemTypes", u"Name = 'Item' AND ParentTypeID = '{00000000-0000-0000-0000-000000000000}'"), 1);
  // Each type is described by types of the same table.
  EXPECT_EQ(rows(u"Test_ItemTypes", u"ParentTypeID IN (SELECT UUID FROM Test_ItemTypes)"), 92);
  EXPECT_EQ(rows(u"Test_ItemRelationshipTypes",
                 u"OriginItemTypeID IN (SELECT UUID FROM Test_ItemTypes) AND "
                 u"DestItemTypeID IN (SELECT UUID FROM Test_ItemTypes) AND IsContainment IN (0, 1)"),
            33);

  const auto core = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  // Created with 0 as its third argument, the catalog starts with 39 of the 93 item types and 26
  // of the 33 relationship types, and without any item.
  ASSERT_EQ(core->Create(workspace_.get(), BString(u"Core"), 0, nullptr), S_OK) << lastError();
  EXPECT_EQ(rows(u"Core_ItemTypes"), 39);
  EXPECT_EQ(rows(u"Core_ItemRelationshipTypes"), 26);
  EXPECT_EQ(rows(u"Core_Items"), 0);
  EXPECT_EQ(core->CreateDefaultCategories(), error::ItemNotFound);  // it has no type for them
  // The failed call must not leave some of the categories behind.
  EXPECT_EQ(rows(u"Core_Items"), 0);

  // The 39 and 26 rows that exist are kept, so 54 and 7 are added. Adding all of them again would
  // give 132 and 59.
  ASSERT_EQ(core->PopulateBuiltinTypes(VARIANT_TRUE), S_OK) << lastError();  // adds only the missing ones
  EXPECT_EQ(rows(u"Core_ItemTypes"), 93);
  EXPECT_EQ(rows(u"Core_ItemRelationshipTypes"), 33);

  ASSERT_EQ(catalog_->CreateDefaultCategories(), S_OK) << lastError();
  // There are 32 visible categories and 31 visible links, as many as a single tree of 32 nodes
  // has.
  EXPECT_EQ(rows(u"Test_Items", u"Type = '{566A2AFB-BC91-4F15-BAE9-F4E13C41FB53}' AND Properties = 1"), 32);
  EXPECT_EQ(rows(u"Test_ItemRelationships", u"OriginID IN (SELECT UUID FROM Test_Items) AND Properties = 1"), 31);
}

TEST_F(CatalogTablesTest, AFailedCreationLeavesNothingBehind) {
  // Takes one of the names that the new catalog needs. Creation has to fail on it, and the last
  // check shows that Other_Items does not remain as a remnant.
  newTable(workspace_, u"Other_ItemRelationships", newFields({newField(u"ID", vornFieldTypeOID)}));
  const auto other = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  EXPECT_EQ(other->Create(workspace_.get(), BString(u"Other"), 1, nullptr), error::TableExists);
  EXPECT_EQ(other->Create(nullptr, BString(u"Other"), 1, nullptr), E_INVALIDARG);
  Ref<ITable> table;
  EXPECT_EQ(query<IWorkspaceOpen>(workspace_)->OpenTable(BString(u"Other_Items"), table.out()), error::TableNotFound);
}

TEST_F(CatalogTablesTest, ACatalogGainsTheNewerTypesWhenItIsOpened) {
  // Makes the catalog look like one from before these types existed. Three item types match the
  // patterns, which leaves 90 of 93.
  const auto remove = [&](const char16_t* table) {
    EXPECT_EQ(
        openTable(workspace_, table)->DeleteSearchedRows(where(u"Name LIKE '%Trace%' OR Name LIKE 'Sync%'").get()),
        S_OK);
  };
  remove(u"Test_ItemTypes");
  remove(u"Test_ItemRelationshipTypes");
  EXPECT_EQ(rows(u"Test_ItemTypes"), 90);
  // Opening is enough to bring the missing types back, and they are written to the tables: the
  // object is released at the end of this line, and the rows are counted afterwards.
  ASSERT_EQ(create<ICatalogDatasetImpl>(CLSID_CatalogDataset)->Init(workspace_.get(), BString(u"Test")), S_OK);
  EXPECT_EQ(rows(u"Test_ItemTypes"), 93);
  EXPECT_EQ(rows(u"Test_ItemRelationshipTypes"), 33);
}

TEST_F(CatalogTablesTest, OpeningFindsTheFolderThatNothingContains) {
  Ref<ICatalogItem> root, same;
  ASSERT_EQ(search_->GetRootFolder(root.out()), S_OK);
  // The root folder is now the destination of a relationship. Opening must look at the kind of
  // relationship, since a search for a folder without any incoming link would find none.
  ASSERT_EQ(relate(folder(u"Town"), ask(*root, &ICatalogItem::get_UUID)), S_OK) << lastError();  // no containment
  // A new object knows nothing of the root folder yet and has to find it in the tables.
  const auto opened = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  ASSERT_EQ(opened->Init(workspace_.get(), BString(u"Test")), S_OK) << lastError();
  ASSERT_EQ(query<ICatalogSearch>(opened)->GetRootFolder(root.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*root, &ICatalogItem::get_Path).view(), u"\\");
  EXPECT_EQ(ask(*root, &ICatalogItem::get_Visible), VARIANT_TRUE);

  const auto another = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  // A catalog can also be set up from one that is already open, and must then have the same root
  // folder.
  ASSERT_EQ(another->InitFromCatalog(opened.get(), workspace_.get(), BString(u"Test")), S_OK) << lastError();
  ASSERT_EQ(query<ICatalogSearch>(another)->GetRootFolder(same.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*same, &ICatalogItem::get_UUID), ask(*root, &ICatalogItem::get_UUID));

  // A missing catalog is reported by the code alone, without a message, so a caller can try a name
  // without leaving an error text behind.
  EXPECT_EQ(opened->Init(workspace_.get(), BString(u"Missing")), error::TableNotFound);
  EXPECT_EQ(lastError(), "");
}

TEST_F(CatalogTablesTest, TheRootFolderCanHaveAGivenObjectID) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory}) {
    // Declared before the workspace and the catalog, so it is destroyed after them and the files
    // are no longer in use when the directory goes away.
    const Folder directory;
    const auto workspace = newWorkspace(directory.file(), kind);
    const auto catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
    ASSERT_EQ(catalog->Create(workspace.get(), BString(u"Own"), 0, nullptr), S_OK) << lastError();
    // The root folder gets the object ID 5 in an empty table. The item added next must get 6,
    // which shows that numbering continues after the given ID and does not start from the number
    // of rows.
    ASSERT_EQ(catalog->CreateRootFolder(5), S_OK) << lastError();
    EXPECT_EQ(count(openTable(workspace, u"Own_Items"), where(u"ObjectID = 5 AND Path = '\\' AND Name = ''")), 1);
    Ref<ICatalogItem> root, next;
    ASSERT_EQ(query<ICatalogSearch>(catalog)->GetRootFolder(root.out()), S_OK);
    EXPECT_EQ(ask(*root, &ICatalogItem::get_ObjectID), 5);
    ASSERT_EQ(query<ICatalogEdit>(catalog)->AddItem(newItem(kFolderItemType, u"Town").get(), {}, next.out()), S_OK);
    EXPECT_EQ(ask(*next, &ICatalogItem::get_ObjectID), 6);
  }
}

TEST_F(CatalogTablesTest, EveryPropertyOfAnItemIsStoredAndPartialItemsKeepTheRest) {
  const auto item = newItem(kTableItemType, u"Stra\u00dfen");
  // The subtypes, the infos and the stored visibility are set through this second interface of the
  // same object.
  const auto details = query<ICatalogItemImpl>(item);
  EXPECT_EQ(item->put_URL(BString(u"http://trees")), S_OK);
  EXPECT_EQ(details->put_DatasetSubtype1(3), S_OK);
  EXPECT_EQ(details->put_DatasetSubtype2(4), S_OK);
  EXPECT_EQ(details->put_DatasetInfo1(BString(u"It's")), S_OK);
  EXPECT_EQ(details->put_DatasetInfo2(BString(u"two")), S_OK);
  EXPECT_EQ(details->put_VisibleValue(VARIANT_FALSE), S_OK);
  Ref<ICatalogItem> added;
  ASSERT_EQ(edit_->AddItem(item.get(), {}, added.out()), S_OK) << lastError();
  const Guid uuid = ask(*added, &ICatalogItem::get_UUID);

  // Reads the item again and compares every property. Only the name, the physical name and the URL
  // are parameters; the other values are fixed here, because the update below must leave them as
  // they are.
  const auto expectStored = [&](const char16_t* name, const char16_t* physicalName, const char16_t* url) {
    // The local variable item hides the method of that name, hence the "this".
    const auto read = this->item(uuid);
    ASSERT_TRUE(read) << lastError();
    EXPECT_EQ(ask(*read, &ICatalogItem::get_Type), kTableItemType);
    EXPECT_EQ(ask(*read, &ICatalogItem::get_Name).view(), name);
    EXPECT_EQ(ask(*read, &ICatalogItem::get_PhysicalName).view(), physicalName);
    // The item was added without a container, so its path is a backslash and its name.
    EXPECT_EQ(ask(*read, &ICatalogItem::get_Path).str(), u"\\" + std::u16string(name));
    EXPECT_EQ(ask(*read, &ICatalogItem::get_URL).view(), url);
    EXPECT_EQ(ask(*read, &ICatalogItem::get_DatasetSubtype1), 3);
    EXPECT_EQ(ask(*read, &ICatalogItem::get_DatasetSubtype2), 4);
    EXPECT_EQ(ask(*read, &ICatalogItem::get_DatasetInfo1).view(), u"It's");
    EXPECT_EQ(ask(*read, &ICatalogItem::get_DatasetInfo2).view(), u"two");
    EXPECT_EQ(ask(*read, &ICatalogItem::get_Visible), VARIANT_FALSE);
  };
  // The physical name is the name in capitals, where ß turns into SS.
  expectStored(u"Stra\u00dfen", u"STRASSEN", u"http://trees");

  // A new object with the UUID of the stored item knows only what is set. The physical name and the path follow the
  // name.
  const auto change = create<ICatalogItem>(CLSID_CatalogItem);
  EXPECT_EQ(query<ICatalogItemImpl>(change)->put_UUID(uuid), S_OK);
  EXPECT_EQ(change->put_Name(BString(u"Roads")), S_OK);
  // Setting null is a change as well. It clears the stored URL, while properties that are not set
  // at all, such as the subtypes 3 and 4, keep their values.
  EXPECT_EQ(change->put_URL(nullptr), S_OK);
  ASSERT_EQ(edit_->UpdateItem(change.get()), S_OK) << lastError();
  expectStored(u"Roads", u"ROADS", u"");
}

TEST_F(CatalogTablesTest, FootprintsAreAreasInWgs84AndSurviveUpdatesAndCopies) {
  // In this system, an easting of 500000 is the central meridian at 9 degrees east, and a northing
  // of 5500000 is about 49.65 degrees north. These are the values expected below.
  const Guid town = addWithExtent(u"Town", in(kUtm32, envelope(500000, 5500000, 510000, 5510000)));
  ASSERT_TRUE(shapeOf(town));
  EXPECT_NEAR(boundsOf(shapeOf(town)).XMin, 9, 0.01);
  EXPECT_NEAR(boundsOf(shapeOf(town)).YMin, 49.65, 0.01);

  // A dataset with a single point gets a small area around it.
  const auto tree = shapeOf(addWithExtent(u"Tree", in(kWgs84, envelope(9, 50, 9, 50))));
  ASSERT_TRUE(tree);
  EXPECT_LT(boundsOf(tree).XMin, 9);
  EXPECT_GT(boundsOf(tree).XMax, 9);
  // The added margin is tiny, less than about a metre on the ground.
  EXPECT_NEAR(boundsOf(tree).XMax, 9, 1e-5);

  // These coordinates are outside of the range of their system, so they have no position in WGS 84.
  EXPECT_FALSE(shapeOf(addWithExtent(u"Nowhere", in(kUtm32, envelope(1e12, 1e12, 2e12, 2e12)))));

  const auto item = this->item(town);
  ASSERT_TRUE(item) << lastError();
  EXPECT_EQ(item->put_URL(BString(u"http://town")), S_OK);
  const auto info = create<IItemInfo>(CLSID_ItemInfo);
  EXPECT_EQ(info->put_Title(BString(u"Our town")), S_OK);
  EXPECT_EQ(item->putref_ItemInfo(info.get()), S_OK);
  // The update concerns the URL and the item info. The footprint must survive it, although no
  // extent was set again.
  ASSERT_EQ(edit_->UpdateItem(item.get()), S_OK) << lastError();
  EXPECT_TRUE(shapeOf(town));

  Ref<ICatalogItem> copy;
  // The stored item is read and added a second time in another folder. Footprint and item info
  // have to come along, and both are checked under the UUID of the copy.
  ASSERT_EQ(edit_->AddItem(this->item(town).get(), folder(u"Copies"), copy.out()), S_OK) << lastError();
  const Guid uuid = ask(*copy, &ICatalogItem::get_UUID);
  EXPECT_TRUE(shapeOf(uuid));
  const auto copied = ask(*this->item(uuid), &ICatalogItem::get_ItemInfo);
  ASSERT_TRUE(copied);
  EXPECT_EQ(ask(*copied, &IItemInfo::get_Title).view(), u"Our town");
}

TEST_F(CatalogTablesTest, TheVisibilityOfARelationshipIsFixed) {
  const Guid town = folder(u"Town"), park = folder(u"Park");
  ASSERT_EQ(relate(town, park), S_OK) << lastError();
  Ref<ICatalogRelationship> link;
  ASSERT_EQ(search_->GetRelationshipByEnds(kDatasetsRelatedThrough, town, park, link.out()), S_OK) << lastError();
  // Storing the relationship with its visibility unchanged is allowed, so the failure at the end
  // comes from the change and not from the update as such.
  ASSERT_EQ(edit_->UpdateRelationship(link.get()), S_OK) << lastError();
  const auto hidden = create<ICatalogRelationship>(CLSID_CatalogRelationship);
  EXPECT_EQ(hidden->put_Visible(VARIANT_FALSE), S_OK);
  EXPECT_EQ(hidden->put_Type(kDatasetsRelatedThrough), S_OK);
  EXPECT_EQ(hidden->put_OriginID(town), S_OK);
  EXPECT_EQ(hidden->put_DestID(park), S_OK);
  // With the UUID, the type and both ends of the stored relationship, the new object differs from
  // it in visibility alone.
  EXPECT_EQ(query<ICatalogRelationshipImpl>(hidden)->put_UUID(ask(*link, &ICatalogRelationship::get_UUID)), S_OK);
  EXPECT_EQ(edit_->UpdateRelationship(hidden.get()), error::ItemVisibilityFixed);
}

TEST_F(CatalogTablesTest, TruncationEmptiesTablesAndCache) {
  const Guid town = folder(u"Town");
  ASSERT_EQ(query<ICatalogDatasetSchemaCache>(catalog_)->EnableCache(), S_OK) << lastError();
  // This read brings the item into the cache. Without it, the check after the truncation would say
  // nothing about cached items.
  ASSERT_TRUE(item(town));
  ASSERT_EQ(catalog_->TruncateItemTables(), S_OK) << lastError();
  EXPECT_FALSE(item(town));
  // The helpers item and add leave the code of their last call in result_.
  EXPECT_EQ(result_, error::ItemNotFound);
  // Counts are not negative, so a sum of zero means that both tables are empty.
  EXPECT_EQ(rows(u"Test_Items") + rows(u"Test_ItemRelationships"), 0);
  EXPECT_EQ(rows(u"Test_ItemTypes"), 93);

  Ref<ICatalogItemType> type;
  // The type is read first for the same reason as the item above: TruncateTables also removes the
  // types, and a cached one must not be found afterwards.
  ASSERT_EQ(search_->GetItemType(kFolderItemType, type.out()), S_OK);
  ASSERT_EQ(catalog_->TruncateTables(), S_OK) << lastError();
  EXPECT_EQ(search_->GetItemType(kFolderItemType, type.out()), error::ItemNotFound);
  ASSERT_EQ(catalog_->PopulateBuiltinTypes(VARIANT_FALSE), S_OK) << lastError();
  // The failed search just before must not be remembered, or the type would still be missing now
  // that it is stored again.
  EXPECT_EQ(search_->GetItemType(kFolderItemType, type.out()), S_OK) << lastError();
}

TEST_F(CatalogTablesTest, OnlyVisibleItemsAreListedByObjectID) {
  const auto hidden = newItem(kTableItemType, u"Hidden");
  EXPECT_EQ(query<ICatalogItemImpl>(hidden)->put_VisibleValue(VARIANT_FALSE), S_OK);
  ASSERT_EQ(edit_->AddItem(hidden.get(), {}, Ref<ICatalogItem>().out()), S_OK) << lastError();
  const Guid trees = add(kFeatureClassItemType, u"Trees");
  ASSERT_EQ(result_, S_OK) << lastError();
  // The uncached round has to come first, because the loop turns the cache on and not off again.
  for (const bool isCached : {false, true}) {
    ASSERT_EQ(isCached ? query<ICatalogDatasetSchemaCache>(catalog_)->EnableCache() : S_OK, S_OK);
    Ref<ILongArray> ids;
    // The hidden table and the visible feature class both belong to this abstract type, so
    // visibility alone decides which one is listed.
    ASSERT_EQ(catalog_->GetVisibleObjectIDsOfType(kAbstractTableItemType, ids.out()), S_OK) << lastError();
    int32_t count = 0, id = 0;
    EXPECT_EQ(ids->get_Count(&count), S_OK);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(ids->get_Element(0, &id), S_OK);
    EXPECT_EQ(id, ask(*item(trees), &ICatalogItem::get_ObjectID));
  }
}

TEST_F(CatalogTablesTest, IsADatasetThatCannotBeCopiedOrRenamed) {
  const auto dataset = query<IDataset>(catalog_);
  EXPECT_EQ(ask(*dataset, &IDataset::get_Name).view(), u"Test");
  EXPECT_EQ(ask(*dataset, &IDataset::get_BrowseName).view(), u"Test");
  EXPECT_EQ(ask(*dataset, &IDataset::get_Type), 25);
  EXPECT_EQ(ask(*dataset, &IDataset::get_Workspace), workspace_);
  // Several of these calls answer S_FALSE, which the usual SUCCEEDED test accepts. A caller has to
  // compare with S_OK to notice that nothing was done or found.
  EXPECT_EQ(dataset->put_BrowseName(BString(u"Other")), S_FALSE);
  EXPECT_EQ(dataset->get_Category(BString().out()), S_FALSE);
  EXPECT_EQ(dataset->get_FullName(Ref<IName>().out()), E_NOTIMPL);
  EXPECT_EQ(dataset->get_Subsets(Ref<IEnumDataset>().out()), E_FAIL);
  EXPECT_EQ(dataset->Copy(nullptr, nullptr, Ref<IDataset>().out()), E_FAIL);
  EXPECT_EQ(dataset->Delete(), E_NOTIMPL);
  EXPECT_EQ(dataset->Rename(BString(u"Other")), E_NOTIMPL);

  // The tables of a workspace file have no versions.
  const auto versioned = query<IVersionedObject>(catalog_);
  Ref<IVersion> version;
  // Starts as true, so that the check below notices a call that fails without writing its result.
  VARIANT_BOOL is = VARIANT_TRUE;
  EXPECT_EQ(versioned->get_Version(version.out()), S_FALSE);
  EXPECT_EQ(versioned->get_IsRegisteredAsVersioned(&is), E_FAIL);
  EXPECT_EQ(is, VARIANT_FALSE);
  EXPECT_EQ(versioned->put_IsRegisteredAsVersioned(VARIANT_TRUE), E_FAIL);
  EXPECT_EQ(versioned->get_HasVersionState(&is), S_OK);
  EXPECT_EQ(is, VARIANT_FALSE);
}

// Objects that outlive the test would be reported as leaks.
TEST_F(CatalogTablesTest, OutlivesItsWorkspaceWithoutKeepingItOpen) {
  const Guid town = folder(u"Town");
  // The item is read while the tables are held. The hold then ends before the workspace is
  // released, so the rest of the test deals with a catalog that holds nothing.
  ASSERT_EQ(catalog_->HoldTables(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_TRUE(item(town));
  ASSERT_EQ(catalog_->HoldTables(VARIANT_FALSE), S_OK);
  // If the catalog kept the workspace open, the next reads and additions would succeed instead of
  // giving E_UNEXPECTED.
  workspace_ = nullptr;
  EXPECT_EQ(catalog_->HoldTables(VARIANT_TRUE), S_OK);  // there is nothing to hold
  EXPECT_FALSE(item(town));
  EXPECT_EQ(result_, E_UNEXPECTED);
  // The addition fails like the read before it, and gives the zero Guid instead of the UUID of a
  // new item.
  EXPECT_EQ(add(kFolderItemType, u"Park"), Guid());
  EXPECT_EQ(result_, E_UNEXPECTED);
  EXPECT_EQ(catalog_->TruncateTables(), E_UNEXPECTED);

  workspace_ = openWorkspace(folder_.file());
  // The same object works again after it is given the reopened workspace, and the item stored at
  // the start is still there.
  ASSERT_EQ(catalog_->Init(workspace_.get(), BString(u"Test")), S_OK) << lastError();
  EXPECT_TRUE(item(town));
}

}  // namespace
}  // namespace vorn::stored

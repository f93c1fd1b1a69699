// What a host does to the items of a catalog changes neither the datasets nor their metadata.
#include <gmock/gmock.h>

#include <vorn/dataset_registration.h>
#include <vorn/dataset_services.h>
#include <vorn/metadata.h>
#include <vorn/workspace_extensions.h>

#include "catalog_files/files.h"
#include "platform/values/guid_text.h"
#include "support/metadata.h"

namespace vorn::stored {
namespace {

// Edits catalog items as a host would and checks that the datasets behind them keep their listing,
// metadata and type. Each test works on a newer file of its own that holds the Roads datasets. The
// members build on one another in the order of their declaration: the folder, the workspace in it,
// the datasets, then the catalog's search and edit interfaces. The helpers change items through
// the edit interface, while the checks mostly read through the datasets and the workspace.
class HostItemsTest : public testing::Test {
 protected:
  Guid add(const Guid& type, const char16_t* name, const Guid& container = {}, const char16_t* title = nullptr) {
    const auto item = create<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(type));
    check(item->put_Name(BString(name)));
    // Folders are the one type added without the link flag; the other items stand for something
    // that is no dataset of this workspace.
    check(item->put_IsLink(flag(type != kFolderItemType)));
    if (title) check(item->putref_Documentation(documentWith(title).get()));
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), container, added.out()), S_OK) << lastError();
    return ask(*added, &ICatalogItem::get_UUID);
  }
  void move(const Guid& item, const Guid& container) {
    Ref<ICatalogRelationshipsResultPortion> found;
    // Containers are the origins of containment relationships, so the places of an item are found
    // by asking for those in which it is the destination.
    check(catalog_->GetRelationshipsOfItem(item, vornFromDestination, nullptr, found.out()));
    for (const auto& place : elementsOf(ask(*found, &ICatalogRelationshipsResultPortion::get_CatalogRelationships))) {
      const Guid type = ask(*place, &ICatalogRelationship::get_Type);
      // Other relationships can end at the item too, such as the one from a class to its
      // relationship class, and must keep their origin.
      if (type != kDatasetInFolder && type != kDatasetInFeatureDataset) continue;
      check(place->put_OriginID(container));
      // The type changes together with the origin because the new container is a folder.
      // RoadTopology, for example, goes from kDatasetInFeatureDataset under Roads to
      // kDatasetInFolder under Plans.
      check(place->put_Type(kDatasetInFolder));
      EXPECT_EQ(edit_->UpdateRelationship(place.get()), S_OK) << lastError();
    }
  }
  Guid itemOf(const Guid& type, const char16_t* name) {
    return ask(*itemNamed(workspace_, type, name), &ICatalogItem::get_UUID);
  }

  // The title goes into the XML as it stands, so it must not contain markup characters.
  static Ref<IPropertySet> documentWith(std::u16string_view title) {
    return newMetadata("<m><title>" + toUtf8(title) + "</title></m>");
  }
  // A null document gives an empty title, so an item or dataset without metadata can be compared
  // like the others.
  static std::string titleOf(const Ref<IPropertySet>& document) {
    BString title;
    if (document) check(query<IXmlPropertySet>(document)->SimpleGetProperty(BString(u"title"), title.out()));
    return toUtf8(title.view());
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(Kind::Newer, folder_.file());
  const Roads roads_{workspace_};
  const Ref<ICatalogSearch> catalog_ = catalogOf(workspace_);
  const Ref<ICatalogEdit> edit_ = query<ICatalogEdit>(catalog_);
};

TEST_F(HostItemsTest, ADatasetKeepsItsOwnMetadataBesideALinkWithItsName) {
  // The link exists before the table and shares its name and type, so a search by these two alone
  // could return the wrong item.
  const Guid link = add(kTableItemType, u"Trees", add(kFolderItemType, u"Other towns"), u"Theirs");
  const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID)});
  const auto trees = newTable(workspace_, u"Trees", fields);
  // This metadata object comes from the dataset's name object and not from the open table; the
  // reading after the rename goes through the table.
  const auto metadata = query<IMetadata>(ask(*query<IDataset>(trees), &IDataset::get_FullName));
  EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), "");
  // The second round starts after the host has renamed the item to All trees, so storing the newer
  // title has to find the item without relying on its name.
  for (const char* title : {"Ours", "Ours, newer"}) {
    ASSERT_EQ(metadata->SetMetadata(documentWith(toUtf16(title)).get()), S_OK) << lastError();
    EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), title);
    Ref<ICatalogItem> item;
    check(catalog_->GetItem(ask(*query<IDatasetRegistration>(trees), &IDatasetRegistration::get_ItemUUID), item.out()));
    check(item->put_Name(BString(u"All trees")));
    ASSERT_EQ(edit_->UpdateItem(item.get()), S_OK) << lastError();
    EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), title);
  }
  check(query<IDataset>(trees)->Rename(BString(u"Forest")));
  EXPECT_EQ(titleOf(ask(*query<IMetadata>(trees), &IMetadata::GetMetadata)), "Ours, newer");
  Ref<ICatalogItem> theirs;
  check(catalog_->GetItem(link, theirs.out()));
  EXPECT_EQ(titleOf(ask(*theirs, &ICatalogItem::get_Documentation)), "Theirs");
}

TEST_F(HostItemsTest, ADocumentThatWasOnlyReadDoesNotReplaceANewerOne) {
  const auto metadata = query<IMetadata>(roads_.streets);
  check(metadata->SetMetadata(newMetadata("<?xml version='1.0'?><m><title>Old</title></m>").get()));
  Ref<ICatalogItem> item;
  check(catalog_->GetItem(ask(*query<IDatasetRegistration>(roads_.streets), &IDatasetRegistration::get_ItemUUID),
                          item.out()));
  // The item object now holds the old document. The update below must store the changed URL
  // without writing that document over the newer one.
  EXPECT_EQ(titleOf(ask(*item, &ICatalogItem::get_Documentation)), "Old");
  check(metadata->SetMetadata(documentWith(u"New").get()));
  check(item->put_URL(BString(u"https://example.org")));
  ASSERT_EQ(edit_->UpdateItem(item.get()), S_OK) << lastError();
  EXPECT_EQ(titleOf(ask(*metadata, &IMetadata::GetMetadata)), "New");
}

TEST_F(HostItemsTest, TheWorkspaceListsItsDatasets) {
  newRelationshipClass(nullptr, u"Detours", query<IObjectClass>(roads_.streets).get(),
                       query<IObjectClass>(roads_.streets).get());
  // Detours lies outside the feature dataset, so it comes after the outline of Roads and is the
  // second name at the top level.
  const std::string expected = std::string(kRoadsOutline) + " Detours";
  const auto expectAll = [&](const char* after) {
    EXPECT_EQ(outline(datasetsOf(workspace_)), expected) << after;
    std::vector<std::string> names;
    for (const auto& name : namesOf(workspace_)) names.push_back(nameOf(name));
    EXPECT_THAT(names, testing::ElementsAre("Roads", "Detours")) << after;
    EXPECT_EQ(contentsOf(namesOf(workspace_, vornDTFeatureDataset).at(0)).size(), 5u) << after;

    Ref<IWorkspaceExtension> topologies;
    // The private classes of a topology are not in the ordinary listing, so they are asked for
    // through the extension for topologies.
    check(query<IWorkspaceExtensionManager>(workspace_)->GetExtensionForType(vornDTTopology, 0, topologies.out()));
    Ref<IEnumBSTR> tables;
    ASSERT_EQ(topologies->GetPrivateDatasetNames(vornDTFeatureClass, tables.out()), S_OK) << after << lastError();
    EXPECT_EQ(itemsOf(tables).size(), 4u) << after;
  };
  // The first call checks the untouched file, so that a later failure can be put down to the edit
  // named in its message.
  expectAll("nothing");
  const Guid plans = add(kFolderItemType, u"Plans");
  // Each type gets one link at the top level and one in Plans that has the name of the real
  // feature dataset. None of these eight may appear as a dataset.
  for (const Guid& type : {kRelationshipClassItemType, kFeatureDatasetItemType, kTopologyItemType, kTableItemType}) {
    add(type, u"Elsewhere");
    add(type, u"Roads", plans);
  }
  expectAll("adding links");
  move(itemOf(kRelationshipClassItemType, u"Detours"), plans);
  move(itemOf(kTopologyItemType, u"RoadTopology"), plans);
  expectAll("moving items");
  // Without a condition this overwrites the definition of every item, so the listings can only
  // pass if they do not depend on that column.
  runAsOtherTool(folder_.file(), "UPDATE GDB_Items SET Definition = x'3C61'");
  expectAll("damaging the definitions");
  // This comes last because the earlier steps look these items up by name. The relationship
  // classes themselves must still be listed.
  for (const char16_t* name : {u"Detours", u"StreetJunctions"})
    check(edit_->DeleteItem(itemOf(kRelationshipClassItemType, name)));
  expectAll("deleting items");
}

TEST_F(HostItemsTest, ADatasetKeepsTheTypeThatAHostHasGivenIt) {
  const Guid kMainRoads{"11111111-1111-1111-1111-111111111121"}, kMotorways{"11111111-1111-1111-1111-111111111122"};
  const auto types = query<ICatalogItemTypesAdmin>(catalog_);
  Ref<ICatalogItemType> type;
  check(types->AddItemType(BString(u"Main roads"), kMainRoads, kFeatureClassItemType, type.out()));
  // The types form a chain: Motorways below Main roads below the feature class type.
  check(types->AddItemType(BString(u"Motorways"), kMotorways, kMainRoads, type.out()));
  const std::string listed = outline(datasetsOf(workspace_));
  const auto retype = [&](const Guid& wanted) {
    // The search by kFeatureClassItemType also finds items whose type lies below it, which is how
    // Streets is found again as a motorway.
    const auto streets = itemNamed(workspace_, kFeatureClassItemType, u"Streets");
    check(streets->put_Type(wanted));
    ASSERT_EQ(edit_->UpdateItem(streets.get()), S_OK) << lastError();
  };
  const auto expectType = [&](const Guid& wanted, const char16_t* field) {
    // Adding a field makes the workspace write the item of Streets again, which is the moment when
    // the host's type could be lost. Each call needs a new field name.
    check(roads_.streets->AddField(newField(field, vornFieldTypeInteger).get()));
    EXPECT_EQ(ask(*itemNamed(workspace_, kFeatureClassItemType, u"Streets"), &ICatalogItem::get_Type), wanted);
    EXPECT_EQ(outline(datasetsOf(workspace_)), listed);
  };
  retype(kMotorways);
  expectType(kMotorways, u"Lanes");
  // The item moves up to Main roads with the deletion, and the next schema change must keep that
  // type as well.
  check(types->DeleteItemType(kMotorways));
  expectType(kMainRoads, u"Tolls");
  // A folder type is not below the feature class type, so the next schema change puts the item
  // back to kFeatureClassItemType instead of keeping it.
  retype(kFolderItemType);
  check(roads_.streets->AddField(newField(u"Bridges", vornFieldTypeInteger).get()));
  expectType(kFeatureClassItemType, u"Tunnels");
}

// A client that has enabled the catalog's cache changes a dataset whose item another client has changed meanwhile.
TEST_F(HostItemsTest, ASchemaChangeKeepsWhatAnotherClientHasStored) {
  constexpr Guid kMainRoads{"11111111-1111-1111-1111-111111111121"};
  const auto caching = openWorkspace(folder_.file(), CLSID_ServerWorkspaceFactory);
  const auto cached = catalogOf(caching);
  check(query<ICatalogDatasetSchemaCache>(cached)->EnableCache());
  const auto cachedType = [&](const Guid& item) {
    Ref<ICatalogItem> found;
    check(cached->GetItem(item, found.out()));
    return ask(*found, &ICatalogItem::get_Type);
  };
  const auto streets = openTable(caching, u"Streets");
  const Guid uuid = itemOf(kFeatureClassItemType, u"Streets");
  // Reading the item here puts its old type into the cache before the other client changes it.
  ASSERT_EQ(cachedType(uuid), kFeatureClassItemType);

  check(query<ICatalogItemTypesAdmin>(catalog_)->AddItemType(BString(u"Main roads"), kMainRoads, kFeatureClassItemType,
                                                             Ref<ICatalogItemType>().out()));
  const auto changed = itemNamed(workspace_, kFeatureClassItemType, u"Streets");
  check(changed->put_Type(kMainRoads));
  check(changed->put_URL(BString(u"roads/main")));
  check(edit_->UpdateItem(changed.get()));
  const auto expectChanged = [&](const char* after) {
    const auto item = itemNamed(workspace_, kMainRoads, u"Streets");
    ASSERT_TRUE(item) << after;
    EXPECT_EQ(ask(*item, &ICatalogItem::get_UUID), uuid) << after;
    EXPECT_EQ(ask(*item, &ICatalogItem::get_URL).view(), u"roads/main") << after;
  };
  ASSERT_EQ(cachedType(uuid), kFeatureClassItemType) << "the cache is not refreshed by itself";
  // The caching client still sees the old type, so it has to start from the stored item here.
  // Writing its cached copy would undo both the type and the URL.
  check(streets->AddField(newField(u"Lanes", vornFieldTypeInteger).get()));
  expectChanged("a schema change");
  EXPECT_EQ(cachedType(uuid), kMainRoads) << "the cache contains what its own client has written";

  const auto transactions = query<ITransactions>(caching);
  // The URL goes to another value and back, so the item has been stored twice more but ends with
  // what expectChanged looks for.
  check(changed->put_URL(BString(u"roads")));
  check(edit_->UpdateItem(changed.get()));
  check(changed->put_URL(BString(u"roads/main")));
  check(edit_->UpdateItem(changed.get()));
  check(transactions->StartTransaction());
  check(streets->AddField(newField(u"Tolls", vornFieldTypeInteger).get()));
  check(transactions->CommitTransaction());
  expectChanged("a transaction");

  // The other client deletes the item while the caching one has already seen it, and the next
  // field has to create it anew.
  check(edit_->DeleteItem(uuid));
  check(streets->AddField(newField(u"Bridges", vornFieldTypeInteger).get()));
  EXPECT_TRUE(itemNamed(workspace_, kFeatureClassItemType, u"Streets")) << "a deleted item is restored";
}

}  // namespace
}  // namespace vorn::stored

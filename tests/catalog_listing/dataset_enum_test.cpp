// The enumerator of the datasets that a workspace's catalog lists.
#include <vorn/catalog_datasets.h>
#include <vorn/catalog_internals.h>
#include <vorn/class_ids.h>
#include <vorn/dataset_enumerators.h>

#include "catalog_files/files.h"
#include "platform/values/guid_text.h"
#include "topology/city.h"

namespace vorn {
namespace {

using testing::ElementsAreArray;
using testing::UnorderedElementsAreArray;

// These tests build a small city workspace, add datasets to it, and compare the names that the
// catalog's dataset enumerator returns with fixed lists of expected names. A test makes an
// enumerator with newEnum, initializes it for a parent object or for a container given by name,
// and then queries it for the enumerator interface that fits that initialization. The fixture's
// names and infos wrap these two routes. The constructor adds datasets that the catalog treats
// differently: listed, hidden, and without an item. Most comparisons ignore order, so the few
// places where order counts check it separately.
Ref<ICatalogDatasetEnumImpl> newEnum() { return create<ICatalogDatasetEnumImpl>(CLSID_CatalogDatasetEnum); }

class DatasetEnum : public City {
 protected:
  // Notes and Secrets get catalog items, whereas Loose is made with plain SQL and so has no item.
  // Secrets is hidden last, because hide looks up an item that newTable must first have created.
  DatasetEnum() : City([](const std::string& path) { return stored::newWorkspaceOf(stored::Kind::Newer, path); }) {
    using namespace stored;
    const auto fields =
        newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString, 20)});
    newTable(workspace_, u"Notes", fields);
    newTable(workspace_, u"Secrets", fields);
    newAttributedClass(u"Bridges");
    execute(u"CREATE TABLE Loose (Value INTEGER)");
    hide(u"Secrets");
  }

  // The relationship class joins Streets to Rivers through two foreign key fields, Street and
  // River, with OBJECTID as the key on both sides. Both classes must already exist in the
  // workspace. ASSERT_EQ needs a function that returns void, and it leaves just this helper on
  // failure, so the caller goes on.
  void newAttributedClass(const char16_t* name) const {
    const auto open = [&](const char16_t* table) { return query<IObjectClass>(stored::openTable(workspace_, table)); };
    const auto origin = open(u"Streets"), destination = open(u"Rivers");
    const BString called(name), key(u"OBJECTID"), first(u"Street"), second(u"River");
    const RelationshipClassDefinition definition{.name = called,
                                                 .origin = origin.get(),
                                                 .destination = destination.get(),
                                                 .originPrimaryKey = key,
                                                 .originForeignKey = first,
                                                 .cardinality = 3,
                                                 .destinationPrimaryKey = key,
                                                 .destinationForeignKey = second};
    Ref<IRelationshipClass> created;
    ASSERT_EQ(
        query<IWorkspaceDatasetCreation>(workspace_)->CreateRelationshipClass(nullptr, &definition, created.out()),
        S_OK)
        << stored::lastError();
  }
  // Setting the value changes the item object in memory, and UpdateItem is what hands the change
  // to the catalog. Without that second step Secrets would still be listed.
  void hide(const char16_t* table) const {
    const auto item = stored::itemNamed(workspace_, kTableItemType, table);
    check(query<ICatalogItemImpl>(item)->put_VisibleValue(VARIANT_FALSE));
    ASSERT_EQ(query<ICatalogEdit>(stored::catalogOf(workspace_))->UpdateItem(item.get()), S_OK) << stored::lastError();
  }

  // VARIANT_TRUE asks for names, so the list answers IEnumDatasetName; with VARIANT_FALSE it would
  // give opened datasets and this query would return null. An empty parent stands for the top
  // level of the workspace.
  Ref<IEnumDatasetName> names(const Ref<IUnknown>& parent = {}) const {
    const auto list = newEnum();
    EXPECT_EQ(list->Initialize(workspace_.get(), VARIANT_TRUE, parent.get()), S_OK) << stored::lastError();
    return query<IEnumDatasetName>(list);
  }
  Ref<IDataset> featureDataset(const char16_t* name) const {
    Ref<IFeatureDataset> opened;
    check(query<IWorkspaceOpen>(workspace_)->OpenFeatureDataset(BString(name), opened.out()));
    return query<IDataset>(opened);
  }
  // The container is given by its name here, not as an object. An empty name means the top level
  // and a star means the contents of all containers as well.
  Ref<IEnumItemInfo> infos(const char16_t* container) const {
    const auto list = newEnum();
    EXPECT_EQ(list->InitializeForItemInfos(workspace_.get(), 0, BString(container)), S_OK) << stored::lastError();
    return query<IEnumItemInfo>(list);
  }
};

// Secrets is missing because it is hidden, while Loose is present although it has no item. Tests
// that add or remove datasets start from a copy of this list.
const Strings kTopLevel = {"Roads", "Water", "Crossings", "Bridges", "Notes", "Loose"};
const Strings kInRoads = {"Streets", "Lanes",   "Signs",       "Surface",    "Signage",
                          "Traffic", "Transit", "StreetLanes", "StreetSigns"};
const Strings kInWater = {"Rivers", "Pipes", "Shores", "Flow", "RiverPipes"};

TEST_F(DatasetEnum, ListsEachDatasetInItsContainerOnce) {
  const Strings top = namesIn(names());
  EXPECT_THAT(top, UnorderedElementsAreArray(kTopLevel));
  // The comparison above ignores order, so this line alone fixes the place of Loose.
  EXPECT_EQ(top.back(), "Loose") << "tables without an item come last";
  const auto roads = featureDataset(u"Roads");
  EXPECT_THAT(namesIn(names(roads)), UnorderedElementsAreArray(kInRoads));
  // The parent may also be a name.
  const auto water = query<IDatasetName>(ask(*featureDataset(u"Water"), &IDataset::get_FullName));
  EXPECT_THAT(namesIn(names(water)), UnorderedElementsAreArray(kInWater));
  // A feature dataset name offers its own list of contents, which must agree with the
  // enumerator's.
  EXPECT_THAT(namesIn(ask(*water, &IDatasetName::get_SubsetNames)), UnorderedElementsAreArray(kInWater));
}

TEST_F(DatasetEnum, AStarIncludesTheContentsOfAllContainers) {
  // The expected list has 6 top-level names, 9 from Roads and 5 from Water, 20 in total. The
  // matcher counts duplicates, so a dataset reported both at the top and in its container would
  // fail the test.
  Strings all = kTopLevel;
  all.insert(all.end(), kInRoads.begin(), kInRoads.end());
  all.insert(all.end(), kInWater.begin(), kInWater.end());
  EXPECT_THAT(namesIn(infos(u"*")), UnorderedElementsAreArray(all));
  EXPECT_THAT(namesIn(infos(u"")), UnorderedElementsAreArray(kTopLevel));
  // The container is stored as Water, so this also shows that letter case does not matter in the
  // lookup.
  EXPECT_THAT(namesIn(infos(u"water")), UnorderedElementsAreArray(kInWater));
}

// The capital of the dotless i is "I", so the workspace does not find these datasets by their names in upper case.
TEST_F(DatasetEnum, ListsNamesWithADotlessI) {
  using namespace stored;
  const auto borders = newFeatureDataset(workspace_, u"Sınırlar");
  // The class must exist before the topology that takes part in it, and both go into the new
  // feature dataset, so neither may show up at the top level.
  const auto border = newClassIn(borders, u"Sınır", vornGeometryPolyline);
  newTopology(borders, u"SınırTopo", {border.get()});
  newAttributedClass(u"Yapılar");
  newTable(workspace_, u"Kayıt",
           newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString, 20)}));

  Strings top = kTopLevel;
  for (const char16_t* name : {u"Sınırlar", u"Yapılar", u"Kayıt"}) top.push_back(toUtf8(name));
  const Strings inside{toUtf8(u"Sınır"), toUtf8(u"SınırTopo")};
  EXPECT_THAT(namesIn(names()), UnorderedElementsAreArray(top));
  EXPECT_THAT(namesIn(names(borders)), UnorderedElementsAreArray(inside));
  EXPECT_THAT(namesIn(infos(u"")), UnorderedElementsAreArray(top));
  EXPECT_THAT(namesIn(infos(u"Sınırlar")), UnorderedElementsAreArray(inside));

  // Relationship classes have a separate enumerator, made by a factory. It must find the name with
  // the dotless i as well.
  const auto listings = create<IRelationshipClassEnumFactoryImpl>(CLSID_RelationshipClassEnumFactoryImpl);
  Ref<IEnumDataset> classes;
  ASSERT_EQ(listings->CreateDatasetEnumForWorkspace(workspace_.get(), nullptr, VARIANT_TRUE, classes.out()), S_OK);
  EXPECT_THAT(namesIn(classes), testing::Contains(toUtf8(u"Yapılar")));
}

// A host may move the items of datasets into folders.
TEST_F(DatasetEnum, ListsWhatIsInFolders) {
  using namespace stored;
  const auto catalog = catalogOf(workspace_);
  const auto edit = query<ICatalogEdit>(catalog);
  // Everything but a folder is added as a link. The UUID is read from the item that was passed in,
  // after AddItem has run.
  const auto add = [&](const Guid& type, const char16_t* name, const Guid& container) {
    const auto item = create<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(type));
    check(item->put_Name(BString(name)));
    check(item->put_IsLink(flag(type != kFolderItemType)));
    EXPECT_EQ(edit->AddItem(item.get(), container, Ref<ICatalogItem>().out()), S_OK) << lastError();
    return ask(*item, &ICatalogItem::get_UUID);
  };
  const Guid plans = add(kFolderItemType, u"Plans", {});
  // The relationship that places the item in the root folder gets Plans as its new origin. This
  // moves the item without deleting it, and the enumerator must still report it at the top level.
  for (const auto& [type, name] : {std::pair{kTableItemType, u"Notes"},
                                   {kRelationshipClassItemType, u"Crossings"},
                                   {kFeatureDatasetItemType, u"Water"}}) {
    Ref<ICatalogRelationship> place;
    check(catalog->GetRelationshipByEnds(
        kDatasetInFolder, ask(*ask(*catalog, &ICatalogSearch::GetRootFolder), &ICatalogItem::get_UUID),
        ask(*itemNamed(workspace_, type, name), &ICatalogItem::get_UUID), place.out()));
    check(place->put_OriginID(plans));
    EXPECT_EQ(edit->UpdateRelationship(place.get()), S_OK) << lastError();
  }
  EXPECT_THAT(namesIn(names()), UnorderedElementsAreArray(kTopLevel));

  // The links describe datasets elsewhere.
  const Guid others = add(kFolderItemType, u"Others", {});
  // If links counted as datasets, Notes and Water would appear twice and Streets would appear at
  // the top level, giving 9 names instead of 6.
  for (const auto& [type, name] :
       {std::pair{kTableItemType, u"Notes"}, {kFeatureClassItemType, u"Streets"}, {kFeatureDatasetItemType, u"Water"}})
    add(type, name, others);
  EXPECT_THAT(namesIn(names()), UnorderedElementsAreArray(kTopLevel));
  const auto water = query<IDatasetName>(ask(*featureDataset(u"Water"), &IDataset::get_FullName));
  // A link named Water now exists beside the real item, and the contents must still come from the
  // real one.
  EXPECT_THAT(namesIn(ask(*water, &IDatasetName::get_SubsetNames)), UnorderedElementsAreArray(kInWater));
}

TEST_F(DatasetEnum, ListsDatasetsWhoseTypeAHostHasRefined) {
  using namespace stored;
  const auto catalog = catalogOf(workspace_);
  for (const auto& [type, name] : {std::pair{kTableItemType, u"Notes"},
                                   {kFeatureClassItemType, u"Streets"},
                                   {kRelationshipClassItemType, u"Bridges"},
                                   {kFeatureDatasetItemType, u"Water"}}) {
    // A fresh type is registered beneath the built-in one and then given to the item. The item has
    // to be looked up before put_Type, while it still has the built-in type.
    Guid subtype;
    check(CoCreateGuid(&subtype));
    check(query<ICatalogItemTypesAdmin>(catalog)->AddItemType(BString(name), subtype, type,
                                                              Ref<ICatalogItemType>().out()));
    const auto item = itemNamed(workspace_, type, name);
    check(item->put_Type(subtype));
    ASSERT_EQ(query<ICatalogEdit>(catalog)->UpdateItem(item.get()), S_OK) << lastError();
  }
  EXPECT_THAT(namesIn(names()), UnorderedElementsAreArray(kTopLevel));
  EXPECT_THAT(namesIn(names(featureDataset(u"Roads"))), UnorderedElementsAreArray(kInRoads));
  EXPECT_THAT(namesIn(infos(u"water")), UnorderedElementsAreArray(kInWater));
}

TEST_F(DatasetEnum, OpensDatasetsAndLeavesOutThoseThatAreGone) {
  const auto list = newEnum();
  ASSERT_EQ(list->Initialize(workspace_.get(), VARIANT_FALSE, nullptr), S_OK) << stored::lastError();
  EXPECT_EQ(query<IEnumDatasetName>(list), nullptr);
  // Notes is deleted after the list was initialized but before it is read. The list must pass over
  // it and go on to the other datasets, not fail or stop there.
  ASSERT_EQ(query<IDataset>(stored::openTable(workspace_, u"Notes"))->Delete(), S_OK) << stored::lastError();
  Strings left = kTopLevel;
  std::erase(left, "Notes");
  EXPECT_THAT(namesIn(query<IEnumDataset>(list)), UnorderedElementsAreArray(left));
}

TEST_F(DatasetEnum, ResetReplaysWhatWasReturned) {
  const auto list = names();
  ASSERT_EQ(list->Reset(), S_OK);  // nothing was returned yet, so nothing changes
  Strings first;
  // Three of the six names are taken. After Reset the list returns those three in the same order
  // and then ends, without going on to the other three. The second round shows that a replay can
  // itself be replayed.
  for (int i = 0; i < 3; ++i) first.push_back(nameOf(ask(*list, &IEnumDatasetName::Next)));
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(list->Reset(), S_OK);
    EXPECT_THAT(namesIn(list), ElementsAreArray(first));
  }
}

TEST_F(DatasetEnum, IsInitializedOnceAndOnlyForAContainerThatExists) {
  const auto list = newEnum();
  EXPECT_EQ(list->Initialize(nullptr, VARIANT_TRUE, nullptr), E_POINTER);
  // The parent here is an object that is neither a dataset nor a dataset name.
  EXPECT_EQ(list->Initialize(workspace_.get(), VARIANT_TRUE, newEnum().get()), E_UNEXPECTED);
  // The quotes are part of the name. Read as part of a condition, the text would match items
  // instead of none.
  EXPECT_EQ(list->InitializeForItemInfos(workspace_.get(), 0, BString(u"Nowhere' OR '1'='1")), error::ItemNotFound);
  // The three failed calls above must not use up the single initialization, so this one still
  // succeeds. The next one is refused, and the list keeps the contents from this call.
  ASSERT_EQ(list->Initialize(workspace_.get(), VARIANT_TRUE, nullptr), S_OK);
  EXPECT_EQ(list->InitializeForItemInfos(workspace_.get(), 0, nullptr), E_UNEXPECTED);
  EXPECT_THAT(namesIn(query<IEnumDatasetName>(list)), UnorderedElementsAreArray(kTopLevel));
}

}  // namespace
}  // namespace vorn

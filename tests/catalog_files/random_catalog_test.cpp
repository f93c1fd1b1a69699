// A host organizes the datasets of a workspace: it adds, renames, moves, relates and deletes datasets, folders and
// items of its own. After each step, every item is found by its name, its physical name, its path and its location.
#include <map>
#include <random>
#include <set>

#include <vorn/data_elements.h>
#include <vorn/dataset_services.h>
#include <vorn/item_info.h>
#include <vorn/metadata.h>

#include "catalog_cache/cached_catalog.h"
#include "catalog_files/files.h"
#include "platform/values/guid_text.h"
#include "spatial/classes.h"
#include "support/metadata.h"

namespace vorn::stored {
namespace {

// Runs random steps on a workspace and its catalog while entries_, a map in memory, records what
// the catalog should then hold. A step picks existing entries, calls the library and brings the
// model into line with the result. expectEverythingFound() then looks up each entry in several
// ways and compares. Items of datasets come into being through the workspace, whereas folders and
// sketches are added through edit_. The steps share one seeded generator, so adding, removing or
// reordering a pick() call changes the steps that follow.
constexpr Guid kSketch{"3C1E7F0A-5B0D-4E0C-9D57-9E2B6F1A4C33"};  // a type of the host, below Dataset

// Expected state of one item; its UUID is the key in entries_. Only the direct container is
// stored, so a renamed or moved container needs no change to the entries below it.
struct Entry {
  Guid type, container;  // a zero container is the root folder
  std::u16string name;
  double x = 0;  // where the only feature of a feature class is
};

class RandomCatalogTest : public testing::TestWithParam<std::tuple<bool, unsigned>> {
 protected:
  using Entries = std::map<Guid, Entry>;

  // Returns 0 to count - 1, so pick(2) is a coin toss. count must be at least 1: with 0 the upper
  // bound would be -1, below the lower one, which the distribution does not allow.
  int pick(size_t count) { return std::uniform_int_distribution(0, static_cast<int>(count) - 1)(random_); }
  // Sketches do not count here, although their type is registered below Dataset: they are renamed
  // and deleted through edit_, not by opening a dataset.
  static bool isDataset(const Entry& entry) {
    return entry.type == kFeatureDatasetItemType || entry.type == kFeatureClassItemType;
  }
  static bool isContainer(const Entry& entry) {
    return entry.type == kFolderItemType || entry.type == kFeatureDatasetItemType;
  }
  // Returns a zero id if no entry meets the condition.
  template <class Condition>
  Guid any(Condition&& condition) {
    // Collecting the matches first gives each the same chance. They stand in the order of their
    // ids, so the same draw can pick another entry if the ids differ. Without a match, nothing is
    // drawn.
    std::vector<Guid> found;
    for (const auto& [uuid, entry] : entries_)
      if (condition(entry)) found.push_back(uuid);
    return found.empty() ? Guid{} : found[pick(found.size())];
  }
  // Three times in four this asks for a container among the entries. Otherwise, or while there is
  // none, the zero id stands for the root.
  Guid anyContainer() { return pick(4) ? any(isContainer) : Guid{}; }
  // Climbs from the item towards the root. An item is within itself, which remove() needs to drop
  // the deleted entry, and moveItem() to expect a refusal for a folder that would move into
  // itself. at() throws for a parent that is missing, so an entry must not outlive its container
  // in entries_.
  bool isWithin(Guid item, const Guid& container) const {
    while (item != container && item != Guid{}) item = entries_.at(item).container;
    return item == container;
  }
  // Builds the path from the root down on each call. Town2 in the feature dataset Town1 gives
  // \Town1\Town2.
  std::u16string pathOf(const Guid& uuid) const {
    const Entry& entry = entries_.at(uuid);
    return (entry.container == Guid{} ? u"" : pathOf(entry.container)) + u'\\' + entry.name;
  }
  // count_ only rises, so no name occurs twice, whatever its start. The searches by name rely on
  // this, as they expect exactly one id.
  std::u16string newName(std::u16string_view start) {
    return std::u16string(start) + toUtf16(std::to_string(++count_));
  }

  // --- Datasets --------------------------------------------------------------------------------------

  Ref<IDataset> datasetOf(const Entry& entry) {
    // Both branches open by the name in the entry, so a caller that renames must update the entry
    // afterwards, not before.
    if (entry.type == kFeatureClassItemType) return query<IDataset>(openTable(workspace_, entry.name.c_str()));
    Ref<IFeatureDataset> dataset;
    EXPECT_EQ(query<IWorkspaceOpen>(workspace_)->OpenFeatureDataset(BString(entry.name), dataset.out()), S_OK);
    return query<IDataset>(dataset);
  }
  // Makes a feature dataset in the root if there is none yet, and otherwise one time in three. In
  // the other cases it makes a feature class with one point inside an existing feature dataset.
  void createDataset() {
    Entry entry{.type = kFeatureDatasetItemType, .name = newName(u"Town")};
    entry.container = any([](const Entry& each) { return each.type == kFeatureDatasetItemType; });
    if (entry.container == Guid{} || pick(3) == 0) {
      newFeatureDataset(workspace_, entry.name.c_str(), reference(kUtm32));
      entry.container = {};
    } else {
      entry.type = kFeatureClassItemType;
      // newName() has just raised count_, so each feature class gets a place of its own: with
      // count_ at 3, x is 400300. Places are at least 100 apart, more than the 20 to each side
      // that the spatial search covers.
      entry.x = 400000 + 100 * count_;
      const auto town = query<IFeatureDataset>(datasetOf(entries_.at(entry.container)));
      insert(query<ITable>(newClassIn(town, entry.name.c_str(), vornGeometryPoint)), {{}, point(entry.x, 10)});
    }
    // Creating the dataset should have created its item too. The model needs the UUID from there
    // as its key.
    const auto item = itemNamed(workspace_, entry.type, entry.name.c_str());
    ASSERT_TRUE(item);
    entries_[ask(*item, &ICatalogItem::get_UUID)] = entry;
  }
  void renameDataset() {
    const Guid uuid = any(isDataset);
    if (uuid == Guid{}) return;
    Entry& entry = entries_.at(uuid);
    const std::u16string name = newName(u"City");
    ASSERT_EQ(datasetOf(entry)->Rename(BString(name)), S_OK) << lastError();
    entry.name = name;
  }

  // Stores metadata, from which the workspace derives the dataset's item information.
  void documentDataset() {
    const Guid uuid = any(isDataset);
    if (uuid == Guid{}) return;
    // The model stays as it is. From now on the item may have item information, whose name and
    // path expectEverythingFound() compares, also after later renames and moves.
    const auto name = query<IMetadata>(ask(*datasetOf(entries_.at(uuid)), &IDataset::get_FullName));
    ASSERT_EQ(name->SetMetadata(newMetadata("<metadata><dataIdInfo/></metadata>").get()), S_OK) << lastError();
  }

  // --- Items -----------------------------------------------------------------------------------------

  void describe(const Ref<ICatalogItem>& item, const std::u16string& path) {
    // The definition and the information repeat the item's name and path. Filling them in lets
    // later checks show whether these copies follow when the item or a container above it is
    // renamed or moved. The item must have its name already.
    const auto definition = create<IDataElement>(CLSID_HistoricalMarkerDataElement);
    check(definition->put_Name(ask(*item, &ICatalogItem::get_Name)));
    check(definition->put_CatalogPath(BString(path)));
    check(item->putref_DataElement(definition.get()));
    const auto info = create<IItemInfo>(CLSID_ItemInfo);
    check(info->put_Name(ask(*item, &ICatalogItem::get_Name)));
    check(item->putref_ItemInfo(info.get()));
  }
  void addItem() {
    Entry entry{.type = pick(2) ? kFolderItemType : kSketch, .container = anyContainer()};
    // Folders are not put into feature datasets, so the item becomes a sketch there.
    if (entry.container != Guid{} && entries_.at(entry.container).type == kFeatureDatasetItemType) entry.type = kSketch;
    // An apostrophe ends a string in SQL, a percent sign is a wildcard of LIKE, and ü lies outside
    // ASCII. The searches must take all of them literally.
    entry.name = newName(pick(2) ? u"Müller's " : u"50% of 2024/");
    const auto item = create<ICatalogItem>(CLSID_CatalogItem);
    check(item->put_Type(entry.type));
    // The backslash separates the parts of a path, so a name that contains one has to be refused.
    // The same object is then used again with a valid name.
    check(item->put_Name(BString(entry.name + u"\\a")));
    Ref<ICatalogItem> added;
    EXPECT_EQ(edit_->AddItem(item.get(), entry.container, added.out()), error::InvalidName);
    check(item->put_Name(BString(entry.name)));
    if (pick(2)) describe(item, (entry.container == Guid{} ? u"" : pathOf(entry.container)) + u'\\' + entry.name);
    ASSERT_EQ(edit_->AddItem(item.get(), entry.container, added.out()), S_OK) << lastError();
    // AddItem() has to complete the object that was passed in as well, so both objects must agree.
    for (auto get : {&ICatalogItem::get_Name, &ICatalogItem::get_PhysicalName, &ICatalogItem::get_Path})
      EXPECT_EQ(ask(*item, get).str(), ask(*added, get).str());
    const Guid uuid = ask(*added, &ICatalogItem::get_UUID);
    entries_[uuid] = entry;
    held_[uuid] = item;
  }
  // Uses an object that was read just now, or one that is held since the item was added.
  void renameItem() {
    const Guid uuid = any([](const Entry& entry) { return !isDataset(entry); });
    if (uuid == Guid{}) return;
    // The fields decide what the found object carries: with UUID alone, neither name nor path was
    // requested. The update must lead to the same path in each case.
    constexpr const char16_t* kFields[] = {u"*", u"UUID,Name", u"UUID", u"UUID,PhysicalName", u"UUID,Name,Path"};
    Ref<ICatalogItemsResultPortion> found;
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    check(filter->put_SubFields(BString(kFields[pick(std::size(kFields))])));
    check(filter->put_WhereClause(BString(u"UUID = '" + FormatGuidString(uuid) + u"'")));
    ASSERT_EQ(search_->SearchItems(filter.get(), nullptr, found.out()), S_OK) << lastError();
    // A held object may still carry the path from before a move or a renamed container. Entries
    // that are not datasets all come from addItem(), so held_ has an object for each.
    const auto item = pick(2) ? itemsIn(found).at(0) : held_.at(uuid);
    entries_.at(uuid).name = newName(u"Renamed ");
    check(item->put_Name(BString(entries_.at(uuid).name)));
    ASSERT_EQ(edit_->UpdateItem(item.get()), S_OK) << lastError();
    EXPECT_EQ(ask(*item, &ICatalogItem::get_Path).str(), pathOf(uuid));
  }
  void moveItem() {
    // Leaves out feature classes inside a feature dataset. The container is looked up only for
    // feature classes, which createDataset() never puts in the root, so at() does not get the zero
    // id.
    const Guid uuid = any([&](const Entry& entry) {
      return entry.type != kFeatureClassItemType || entries_.at(entry.container).type != kFeatureDatasetItemType;
    });
    // The target may be the moved folder itself or lie below it; the refusal is then part of the
    // test.
    const Guid target = any([](const Entry& entry) { return entry.type == kFolderItemType; });
    if (uuid == Guid{} || target == Guid{}) return;
    Ref<ICatalogRelationshipsResultPortion> portion;
    ASSERT_EQ(search_->GetRelationshipsOfItem(uuid, vornFromDestination, nullptr, portion.out()), S_OK);
    for (const auto& each : elementsOf(ask(*portion, &ICatalogRelationshipsResultPortion::get_CatalogRelationships))) {
      Ref<ICatalogRelationshipType> type;
      check(search_->GetRelationshipType(ask(*each, &ICatalogRelationship::get_Type), type.out()));
      // Links made by relate() also end at this item and must stay as they are. Only the
      // containment relationship gets a new origin, which is what moves the item.
      if (!ask(*type, &ICatalogRelationshipType::get_IsContainment)) continue;
      check(each->put_OriginID(target));
      check(each->put_Type(entries_.at(uuid).type == kFolderItemType ? kFolderInFolder : kDatasetInFolder));
      const HRESULT result = edit_->UpdateRelationship(each.get());
      // The order of the cases matters. Moving folder A into B, which lies in A, gives
      // E_INVALIDARG, but if relate() has linked B to A, the existing relationship is reported
      // instead. Moving an item into the folder where it already is succeeds.
      ASSERT_EQ(result, links_.contains({target, uuid}) ? error::ItemRelationshipExists
                        : isWithin(target, uuid)        ? E_INVALIDARG
                                                        : S_OK)
          << lastError();
      if (result == S_OK) entries_.at(uuid).container = target;
    }
  }
  void relate() {
    const auto isAny = [](const Entry&) { return true; };
    const Guid origin = any(isAny), destination = any(isAny);
    // A zero origin means that there are no entries, so it is tested before at() could throw. A
    // container and its direct content are skipped, as containment already joins them.
    if (origin == Guid{} || entries_.at(destination).container == origin) return;
    const auto link = create<ICatalogRelationship>(CLSID_CatalogRelationship);
    check(link->put_Type(kDatasetsRelatedThrough));
    check(link->put_OriginID(origin));
    check(link->put_DestID(destination));
    // Pairs have a direction: a link from A to B does not make one from B to A a duplicate.
    const bool isNew = links_.emplace(origin, destination).second;
    EXPECT_EQ(edit_->AddRelationship(link.get(), Ref<ICatalogRelationship>().out()),
              isNew ? S_OK : error::ItemRelationshipExists)
        << lastError();
  }
  // Deletes a dataset, or an item without datasets in it: the workspace would restore their items.
  void remove() {
    const Guid uuid = any([](const Entry&) { return true; });
    if (uuid == Guid{}) return;
    const auto isInside = [&](const auto& each) { return isWithin(each.first, uuid); };
    if (isDataset(entries_.at(uuid)))
      ASSERT_EQ(datasetOf(entries_.at(uuid))->Delete(), S_OK) << lastError();
    else if (std::ranges::any_of(entries_, [&](const auto& each) { return isInside(each) && isDataset(each.second); }))
      return;
    else
      ASSERT_EQ(edit_->DeleteItem(uuid), S_OK) << lastError();
    // isWithin() climbs through entries_, so nothing may be erased until all entries are tested.
    // If a feature dataset went first, the climb from its feature class would make at() throw.
    Entries left;
    for (const auto& each : entries_)
      if (!isInside(each)) left.insert(each);
    entries_ = std::move(left);
    std::erase_if(links_,
                  [&](const auto& link) { return !entries_.contains(link.first) || !entries_.contains(link.second); });
  }

  void makeOneStep() {
    using Step = void (RandomCatalogTest::*)();
    // addItem stands here twice, so it gets two chances in nine and the other steps one each.
    constexpr Step kSteps[] = {
        &RandomCatalogTest::createDataset, &RandomCatalogTest::renameDataset, &RandomCatalogTest::addItem,
        &RandomCatalogTest::addItem,       &RandomCatalogTest::renameItem,    &RandomCatalogTest::moveItem,
        &RandomCatalogTest::relate,        &RandomCatalogTest::remove,        &RandomCatalogTest::documentDataset};
    const int choice = pick(std::size(kSteps));
    SCOPED_TRACE("action " + std::to_string(choice));
    (this->*kSteps[choice])();
  }

  // --- Searches --------------------------------------------------------------------------------------

  template <class Find>
  Guid found(Find&& find) {
    // Without an item the result is the zero id, so the caller's comparison fails instead of a
    // null pointer being used.
    Ref<ICatalogItem> item;
    EXPECT_EQ(find(item.out()), S_OK) << lastError();
    return item ? ask(*item, &ICatalogItem::get_UUID) : Guid{};
  }
  template <class List>
  std::set<Guid> listed(List&& list) {
    Ref<ICatalogItemsResultPortion> portion;
    EXPECT_EQ(list(portion.out()), S_OK) << lastError();
    std::set<Guid> uuids;
    for (const auto& item : itemsIn(portion)) uuids.insert(ask(*item, &ICatalogItem::get_UUID));
    return uuids;
  }
  // Checks all entries, not just the changed one, because renaming or moving a container changes
  // the paths of everything below it.
  void expectEverythingFound() {
    for (const auto& [uuid, entry] : entries_) {
      SCOPED_TRACE(toUtf8(pathOf(uuid)));
      const BString name(entry.name), path(pathOf(uuid));
      Ref<ICatalogItem> item;
      ASSERT_EQ(search_->GetItem(uuid, item.out()), S_OK) << lastError();
      EXPECT_EQ(ask(*item, &ICatalogItem::get_Path).view(), path.view());
      EXPECT_EQ(ask(*item, &ICatalogItem::get_IsLink), VARIANT_FALSE);
      if (Ref<IUnknown> definition; succeeded(item->get_DataElement(definition.out()))) {
        EXPECT_EQ(ask(*query<IDataElement>(definition), &IDataElement::get_Name).view(), name.view());
        EXPECT_EQ(ask(*query<IDataElement>(definition), &IDataElement::get_CatalogPath).view(), path.view());
      }
      if (Ref<IItemInfo> info; item->get_ItemInfo(info.out()) == S_OK) {
        EXPECT_EQ(ask(*info, &IItemInfo::get_Name).view(), name.view());
        EXPECT_EQ(ask(*info, &IItemInfo::get_CatalogPath).view(), path.view());
      }
      // Searches by the item's own type and then by a type above it. Sketches are found as
      // datasets because the test registers their type there; folders are not datasets, so their
      // own type is used twice.
      for (const Guid& type : {entry.type, entry.type == kFolderItemType ? kFolderItemType : kDatasetItemType}) {
        EXPECT_EQ(found([&](auto out) { return search_->GetItemByName(type, name, out); }), uuid);
        EXPECT_EQ(found([&](auto out) { return search_->GetItemByPhysicalName(type, name, out); }), uuid);
        EXPECT_EQ(found([&](auto out) { return search_->GetItemByPath(type, path, out); }), uuid);
      }
      std::set<Guid> contents, related;
      for (const auto& [other, each] : entries_) {
        if (each.container == uuid) contents.insert(other);
        // Folders are left out because the search below asks only for related items of the Dataset
        // type.
        if (links_.contains({uuid, other}) && each.type != kFolderItemType) related.insert(other);
      }
      EXPECT_EQ(listed([&](auto out) { return search_->GetChildItems(uuid, nullptr, out); }), contents);
      EXPECT_EQ(listed([&](auto out) {
                  return search_->GetRelatedItemsOfType(uuid, vornFromOrigin, kDatasetsRelatedThrough, kDatasetItemType,
                                                        nullptr, out);
                }),
                related);
      if (entry.type != kFeatureClassItemType) continue;
      // The point lies at (x, 10), the middle of this box. For x = 400300 the box reaches from
      // 400280 to 400320 and from 0 to 20.
      const auto isHere = lying(vornSpatialRelIntersects, in(kUtm32, envelope(entry.x - 20, 0, entry.x + 20, 20)));
      EXPECT_TRUE(listed([&](auto out) { return search_->SearchItems(isHere.get(), nullptr, out); }).contains(uuid));
    }
  }

  // The order of these members matters: each of the next three is initialized from the one before
  // it, and folder_ is destroyed after them.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspaceOf(Kind::Newer, folder_.file());
  const Ref<ICatalogSearch> search_ = catalogOf(workspace_);
  const Ref<ICatalogEdit> edit_ = query<ICatalogEdit>(search_);
  std::mt19937 random_{std::get<unsigned>(GetParam())};
  Entries entries_;
  // Origin and destination of the links made by relate(). Containment is kept in Entry::container
  // instead.
  std::set<std::pair<Guid, Guid>> links_;
  std::map<Guid, Ref<ICatalogItem>> held_;  // the objects that the host has added
  int count_ = 0;
};

TEST_P(RandomCatalogTest, EveryItemIsFoundAfterEveryStep) {
  // Must come before the first step, since addItem() creates items of this type.
  check(query<ICatalogItemTypesAdmin>(search_)->AddItemType(BString(u"Sketch"), kSketch, kDatasetItemType,
                                                            Ref<ICatalogItemType>().out()));
  if (std::get<bool>(GetParam())) check(query<ICatalogDatasetSchemaCache>(search_)->EnableCache());
  // A fatal assertion leaves only the method it is in. Without HasFailure() the steps would go on
  // with a model that may no longer match the catalog.
  for (int step = 0; step < 80 && !HasFailure(); ++step) {
    SCOPED_TRACE("step " + std::to_string(step));
    makeOneStep();
    expectEverythingFound();
  }
}
// Gives four tests, Uncached1 to Cached2, as Range() leaves out its end.
INSTANTIATE_TEST_SUITE_P(, RandomCatalogTest, testing::Combine(testing::Bool(), testing::Range(1u, 3u)),
                         [](const auto& info) {
                           return std::string(std::get<bool>(info.param) ? "Cached" : "Uncached") +
                                  std::to_string(std::get<unsigned>(info.param));
                         });

}  // namespace
}  // namespace vorn::stored

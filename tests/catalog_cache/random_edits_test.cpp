// Random edits of a catalog, compared with a plain model after each step.
//
// The cached and the uncached catalog give the same answers, except that the cache sorts lists by UUID, and the tables
// by ObjectID.
#include <map>
#include <random>
#include <set>

#include "catalog_cache/cached_catalog.h"

namespace vorn::stored {
namespace {

// An empty container stands for the root folder, which has no entry of its own in the model.
struct Thing {
  Guid type, container;
  std::u16string name;
};
// The model is a plain value, so a copy of it is enough to return to an earlier state after an
// abort or undo.
struct World {
  std::map<Guid, Thing> things;
  std::set<std::pair<Guid, Guid>> links;

  // Removes an item with its links in either direction, then whatever it contains. For a folder A
  // holding B, which holds a table, A goes first, then B, then the table.
  void remove(const Guid& uuid) {
    things.erase(uuid);
    std::erase_if(links, [&](const auto& link) { return link.first == uuid || link.second == uuid; });
    for (bool isDone = false; !isDone;) {
      // The search starts afresh after each child, because the recursive call erases entries and
      // would invalidate an iterator kept across it.
      const auto child = std::ranges::find_if(things, [&](const auto& each) { return each.second.container == uuid; });
      isDone = child == things.end();
      // The key is copied because remove takes a reference and erases the entry that holds it, but
      // still needs the UUID afterwards.
      if (!isDone) remove(Guid(child->first));
    }
  }
};

class RandomCatalogEdits : public CachedCatalogTest, public testing::WithParamInterface<unsigned> {
 protected:
  // Gives 0 to count - 1, as both bounds are inclusive. The count must be at least 1.
  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
  // An empty Guid means the root folder when a folder is wanted, and that nothing was found
  // otherwise. Callers that need a real item must stop on it in both cases.
  Guid pickThing(bool isFolder) {
    std::vector<Guid> found{Guid{}};  // the root folder
    if (!isFolder) found.clear();
    for (const auto& [uuid, thing] : world_.things)
      if ((thing.type == kFolderItemType) == isFolder) found.push_back(uuid);
    return found.empty() ? Guid{} : found[pick(static_cast<int>(found.size()))];
  }

  void addThing(const Ref<ICatalogEdit>& edit) {
    // Two in three new items are feature classes, the rest folders. The container may be the root.
    const Guid type = pick(3) ? kFeatureClassItemType : kFolderItemType, container = pickThing(true);
    // The counter only grows, so a name is not used twice in a run. The sets of names and the
    // search by physical name rely on this.
    const std::u16string name = u"Thing " + toUtf16(std::to_string(++count_));
    Ref<ICatalogItem> added;
    ASSERT_EQ(edit->AddItem(newItem(type, name).get(), container, added.out()), S_OK) << lastError();
    const Guid uuid = ask(*added, &ICatalogItem::get_UUID);
    // The UUID stays here even if the item is deleted or its addition undone, so that compare can
    // check that it is gone.
    known_.insert(uuid);
    world_.things[uuid] = {type, container, name};
    // A second one of this name is refused, which must not disturb the cache.
    EXPECT_EQ(edit->AddItem(newItem(type, name).get(), container, added.out()), error::ItemPathExists);
  }
  void rename(const Ref<ICatalogSearch>& search, const Ref<ICatalogEdit>& edit) {
    const Guid uuid = pickThing(false);
    if (uuid == Guid{}) return;
    Ref<ICatalogItem> item;
    ASSERT_EQ(search->GetItem(uuid, item.out()), S_OK) << lastError();
    const std::u16string name = u"Renamed " + toUtf16(std::to_string(++count_));
    ASSERT_EQ(item->put_Name(BString(name)), S_OK);
    // compare searches by physical name with the name from the model, so both names have to change
    // together.
    ASSERT_EQ(item->put_PhysicalName(BString(name)), S_OK);
    ASSERT_EQ(edit->UpdateItem(item.get()), S_OK) << lastError();
    world_.things[uuid].name = name;
  }
  void remove(const Ref<ICatalogEdit>& edit) {
    // One in four tries picks a folder, whose contents go with it. If that is the root, nothing is
    // deleted.
    const Guid uuid = pickThing(pick(4) == 0);
    if (uuid == Guid{}) return;
    ASSERT_EQ(edit->DeleteItem(uuid), S_OK) << lastError();
    world_.remove(uuid);
  }
  void link() {
    const Guid origin = pickThing(false), destination = pickThing(false);
    if (origin == Guid{} || origin == destination) return;
    // Links have a direction, so A to B and B to A are two entries. Only a repeated pair is
    // refused, and then the model stays as it was.
    const bool isNew = world_.links.emplace(origin, destination).second;
    EXPECT_EQ(relate(origin, destination), isNew ? S_OK : error::ItemRelationshipExists) << lastError();
  }
  void unlink() {
    if (world_.links.empty()) return;
    // The pair is copied out of the set, and std::next is needed because a set has no access by
    // index.
    const auto [origin, destination] = *std::next(world_.links.begin(), pick(static_cast<int>(world_.links.size())));
    Ref<ICatalogRelationship> relationship;
    ASSERT_EQ(search_->GetRelationshipByEnds(kDatasetsRelatedThrough, origin, destination, relationship.out()), S_OK);
    EXPECT_EQ(edit_->DeleteRelationship(ask(*relationship, &ICatalogRelationship::get_UUID)), S_OK) << lastError();
    world_.links.erase({origin, destination});
  }
  void edit() {
    // Additions take three of the eight cases and deletions one, so the catalog tends to grow.
    switch (pick(8)) {
      case 0:
        return rename(search_, edit_);
      case 1:
        return remove(edit_);
      case 2:
      case 3:
        return link();
      case 4:
        return unlink();
      default:
        return addThing(edit_);
    }
  }

  // An edit session with operations that may be aborted or undone.
  void editInSession() {
    const auto session = query<IWorkspaceEdit>(workspace_);
    // Closing the session without saving must lead back to this state, even for operations that
    // were completed.
    const World before = world_;
    ASSERT_EQ(session->StartEditing(), S_OK) << lastError();
    // Holds the state before each operation that still counts, so the last entry is where an abort
    // or undo returns to.
    std::vector<World> operations;
    // The loop includes 0, so pick(5) gives one to five operations, and pick(4) below one to four
    // edits in each.
    for (int i = pick(5); i >= 0; --i) {
      operations.push_back(world_);
      ASSERT_EQ(session->StartEditOperation(), S_OK);
      for (int edits = pick(4); edits >= 0; --edits) edit();
      const bool isAborted = pick(3) == 0;
      EXPECT_EQ(isAborted ? session->AbortEditOperation() : session->StopEditOperation(), S_OK) << lastError();
      if (!isAborted && pick(3) == 0) {
        // Comparing before the undo loads the present items into an enabled cache, which the undo
        // must then forget.
        compare();
        EXPECT_EQ(session->UndoEditOperation(), S_OK) << lastError();
        world_ = operations.back();
        operations.pop_back();
      } else if (isAborted) {
        world_ = operations.back();
        operations.pop_back();
      }
      compare();
    }
    const bool isSaved = pick(2);
    EXPECT_EQ(session->StopEditing(flag(isSaved)), S_OK) << lastError();
    if (!isSaved) world_ = before;
  }

  static std::u16string nameOf(const Ref<ICatalogItem>& item) { return ask(*item, &ICatalogItem::get_Name).str(); }
  template <class List>
  static std::set<std::u16string> namesIn(List list) {
    Ref<ICatalogItemsResultPortion> portion;
    EXPECT_EQ(list(portion.out()), S_OK) << lastError();
    std::set<std::u16string> names;
    // A set would hide an item that is listed twice, so each insertion has to be new.
    for (const auto& item : itemsIn(portion)) EXPECT_TRUE(names.insert(nameOf(item)).second);
    return names;
  }
  void compare() {
    std::set<std::u16string> classes;
    // Goes through all items ever added, not just those in the model, so deleted ones must really
    // be missing.
    for (const Guid& uuid : known_) {
      const auto found = world_.things.find(uuid);
      const Ref<ICatalogItem> stored = item(uuid);
      // A missing item counts as an empty name on both sides. Names in the model are not empty, so
      // this also proves that found is valid wherever stored is set.
      ASSERT_EQ(stored ? nameOf(stored) : u"", found == world_.things.end() ? u"" : found->second.name);
      if (!stored) continue;
      // The change is not saved, so it must not appear in any of the searches that follow.
      ASSERT_EQ(stored->put_Name(BString(u"Not stored")), S_OK);
      const Thing& thing = found->second;
      EXPECT_EQ(isCached(uuid), isEnabled_);
      if (thing.type == kFeatureClassItemType) classes.insert(thing.name);
      std::set<std::u16string> contents, related;
      // Only direct children count as contents, and only links that start at this item as related.
      for (const auto& [other, each] : world_.things) {
        if (each.container == uuid) contents.insert(each.name);
        if (world_.links.contains({uuid, other})) related.insert(each.name);
      }
      EXPECT_EQ(namesIn([&](auto items) { return search_->GetChildItems(uuid, nullptr, items); }), contents);
      EXPECT_EQ(namesIn([&](auto items) {
                  return search_->GetRelatedItemsOfType(uuid, vornFromOrigin, kDatasetsRelatedThrough,
                                                        kFeatureClassItemType, nullptr, items);
                }),
                related);
      Ref<ICatalogItem> named;
      EXPECT_EQ(search_->GetItemByPhysicalName(thing.type, BString(thing.name), named.out()), S_OK) << lastError();
      // If nothing was found, the empty Guid differs from uuid and the check fails without using a
      // null reference.
      EXPECT_EQ(named ? ask(*named, &ICatalogItem::get_UUID) : Guid{}, uuid);
    }
    EXPECT_EQ(namesIn([&](auto items) { return search_->GetItemsOfType(kFeatureClassItemType, nullptr, items); }),
              classes);
  }

  std::mt19937 random_{GetParam()};
  World world_;
  std::set<Guid> known_;  // every item that has ever been added
  int count_ = 0;
  bool isEnabled_ = false;
};

TEST_P(RandomCatalogEdits, AreSeenWithAndWithoutTheCache) {
  const OtherConnection other(folder_);
  // A failed ASSERT in a helper leaves only that helper, so the loop has to look for failures
  // itself before it goes on.
  for (int step = 0; step < 25 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    switch (pick(8)) {
      case 0:
        isEnabled_ = !isEnabled_;
        EXPECT_EQ(isEnabled_ ? cache_->EnableCache() : cache_->DisableCache(), S_OK) << lastError();
        break;
      case 1:
      case 2:
        // After edits through the other connection the cache must be refreshed before comparing.
        // The refresh has to succeed while the cache is disabled, too.
        pick(2) ? addThing(other.edit) : remove(other.edit);
        if (pick(2)) rename(other.search, other.edit);
        EXPECT_EQ(cache_->RefreshCache(), S_OK) << lastError();
        break;
      case 3:
      case 4:
        editInSession();
        break;
      default:
        edit();
    }
    compare();
  }
}
// The end of the range is excluded, so the seeds are 1 to 4.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomCatalogEdits, testing::Range(1u, 5u));

}  // namespace
}  // namespace vorn::stored

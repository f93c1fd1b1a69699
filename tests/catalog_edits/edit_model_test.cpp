// Random edits, some of which are taken back, against a plain model of the catalog.
#include <map>
#include <random>
#include <set>

#include "catalog_edits/catalogs.h"

namespace vorn::stored {
namespace {

// What the model knows of one item. The set of containers is not empty: an item starts with one, a
// move swaps one for another, and relating adds more.
struct Place {
  std::u16string name;
  std::set<Guid> containers;  // zero for the root folder
};
// Plain values throughout, so a copy is a full snapshot that can be put back when edits are
// undone.
struct World {
  std::map<Guid, Place> items;
  std::set<std::pair<Guid, Guid>> links;  // the other relationships
};

class CatalogEditModel : public CatalogTest, public testing::WithParamInterface<bool> {
 protected:
  // The set must not be empty, since the remainder by a size of zero is undefined. The element is
  // returned as a copy and outlives a later erase.
  template <class Set>
  auto any(const Set& set) {
    return *std::next(set.begin(), static_cast<int>(random_() % set.size()));
  }
  // With no items this yields the zero UUID, which stands for the root folder as a container and
  // for "nothing to do" in the edits below.
  Guid anyItem() { return world_.items.empty() ? Guid{} : any(world_.items).first; }
  // Just eight names, A to H, so that clashes within a container come up often.
  std::u16string anyName() { return std::u16string(1, static_cast<char16_t>(u'A' + random_() % 8)); }
  // Climbs from the item through each of its containers, and an item counts as within itself. With
  // B in A and C in B, isWithin(C, A) goes C, B, A and is true, while isWithin(A, C) ends at the
  // root folder and is false. The climb ends because containments that would close a cycle are
  // expected to be refused.
  bool isWithin(const Guid& item, const Guid& container) const {
    return item == container ||
           (item != Guid{} && std::ranges::any_of(world_.items.at(item).containers,
                                                  [&](auto& each) { return isWithin(each, container); }));
  }

  // The type of a relationship plays no part: containment and the other kind both occupy the pair,
  // in this direction. The destination must be in the model, the origin need not be.
  bool areRelated(const Guid& origin, const Guid& destination) const {
    return world_.items.at(destination).containers.contains(origin) || world_.links.contains({origin, destination});
  }

  void addOne() {
    const Guid container = random_() % 4 ? anyItem() : Guid{};
    const std::u16string name = anyName();
    // Worked out before the add, because the new item would otherwise clash with itself.
    const bool isTaken = std::ranges::any_of(world_.items, [&](const auto& each) {
      return each.second.name == name && each.second.containers.contains(container);
    });
    const Guid uuid = add(kFolderItemType, name, container);
    ASSERT_EQ(result_, isTaken ? error::ItemPathExists : S_OK) << lastError();
    if (!isTaken) world_.items[uuid] = {name, {container}};
  }
  // Unlike addOne, this expects success even if a sibling already has the new name.
  void renameOne() {
    const Guid uuid = anyItem();
    if (uuid == Guid{}) return;
    const auto renamed = item(uuid);
    // The assignment inside the call updates the model and the item together. The qualified name
    // is needed because the member check() hides the function.
    vorn::check(renamed->put_Name(BString(world_.items.at(uuid).name = anyName())));
    ASSERT_EQ(edit_->UpdateItem(renamed.get()), S_OK) << lastError();
  }
  void moveOne() {
    // Once there is an item to move, the target is an item too, so nothing is moved to the root
    // folder here. The target may be the item itself, which must be refused.
    const Guid uuid = anyItem(), target = anyItem();
    if (uuid == Guid{}) return;
    std::set<Guid>& containers = world_.items.at(uuid).containers;
    const Guid container = any(containers);
    Ref<ICatalogRelationship> place;
    // The model writes the root folder as zero, but the stored relationship has its real UUID as
    // the origin.
    ASSERT_EQ(
        search_->GetRelationshipByEnds(kFolderInFolder, container == Guid{} ? root_ : container, uuid, place.out()),
        S_OK);
    const auto moved = ask(*query<ICatalogRelationshipImpl>(place), &ICatalogRelationshipImpl::Clone);
    vorn::check(moved->put_OriginID(target));
    // An existing relationship is reported ahead of a cycle. A move to the present container
    // changes nothing and succeeds.
    const HRESULT expected = target != container && areRelated(target, uuid) ? error::ItemRelationshipExists
                             : isWithin(target, uuid)                        ? E_INVALIDARG
                                                                             : S_OK;
    ASSERT_EQ(edit_->UpdateRelationship(moved.get()), expected) << lastError();
    if (failed(expected)) return;
    // Erasing comes first: if target and container are the same, the other order would lose the
    // containment.
    containers.erase(container);
    containers.insert(target);
  }
  void deleteOne() {
    const Guid uuid = anyItem();
    if (uuid == Guid{}) return;
    ASSERT_EQ(edit_->DeleteItem(uuid), S_OK) << lastError();
    World left;
    // An item goes with the deleted one if any chain of containers leads there, even if it also
    // lies in a folder that stays. The old model must stay whole during the loop, as isWithin
    // climbs through it.
    for (const auto& [item, place] : world_.items)
      isWithin(item, uuid) ? deleted_.push_back(item) : void(left.items[item] = place);
    for (auto& [item, place] : left.items)
      std::erase_if(place.containers, [&](const Guid& each) { return each != Guid{} && !left.items.contains(each); });
    for (const auto& link : world_.links)
      if (left.items.contains(link.first) && left.items.contains(link.second)) left.links.insert(link);
    world_ = std::move(left);
  }
  // An item may get several containers.
  void relateTwo() {
    const bool isContainment = random_() % 2;
    // Once something has been deleted, about one origin in eight is the item deleted last, which
    // the catalog must no longer find.
    const Guid origin = random_() % 8 || deleted_.empty() ? anyItem() : deleted_.back(), destination = anyItem();
    // The test for a missing origin has to come first, since the other two look up both ends in
    // the model. It also covers an empty model, where both ends are zero.
    const HRESULT expected = !world_.items.contains(origin)                   ? error::ItemNotFound
                             : areRelated(origin, destination)                ? error::ItemRelationshipExists
                             : isContainment && isWithin(origin, destination) ? E_INVALIDARG
                                                                              : S_OK;
    ASSERT_EQ(relate(origin, destination, isContainment ? kFolderInFolder : kDatasetsRelatedThrough), expected)
        << lastError();
    if (failed(expected)) return;
    if (isContainment)
      world_.items.at(destination).containers.insert(origin);
    else
      world_.links.emplace(origin, destination);
  }

  // The edits between these two belong together. Half of the time they are an operation of an edit session.
  void begin() {
    saved_ = world_;
    // Remembered because end() has to close the same kind of group that was opened.
    isSession_ = random_() % 2;
    ASSERT_EQ(isSession_ ? query<IWorkspaceEdit>(workspace_)->StartEditing() : S_OK, S_OK);
    ASSERT_EQ(isSession_ ? query<IWorkspaceEdit>(workspace_)->StartEditOperation()
                         : query<ITransactions>(workspace_)->StartTransaction(),
              S_OK);
  }
  void end() {
    const bool keeps = random_() % 2;
    const auto session = query<IWorkspaceEdit>(workspace_);
    const auto transaction = query<ITransactions>(workspace_);
    if (isSession_) {
      ASSERT_EQ(session->StopEditOperation(), S_OK);
      // The operation has to be stopped before it can be undone. Ending the session with
      // VARIANT_TRUE then saves what is left.
      ASSERT_EQ(keeps ? S_OK : session->UndoEditOperation(), S_OK);
      ASSERT_EQ(session->StopEditing(VARIANT_TRUE), S_OK);
    } else {
      ASSERT_EQ(keeps ? transaction->CommitTransaction() : transaction->AbortTransaction(), S_OK);
    }
    if (keeps) return;
    // Items added in the group vanish with it, and items deleted in it come back. One that was
    // both added and deleted there stays in the list of deleted items. The model is replaced last
    // because this loop still reads it.
    for (const auto& [uuid, place] : world_.items)
      if (!saved_->items.contains(uuid)) deleted_.push_back(uuid);
    std::erase_if(deleted_, [&](const Guid& uuid) { return saved_->items.contains(uuid); });
    world_ = *saved_;
  }

  void check() {
    // The root folder has an empty path, so an item A directly in it is expected at \A.
    std::map<Guid, std::u16string> paths{{Guid{}, u""}};
    for (const auto& [uuid, place] : world_.items) {
      const auto found = item(uuid);
      ASSERT_TRUE(found) << lastError();
      paths[uuid] = ask(*found, &ICatalogItem::get_Path).str();
    }
    // A second pass, because a container may follow its contents in the order of the UUIDs. An
    // item with several containers may have its path through any one of them.
    for (const auto& [uuid, place] : world_.items)
      ASSERT_TRUE(std::ranges::any_of(place.containers, [&](const Guid& container) {
        return paths.at(uuid) == paths.at(container) + u'\\' + place.name;
      })) << toUtf8(paths.at(uuid));
    for (const Guid& uuid : deleted_) ASSERT_FALSE(item(uuid));
  }

  // Default-seeded, so the sequence of numbers is the same in each run. The item a number picks
  // still depends on the order of the UUIDs.
  std::minstd_rand random_;
  const Guid root_ = ask(*ask(*search_, &ICatalogSearch::GetRootFolder), &ICatalogItem::get_UUID);
  World world_;
  std::vector<Guid> deleted_;
  std::optional<World> saved_;  // what there was before the open transaction or operation
  bool isSession_ = false;
};

TEST_P(CatalogEditModel, PathsAndRelationshipsFollowTheItems) {
  ASSERT_EQ(GetParam() ? query<ICatalogDatasetSchemaCache>(catalog_)->EnableCache() : S_OK, S_OK);
  // A failed ASSERT in a helper leaves just that helper, so the loop has to look for it.
  for (int step = 0; step < 400 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    // Six of sixteen values add and one deletes, because one deletion can take a whole subtree
    // along.
    const auto action = random_() % 16;
    if (action < 6) addOne();
    if (action == 6) deleteOne();
    if (action == 7 || action == 8) relateTwo();
    if (action == 9 && !saved_) begin();
    if (action == 10 && saved_) {
      end();
      saved_.reset();
    }
    if (action == 11 || action == 12) renameOne();
    if (action > 12) moveOne();
    check();
    if (saved_) continue;  // another connection does not see the changes yet
    // The extra row is the root folder, which the model does not list as an item.
    ASSERT_EQ(sql("SELECT UUID FROM Test_Items").size(), world_.items.size() + 1);
    ASSERT_EQ(sql("SELECT UUID FROM Test_ItemRelationships WHERE OriginID NOT IN (SELECT UUID FROM Test_Items) OR "
                  "DestID NOT IN (SELECT UUID FROM Test_Items)")
                  .size(),
              0u);
  }
  if (saved_) end();
}

INSTANTIATE_TEST_SUITE_P(Cache, CatalogEditModel, testing::Bool(),
                         [](const auto& info) { return info.param ? "On" : "Off"; });

}  // namespace
}  // namespace vorn::stored

// Random edits, some of which are taken back, against a plain model of the catalog.
#include <map>
#include <random>

#include "catalog_edits/catalogs.h"

namespace vorn::stored {
namespace {

struct Place {
  std::u16string name;
  Guid container;  // zero for the root folder
};

class CatalogEditModel : public CatalogTest, public testing::WithParamInterface<bool> {
 protected:
  Guid anyItem() {
    return items_.empty() ? Guid{} : std::next(items_.begin(), static_cast<int>(random_() % items_.size()))->first;
  }
  std::u16string pathOf(const Guid& uuid) {
    const Place& place = items_.at(uuid);
    return (place.container == Guid{} ? u"" : pathOf(place.container)) + u'\\' + place.name;
  }

  void addOne() {
    const Guid container = random_() % 4 ? anyItem() : Guid{};
    const std::u16string name(1, static_cast<char16_t>(u'A' + random_() % 8));
    const bool isTaken = std::ranges::any_of(
        items_, [&](const auto& each) { return each.second.name == name && each.second.container == container; });
    const Guid uuid = add(kFolderItemType, name, container);
    ASSERT_EQ(result_, isTaken ? error::ItemPathExists : S_OK) << lastError();
    if (!isTaken) items_[uuid] = {name, container};
  }
  void deleteOne() {
    const Guid uuid = anyItem();
    if (uuid == Guid{}) return;
    ASSERT_EQ(edit_->DeleteItem(uuid), S_OK) << lastError();
    const auto isInside = [&](Guid item) {
      while (item != uuid && item != Guid{}) item = items_.at(item).container;
      return item == uuid;
    };
    std::map<Guid, Place> left;
    for (const auto& [item, place] : items_) isInside(item) ? deleted_.push_back(item) : void(left[item] = place);
    items_ = std::move(left);
  }
  void relateTwo() {
    const Guid origin = random_() % 8 || deleted_.empty() ? anyItem() : deleted_.back();
    const HRESULT result = relate(origin, anyItem());
    EXPECT_TRUE(result == S_OK || result == error::ItemRelationshipExists || result == error::ItemNotFound)
        << lastError();
  }

  // The edits between these two belong together. Half of the time they are an operation of an edit session.
  void begin() {
    saved_ = items_;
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
      ASSERT_EQ(keeps ? S_OK : session->UndoEditOperation(), S_OK);
      ASSERT_EQ(session->StopEditing(VARIANT_TRUE), S_OK);
    } else {
      ASSERT_EQ(keeps ? transaction->CommitTransaction() : transaction->AbortTransaction(), S_OK);
    }
    if (keeps) return;
    for (const auto& [uuid, place] : items_)
      if (!saved_->count(uuid)) deleted_.push_back(uuid);
    std::erase_if(deleted_, [&](const Guid& uuid) { return saved_->count(uuid) != 0; });
    items_ = *saved_;
  }

  void check() {
    for (const auto& [uuid, place] : items_) {
      const auto found = item(uuid);
      ASSERT_TRUE(found) << lastError();
      ASSERT_EQ(ask(*found, &ICatalogItem::get_Path).str(), pathOf(uuid));
    }
    for (const Guid& uuid : deleted_) ASSERT_FALSE(item(uuid));
  }

  std::minstd_rand random_;
  std::map<Guid, Place> items_;
  std::vector<Guid> deleted_;
  std::optional<std::map<Guid, Place>> saved_;  // the items before the open transaction or operation
  bool isSession_ = false;
};

TEST_P(CatalogEditModel, NoRelationshipOutlivesItsItems) {
  ASSERT_EQ(GetParam() ? query<ICatalogDatasetSchemaCache>(catalog_)->EnableCache() : S_OK, S_OK);
  for (int step = 0; step < 400 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    const auto action = random_() % 12;
    if (action < 6) addOne();
    if (action == 6) deleteOne();
    if (action == 7 || action == 8) relateTwo();
    if (action == 9 && !saved_) begin();
    if (action == 10 && saved_) {
      end();
      saved_.reset();
    }
    check();
    if (saved_) continue;  // another connection does not see the changes yet
    ASSERT_EQ(sql("SELECT UUID FROM Test_Items").size(), items_.size() + 1);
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

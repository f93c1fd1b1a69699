/*
 * Holds copied rows in hash maps that own them, and finds them through indexes that store plain
 * pointers to those entries. The pointers stay valid when a map grows, because an unordered_map
 * does not move its elements on a rehash. So put builds the entry, removes its predecessor, stores
 * the new one and then indexes it, while remove clears the indexes before it erases the entry. A
 * pointer from a lookup is good until its row is replaced or removed.
 */
#include "catalog/cache/cached_items.h"

#include <algorithm>

#include "framework/text/upper_case.h"
#include "platform/answer.h"

namespace vorn::catalog {

// Reads the columns once, so that the keys in the indexes stay the same even if the item object is
// changed later. The name is stored in upper case, as named converts its argument in the same way.
CachedItem::CachedItem(const Ref<ICatalogItem>& item)
    : item(item),
      uuid(ask(*item, &ICatalogItem::get_UUID)),
      type(ask(*item, &ICatalogItem::get_Type)),
      objectId(ask(*item, &ICatalogItem::get_ObjectID)),
      physicalName(MerivalUtil::ToUpperIcu(ask(*item, &ICatalogItem::get_PhysicalName).view())),
      isVisible(ask(*item, &ICatalogItem::get_Visible) != VARIANT_FALSE) {}

CachedItems::CachedItems(const std::vector<Ref<ICatalogItem>>& rows) {
  items_.reserve(rows.size());
  for (const auto& item : rows) put(item);
}

void CachedItems::put(const Ref<ICatalogItem>& item) {
  // Built before the old entry is removed, so that an exception while reading the columns leaves
  // that entry in place.
  CachedItem entry(item);
  remove(entry.uuid);
  const CachedItem& added = items_.emplace(entry.uuid, std::move(entry)).first->second;
  // If two items share an ObjectID, the one put last is found.
  byObjectId_[added.objectId] = &added;
  List& namesakes = byName_[added.physicalName];
  // Keeps the list ascending without sorting it again: ObjectID 5 goes between 3 and 8, and an
  // equal ObjectID goes behind those already there.
  namesakes.insert(std::ranges::upper_bound(namesakes, added.objectId, {}, &CachedItem::objectId), &added);
}

void CachedItems::remove(const Guid& uuid) {
  const auto found = items_.find(uuid);
  if (found == items_.end()) return;
  const CachedItem& item = found->second;
  // Another item may have taken over this ObjectID. If A and then B were put with 7, the index
  // points to B, and removing A must not take B out.
  if (const auto sameId = byObjectId_.find(item.objectId); sameId != byObjectId_.end() && sameId->second == &item)
    byObjectId_.erase(sameId);
  if (const auto namesakes = byName_.find(item.physicalName); namesakes != byName_.end()) {
    std::erase(namesakes->second, &item);
    if (namesakes->second.empty()) byName_.erase(namesakes);
  }
  // Comes last, because `item` refers to this entry and the steps above still read its keys.
  items_.erase(found);
}

const CachedItem* CachedItems::find(const Guid& uuid) const {
  const auto found = items_.find(uuid);
  return found == items_.end() ? nullptr : &found->second;
}

const CachedItem* CachedItems::findByObjectId(int32_t id) const {
  const auto found = byObjectId_.find(id);
  return found == byObjectId_.end() ? nullptr : found->second;
}

const CachedItems::List& CachedItems::named(std::u16string_view physicalName) const {
  // Lets the method return a reference when there is no such name. A list from byName_ can change
  // or vanish with the next put or remove.
  static const List none;
  const auto found = byName_.find(MerivalUtil::ToUpperIcu(physicalName));
  return found == byName_.end() ? none : found->second;
}

CachedRelationship::CachedRelationship(const Ref<ICatalogRelationship>& relationship)
    : relationship(relationship),
      uuid(ask(*relationship, &ICatalogRelationship::get_UUID)),
      type(ask(*relationship, &ICatalogRelationship::get_Type)),
      origin(ask(*relationship, &ICatalogRelationship::get_OriginID)),
      destination(ask(*relationship, &ICatalogRelationship::get_DestID)),
      isVisible(ask(*relationship, &ICatalogRelationship::get_Visible) != VARIANT_FALSE) {}

CachedRelationships::CachedRelationships(const std::vector<Ref<ICatalogRelationship>>& rows) {
  relationships_.reserve(rows.size());
  for (const auto& relationship : rows) put(relationship);
}

void CachedRelationships::put(const Ref<ICatalogRelationship>& relationship) {
  CachedRelationship entry(relationship);
  remove(entry.uuid);
  const CachedRelationship& added = relationships_.emplace(entry.uuid, std::move(entry)).first->second;
  byOrigin_.insert(&added);
  byDestination_.insert(&added);
}

// The sets compare entries by reading through the pointers, so both must let go of the entry while
// it still exists.
void CachedRelationships::remove(const Guid& uuid) {
  const auto found = relationships_.find(uuid);
  if (found == relationships_.end()) return;
  byOrigin_.erase(&found->second);
  byDestination_.erase(&found->second);
  relationships_.erase(found);
}

const CachedRelationship* CachedRelationships::find(const Guid& uuid) const {
  const auto found = relationships_.find(uuid);
  return found == relationships_.end() ? nullptr : &found->second;
}

// Searching with a single Guid compares the first end alone, which yields all relationships at
// that end. Any direction but vornFromOrigin searches by destination.
CachedRelationships::List CachedRelationships::of(const Guid& item, vornRelationshipDirection direction) const {
  const auto listOf = [&](const auto& index) {
    const auto [begin, end] = index.equal_range(item);
    return List(begin, end);
  };
  // The index orders by the other end before the UUID, so the range has to be sorted.
  List list = direction == vornFromOrigin ? listOf(byOrigin_) : listOf(byDestination_);
  std::ranges::sort(list, UuidOrder(), &CachedRelationship::uuid);
  return list;
}

// Searching with a pair compares both ends. The result comes in the order of Guid's own
// comparison, whereas `of` sorts with UuidOrder.
CachedRelationships::List CachedRelationships::between(const Guid& origin, const Guid& destination) const {
  const auto [begin, end] = byOrigin_.equal_range(std::pair(origin, destination));
  return List(begin, end);
}

}  // namespace vorn::catalog

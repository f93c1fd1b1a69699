// Follows keys to the rows that hold them. Stored and in-memory relationship classes both navigate with this:
//
//   KeySearch trees(KeyField(*treeTable, u"ParkID"));
//   for (IRow* park : parks) trees.add(parkKey.valueIn(*park));
//   const Ref<ISet> related = trees.rows();
//
// All functions throw Failure.
#pragma once

#include <unordered_set>
#include <vector>

#include <vorn/collections.h>

#include "core/relationships/relation_key.h"

namespace vorn {

// Adds the key field to the sub-fields of a client's filter for row pairs, and returns a copy without the FID set.
// Returns null for null.
Ref<IQueryFilter> filterForPairs(IQueryFilter* filter, const KeyField& relatedKey);

// The number of sources whose pairs are searched together.
inline constexpr size_t kSourcesPerBatch = 100;

class KeySearch {
 public:
  explicit KeySearch(KeyField target, size_t keysPerSearch = 200)
      : target_(std::move(target)), keysPerSearch_(keysPerSearch) {}

  // Each adds a key to look for. Nulls and repeated keys are skipped, so no row is found twice.
  void add(const VARIANT& value) { add(target_.keyOf(value)); }
  void add(IRowBuffer& source, int32_t index) { add(target_.keyOf(source, index)); }
  void add(const std::optional<RelationKey>& key);  // must come from the target's keyOf

  // Opens a cursor that searches for the keys in batches. Without keys it searches nothing. `filter` may be null and
  // is not changed. Its order holds among the rows of each key. If it limits the rows, all keys form one batch, and
  // keys that only memory can compare fail with error::NotSupported.
  Ref<ICursor> open(IQueryFilter* filter = nullptr, VARIANT_BOOL recycling = VARIANT_FALSE) const;
  // Returns all rows that are found, in a set that is reset.
  Ref<ISet> rows() const;

 private:
  KeyField target_;
  size_t keysPerSearch_;
  std::vector<RelationKey> keys_;  // in the order of adding
  std::unordered_set<RelationKey, RelationKey::Hash> known_;
};

}  // namespace vorn

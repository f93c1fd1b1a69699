/*
 * Keeps row objects, their ids by position and an index of the ids in step. New rows enter through
 * add(), while remove() first clears the index and then packs both lists to match it. Set
 * operations and fetching build a new object from these steps.
 */
#include "query/selections/held_rows.h"

namespace vorn::selections {

void HeldRows::add(const Ref<IRow>& row) {
  const int64_t id = objectIdOf(*row);
  rows_.push_back(row);
  try {
    ids_.push_back(id);
    index_.insert(id);
  } catch (...) {
    rows_.pop_back();
    // Either the push or the insert may have failed, so the length of rows_ decides: with 2 rows
    // left, 2 ids remain, whether there were 2 or 3.
    ids_.resize(rows_.size());
    throw;
  }
}

void HeldRows::addAll(const HeldRows& other) {
  for (const Ref<IRow>& row : other.rows_) add(row);
}

void HeldRows::remove(IdSpan ids) {
  size_t removed = 0;
  for (const int64_t id : ids) removed += index_.erase(id);
  if (!removed) return;
  size_t kept = 0;
  for (size_t i = 0; i < size(); ++i) {
    if (!contains(ids_[i])) continue;
    // Moves removed rows to the tail, which the resize releases: removing 7 from 5, 7, 9 leaves 5,
    // 9.
    std::swap(rows_[kept], rows_[i]);
    ids_[kept++] = ids_[i];
  }
  rows_.resize(kept);
  ids_.resize(kept);
}

Ids HeldRows::missingOf(IdSpan ids) const {
  Ids missing;
  std::unordered_set<int64_t> seen;
  for (const int64_t id : ids)
    if (!contains(id) && seen.insert(id).second) missing.push_back(id);
  return missing;
}

HeldRows HeldRows::combined(vornSetOperation operation, const HeldRows& other) const {
  HeldRows result;
  const auto addFrom = [&](const HeldRows& source, const HeldRows& tested, bool isInTested) {
    for (size_t i = 0; i < source.size(); ++i)
      if (tested.contains(source.ids_[i]) == isInTested) result.add(source.rows_[i]);
  };
  if (operation == vornSetUnion) result = *this;
  if (operation == vornSetIntersection) addFrom(other, *this, true);
  if (operation == vornSetDifference || operation == vornSetSymmetricDifference) addFrom(*this, other, false);
  if (operation == vornSetUnion || operation == vornSetSymmetricDifference) addFrom(other, *this, false);
  return result;
}

HeldRows HeldRows::readFrom(ICursor& cursor) {
  HeldRows rows;
  for (Ref<IRow> row; fetched(cursor.NextRow(row.out())) && row;) rows.add(row);
  return rows;
}

HeldRows HeldRows::fetch(ITable& table, IdSpan ids) {
  if (ids.empty()) return {};
  Ref<ICursor> cursor;
  check(table.GetRows(idArrayOf(ids), VARIANT_FALSE, cursor.out()));
  return readFrom(*cursor);
}

}  // namespace vorn::selections

// The rows of a selection in row mode, in the order in which they were added.
#pragma once

#include <unordered_set>
#include <vector>

#include "core/tables/searches.h"

namespace vorn::selections {

class HeldRows {
 public:
  const std::vector<Ref<IRow>>& rows() const noexcept { return rows_; }
  const Ids& ids() const noexcept { return ids_; }
  size_t size() const noexcept { return rows_.size(); }
  bool contains(int64_t id) const noexcept { return index_.contains(id); }

  // Does not check for duplicates.
  void add(const Ref<IRow>& row);
  void addAll(const HeldRows& other);
  void remove(IdSpan ids);
  // Returns the ids that are not held, each once.
  Ids missingOf(IdSpan ids) const;
  // Keeps the order of the rows, and shares the row objects.
  HeldRows combined(vornSetOperation operation, const HeldRows& other) const;

  static HeldRows readFrom(ICursor& cursor);
  // Skips the ids that have no row.
  static HeldRows fetch(ITable& table, IdSpan ids);

 private:
  std::vector<Ref<IRow>> rows_;
  Ids ids_;  // of rows_, by position; a row that was deleted may no longer report its own
  std::unordered_set<int64_t> index_;
};

}  // namespace vorn::selections

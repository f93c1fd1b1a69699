// The ObjectIDs of a query whose rows are found by key fields. Methods throw on a failure.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/relationships/relation_key.h"
#include "framework/text/text.h"

namespace vorn {

// Either the key is one integer field, whose values are the ids, or the distinct keys are numbered.
class KeyIds {
 public:
  explicit KeyIds(KeyField field) : key_{std::move(field)} {}
  // Numbers the keys of the query's present rows from 0, in the order in which it returns them. Returns nullopt if two
  // rows have the same key. The case of letters makes no difference.
  static std::optional<KeyIds> numbered(ITable& query, std::vector<KeyField> key);

  bool areNumbers() const noexcept { return areNumbers_; }
  const std::vector<KeyField>& key() const noexcept { return key_; }
  // Call this after the query's fields have changed.
  void updateKey();
  // Returns the number of the row's key, or -1 if it has none: the key is null, or was added later.
  int64_t numberOf(IRowBuffer& row) const;
  // Whether a row can have this id.
  bool canFind(int64_t id) const noexcept { return !areNumbers_ || (id >= 0 && id < std::ssize(numbers_)); }
  // Returns the row of the query with this id, or null.
  Ref<IRow> find(int64_t id) const;
  // Returns how many ids a condition may list. A number takes a condition of its own for each key field.
  int32_t mostInCondition() const;
  // Returns the where clause that finds the rows with these ids. It is empty if none of the ids exists.
  std::u16string condition(std::span<const int64_t> ids) const;

 private:
  // Sets `values` to the row's key, and returns a text that only this key has. It is empty for a row without a key.
  std::u16string textOf(IRowBuffer& row, std::vector<Variant>& values) const;
  std::u16string conditionOf(int64_t number) const;

  std::vector<KeyField> key_;
  bool areNumbers_ = false;
  std::vector<Variant> values_;  // the key of each number, one value for each field
  std::unordered_map<std::u16string, int64_t, FoldCaseHash, FoldCaseEqual> numbers_;
};

}  // namespace vorn

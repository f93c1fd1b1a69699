/*
 * Maps the keys of a query's rows to ObjectIDs and back. Numbering reads the query once and fills
 * two stores in step: a map from the key's text to its number, and a flat list with the values of
 * each key. `numberOf` goes from a row through the text to the number, whereas `find` and
 * `condition` go from the number to the stored values. For a key of one integer field both stores
 * stay empty, since the id is itself the value to look for.
 */
#include "joins/query_table/key_ids.h"

#include <algorithm>
#include <iterator>

#include <vorn/errors.h>
#include <vorn/query_definitions.h>

#include "core/errors.h"
#include "core/relationships/relation_key.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/id_list_limit.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

std::optional<KeyIds> KeyIds::numbered(ITable& query, std::vector<KeyField> key) {
  KeyIds ids(key.front());
  ids.key_ = std::move(key);
  ids.areNumbers_ = true;
  std::u16string names;
  for (const KeyField& field : ids.key_) addToSqlList(names, sqlName(field.name()));

  Ref<ICursor> rows;
  check(query.Search(newFilter(names).get(), VARIANT_TRUE, rows.out()));
  std::vector<Variant> values;
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    std::u16string text = ids.textOf(*row, values);
    if (text.empty()) continue;
    // The size is the next free number. Values are appended only after a successful insertion, so
    // the key with number n begins at n * key_.size().
    if (!ids.numbers_.emplace(std::move(text), std::ssize(ids.numbers_)).second) return std::nullopt;
    std::ranges::move(values, std::back_inserter(ids.values_));
  }
  return ids;
}

// Makes each field again from its table and name. The numbers and stored values stay, so that rows
// keep their ids.
void KeyIds::updateKey() {
  std::vector<KeyField> key;
  for (const KeyField& field : key_) key.emplace_back(field.table(), field.name());
  key_ = std::move(key);
}

// The key ('Oak', null) gives "3 Oaknull ". The lengths tell ('ab', 'c') from ('a', 'bc'): "2 ab1
// c" and "1 a2 bc".
std::u16string KeyIds::textOf(IRowBuffer& row, std::vector<Variant>& values) const {
  values.clear();
  std::u16string text;
  bool isEmpty = true;
  for (const KeyField& field : key_) {
    Variant value = valueAt(row, field.index());
    if (value.vt == VT_EMPTY) return {};  // the row was read without its key
    const std::u16string part = value.vt == VT_BSTR ? std::u16string(view(value.bstrVal))
                                                    : exactSqlText(value, vornFieldTypeDouble).value_or(u"");
    isEmpty = isEmpty && part.empty();
    // The length shows where the value ends, and an empty string is not null.
    text += value.vt == VT_NULL ? u"null " : toUtf16(std::to_string(part.size())) + u' ' + part;
    values.push_back(std::move(value));
  }
  // A key with at least one part that is not empty still counts as a key.
  return isEmpty ? std::u16string() : text;
}

int64_t KeyIds::numberOf(IRowBuffer& row) const {
  std::vector<Variant> values;
  const auto found = numbers_.find(textOf(row, values));
  if (found == numbers_.end()) return -1;
  // The row may have got this key since the keys were numbered, such as 'a' in place of 'A'.
  const std::span numbered(&values_[found->second * key_.size()], key_.size());
  return std::ranges::equal(values, numbered, equalValues) ? found->second : -1;
}

Ref<IRow> KeyIds::find(int64_t id) const {
  if (!canFind(id)) return nullptr;
  ITable& query = key_.front().table();
  Ref<IRow> row;
  if (const auto lookup = vorn::query<IRowKeyLookup>(&query)) {
    std::vector<int32_t> fields;
    for (const KeyField& field : key_) fields.push_back(field.index());
    const Variant ownId(id);
    const Variant* const values = areNumbers_ ? &values_[id * key_.size()] : &ownId;
    // A missing row is no failure here, but leaves `row` null.
    checkExcept<error::RowNotFound>(
        lookup->FindRow(static_cast<int32_t>(fields.size()), fields.data(), values, row.out()));
    return row;
  }
  Ref<ICursor> rows;
  check(query.Search(newFilter({}, condition(std::span(&id, 1))).get(), VARIANT_FALSE, rows.out()));
  static_cast<void>(fetchRow(*rows, row));
  return row;
}

int32_t KeyIds::mostInCondition() const {
  return std::min(areNumbers_ ? 30 : 1000, GetWorkspaceIdListLimit(&key_.front().table()));
}

// With two key fields, the key with number 3 takes values_[6] and values_[7].
std::u16string KeyIds::conditionOf(int64_t number) const {
  std::u16string condition;
  for (size_t i = 0; i < key_.size(); ++i) {
    if (i) condition += u" AND ";
    const auto value = key_[i].keyOf(values_[number * key_.size() + i]);
    condition += value ? key_[i].condition(std::span(&*value, 1)) : sqlName(key_[i].name()) + u" IS NULL";
  }
  return condition;
}

// Numbers that do not exist are left out. If none remains, the text is empty, which a search would
// take for no condition at all, so a caller has to handle that case.
std::u16string KeyIds::condition(std::span<const int64_t> ids) const {
  std::u16string condition;
  if (areNumbers_) {
    for (const int64_t id : ids)
      if (canFind(id)) condition.append(condition.empty() ? u"(" : u" OR (").append(conditionOf(id)).append(u")");
    return condition;
  }
  std::vector<RelationKey> values;
  for (const int64_t id : ids) values.push_back(*key_.front().keyOf(Variant(id)));
  return values.empty() ? condition : key_.front().condition(values);
}

}  // namespace vorn

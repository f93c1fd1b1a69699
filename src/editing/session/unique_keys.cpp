/*
 * Looks for rows that share the values of a unique index, in the records of the session and in the
 * stored rows. Each check collects the values that a row will have in the fields of one index and
 * hands them to findOutdated, which throws on a real duplicate and otherwise returns the stored
 * rows whose values are outdated. For a new row, findKeysToEmpty turns those rows into nulls,
 * which exchangeStored swaps in and out of the table.
 */
#include "editing/session/unique_keys.h"

#include <algorithm>
#include <vector>

#include <vorn/errors.h>

#include "core/errors.h"
#include "core/relationships/relation_key.h"
#include "core/schema/field_lookup.h"
#include "core/schema/table_indexes.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "editing/session/pending_edits.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The fields of one unique index.
using UniqueKey = std::vector<int32_t>;

// Leaves out indexes with the ObjectID or the GlobalID, which no edit can make equal.
std::vector<UniqueKey> uniqueKeysOf(const EditedTable& table) {
  std::vector<UniqueKey> keys;
  for (const auto& index : indexesOf(table.table)) {
    if (!ask(*index, &IIndex::get_IsUnique)) continue;
    const Ref<IFields> fields = ask(*index, &IIndex::get_Fields);
    UniqueKey key;
    for (int32_t j = 0, size = ask(*fields, &IFields::get_FieldCount); j < size; ++j)
      key.push_back(fieldIndexOf(*table.fields, ask(*fieldAt(*fields, j), &IField::get_Name).view()));
    // One such field drops the whole key, because a part that is unique makes the combination
    // unique. A field that is not found in the table, with index -1, drops it as well.
    const auto isId = [&](int32_t field) {
      return field < 0 || field == table.oidField ||
             ask(*fieldAt(*table.fields, field), &IField::get_Type) == vornFieldTypeGlobalID;
    };
    if (std::ranges::none_of(key, isId)) keys.push_back(std::move(key));
  }
  return keys;
}

// Returns the where clause for the rows with these values. Returns nothing if one of them is null, because an index
// takes any number of nulls.
std::u16string conditionFor(const EditedTable& table, const FieldValues& values) {
  std::u16string condition;
  for (const auto& [field, value] : values) {
    const KeyField column(table.table, field);
    const auto key = column.usableKeyOf(value);
    // An empty result means that no duplicate is possible. Callers must test for it, since a
    // filter with an empty clause would match every row.
    if (!key) return {};
    condition = bothClauses(condition, column.condition({&*key, 1}));
  }
  return condition;
}

// Throws if another row of the session has these values. Returns the stored rows that have only outdated ones.
IdSet findOutdated(PendingEdits& edits, std::optional<int64_t> id, const FieldValues& values) {
  IdSet outdated;
  const EditedTable& table = edits.table();
  const std::u16string condition = conditionFor(table, values);
  if (condition.empty()) return outdated;
  const Ref<IQueryFilter> filter = newFilter(table.oidName.view(), condition);
  // Searches the current values of the rows that have a shown record. The search of the stored
  // rows below ignores the records, so it also finds values that the session has replaced.
  const auto pending = edits.delta().search(edits.delta().filterFor(filter.get(), kIsShownRecord).get());
  const auto stored = table.search(filter.get());
  for (const auto& rows : {pending, stored}) {
    for (Ref<IRow> row; fetchRow(*rows, row);) {
      const int64_t other = ask(*row, &IRow::get_OID);
      // Without an id, as for a new row, this is never equal, and every match counts as another
      // row.
      if (other == id) continue;
      // A match among the records is current, and so is a stored row without a record. A stored
      // row with a record is outdated, or the first search would have thrown for it. If row 7 is
      // stored with 5 and its record says 6, a search for 5 finds only the stored row, and 7 is
      // returned.
      if (rows == pending || !edits.findRecord(other))
        throw Failure(error::DatabaseError,
                      u"Another row has the same value in a unique index." + rowText(table.name.view(), other));
      outdated.add(other);
    }
  }
  return outdated;
}

}  // namespace

void exchangeStored(const EditedTable& table, StoredValues& rows) {
  IdSet ids;
  for (const auto& row : rows) ids.add(row.first);
  const auto cursor = table.update(newFilterForChange(u"*", {}, fidSetOf(ids).get()).get());
  RecycledSlotAccess slots;
  for (Ref<IRow> row; fetchRow(*cursor, row);) {
    const std::span<RowValueSlot> stored = slots.of(*row);
    ChangedSlots changes(*row, stored);
    for (auto& [field, value] : rows.at(ask(*row, &IRow::get_OID))) {
      changes.add(field);
      // The swap leaves the row's former value in `rows`, so a second call with the same map
      // restores what the first one replaced.
      std::swap(stored[field].value, static_cast<VARIANT&>(value));
    }
    check(cursor->UpdateRow(row.get()));
  }
}

void requireUnique(PendingEdits& edits, int64_t id, const FieldValues& changes, std::span<const RowValueSlot> values) {
  for (const UniqueKey& key : uniqueKeysOf(edits.table())) {
    // An index without a changed field cannot get a new duplicate, which saves its two searches.
    if (std::ranges::none_of(key, [&](int32_t field) { return changes.contains(field); })) continue;
    FieldValues wanted;
    for (const int32_t field : key) {
      const auto change = changes.find(field);
      // The key is compared as a whole, so unchanged fields take part with their earlier values.
      // If a row has A and 1 in the two fields and the 1 becomes 2, the search is for A and 2.
      wanted.emplace(field, change == changes.end() ? Variant(values[field].value) : change->second);
    }
    // Only the exception matters here. The outdated rows are not needed, because nothing is stored
    // yet.
    findOutdated(edits, id, wanted);
  }
}

void requireUnique(PendingEdits& edits, const DeltaImages& restored) {
  const EditedTable& table = edits.table();
  const std::vector<UniqueKey> keys = uniqueKeysOf(table);
  for (const auto& [id, image] : restored) {
    const auto mayHaveChanged = [&, &image = image](const UniqueKey& key) {
      return image.isDeleted || std::ranges::any_of(key, [&](int32_t field) { return image.values.contains(field); });
    };
    if (std::ranges::none_of(keys, mayHaveChanged)) continue;
    Ref<IRow> row = edits.findRecord(id);
    // The row is read in its present state, from its record or else from the table. A row that is
    // deleted now, or is in neither place, holds no key.
    if (row ? edits.delta().isDeleted(*row) : !fetchRow(*table.search(filterForRow(id).get()), row)) continue;
    for (const UniqueKey& key : keys) {
      if (!mayHaveChanged(key)) continue;
      FieldValues wanted;
      for (const int32_t field : key) wanted.emplace(field, valueAt(*row, field));
      findOutdated(edits, id, wanted);
    }
  }
}

StoredValues findKeysToEmpty(PendingEdits& edits, IRowBuffer& row) {
  StoredValues outdated;
  const std::vector<UniqueKey> keys = uniqueKeysOf(edits.table());
  if (keys.empty()) return outdated;
  const FieldMap& map = edits.mapFields(row);
  for (const UniqueKey& key : keys) {
    FieldValues wanted;
    for (const int32_t field : key) {
      // The map lists the table's field for each position in the buffer. With the map 0, 4, 2,
      // field 4 is read from position 1. A field that the buffer lacks counts as null, so its key
      // cannot collide.
      const auto place = std::ranges::find(map, field);
      wanted.emplace(field, place == map.end() ? Variant() : valueAt(row, static_cast<int32_t>(place - map.begin())));
    }
    int64_t id = 0;
    const IdSet holders = findOutdated(edits, std::nullopt, wanted);
    // A row that holds several of the keys gets one entry with the fields of all of them.
    for (IdWalk walk; walk.next(holders, id);)
      for (const int32_t field : key) outdated[id].insert_or_assign(field, Variant::null());
  }
  return outdated;
}

IdSet uniqueFieldsOf(const EditedTable& table) {
  IdSet fields;
  for (const UniqueKey& key : uniqueKeysOf(table))
    for (const int32_t field : key) fields.add(field);
  return fields;
}

}  // namespace vorn

/*
 * Finds and changes dependent rows through the workspace's open tables instead of through SQL.
 * holdersLeftBehind takes the rows that are to be deleted and looks up the rows that hold a key
 * which disappears with them, with keysLeftBehind sorting out the keys that survive. It must run
 * while the rows still exist, because their keys are read from the table. remove and clear then
 * write one row at a time with the table's write tools.
 */
#include "storage/relationships/edited_rows.h"

#include <unordered_map>

#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/tables/filters.h"
#include "core/tables/id_set.h"
#include "core/tables/searches.h"
#include "platform/or_throw.h"
#include "storage/table/table.h"

namespace vorn::storage {

std::vector<int64_t> EditedRows::existing(const TableSchema& table, IdList ids) {
  return workspace_.openTable(table.name)->idsOf(newFilter(u"*", {}, selections::idSetOf(ids).get()).get());
}

// Returns the keys of these rows that no other row has.
std::vector<Variant> EditedRows::keysLeftBehind(const KeyField& key, const KeyField& held, IdList ids) {
  IdSet gone;
  for (const int64_t id : ids) gone.add(id);
  KeySearch withSameKeys(key);
  for (const Variant& value : keysOfObjects(key, *selections::idSetOf(ids))) withSameKeys.add(value);
  // Splits the rows that share a key into those that go and those that stay. If rows 1 and 2 go
  // with keys 7 and 8, and row 3 stays with key 7, `left` starts as 7 and 8, `kept` is 7, and only
  // 8 is returned.
  std::unordered_map<RelationKey, Variant, RelationKey::Hash> left;
  std::vector<RelationKey> kept;
  const Ref<ICursor> rows = withSameKeys.open(newFilter(key.idAndKeyColumns()).get(), VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*rows, row);) {
    const Variant value = key.valueIn(*row);
    // Keys are compared in the form that the holder's field gives them. A value that has no such
    // form is passed over.
    const auto heldKey = held.keyOf(value);
    if (!heldKey) continue;
    if (gone.contains(requireObjectId(*row)))
      left.emplace(*heldKey, value);
    else
      kept.push_back(*heldKey);
  }
  // This waits until all rows are read, because a row that stays may come before or after one that
  // goes with the same key.
  for (const RelationKey& each : kept) left.erase(each);
  std::vector<Variant> keys;
  for (const auto& [each, value] : left) keys.push_back(value);
  return keys;
}

std::vector<int64_t> EditedRows::holdersLeftBehind(const KeyReference& reference, IdList ids) {
  const auto& [key, holder] = reference;
  const Ref<Table> holderTable = workspace_.openTable(holder.table->name);
  const KeyField held(*holderTable, holder.field().name);
  KeySearch holders(held);
  if (key.index == key.table->key) {
    for (const int64_t id : ids) holders.add(Variant(id));  // no other row has the same ObjectID
  } else {
    // Other key fields may repeat a value, so a holder counts only if no remaining row has its
    // key.
    const Ref<Table> keyTable = workspace_.openTable(key.table->name);
    for (const Variant& value : keysLeftBehind({*keyTable, key.field().name}, held, ids)) holders.add(value);
  }
  std::vector<int64_t> found;
  const Ref<ICursor> holding = holders.open(newFilter(held.idAndKeyColumns()).get(), VARIANT_TRUE);
  for (Ref<IRow> row; fetchRow(*holding, row);) found.push_back(requireObjectId(*row));
  return found;
}

void EditedRows::remove(const TableSchema& table, IdList ids) {
  const Ref<Table> edited = workspace_.openTable(table.name);
  auto& tools = edited->writeTools();
  for (const int64_t id : ids) edited->removeRow(id, tools);
}

void EditedRows::clear(const KeyColumn& holder, IdList ids) {
  const Ref<Table> edited = workspace_.openTable(holder.table->name);
  auto& tools = edited->writeTools();
  const Variant null = Variant::null();
  for (const int64_t id : ids) {
    Ref<IRow> row;
    // Each id must still have a row, since a failed read throws. The rows before it have been
    // written by then, and this loop does not take them back.
    check(edited->getWholeRow(id, row.out()));
    check(row->put_Value(edited->requireField(holder.field().name), &null));
    edited->writeRow(*row, tools);
  }
}

}  // namespace vorn::storage

#include "storage/relationships/cascade.h"

#include <fmt/format.h>

#include "framework/text/utf8.h"
#include "storage/relationships/edited_rows.h"
#include "storage/schema/delta_tables.h"

namespace vorn::storage {
namespace {

std::string deltaTableOf(const TableSchema& table) { return quotedName(table.name + kDeltaSuffix); }

}  // namespace

bool Cascade::isNeeded(Table& table) {
  if (table.workspace().isApplyingEdits()) return false;
  const auto rules = table.workspace().cascadeRules(table.schemaReadAt(), table.schema()->id);
  return rules && !rules->onDelete.empty();
}

bool Cascade::canReach(Table& table) {
  const auto rules = table.workspace().cascadeRules(table.schemaReadAt(), table.schema()->id);
  return table.isRelationshipClass() || (rules && rules->holdsParts);
}

Cascade::Cascade(Table& table, IdList ids) : workspace_(table.workspace()), mark_(table.schemaReadAt()) {
  findDependents(table.schema()->id, ids);
}

Cascade Cascade::ofSession(Table& table, int64_t id) {
  const IdList ids(&id, 1);
  Cascade cascade(table, {});
  const auto rules = isNeeded(table) ? cascade.workspace_.cascadeRules(cascade.mark_, table.schema()->id) : nullptr;
  if (!rules) return cascade;
  for (const DeleteRule& rule : rules->onDelete) {
    const KeyReference& reference = rule.reference;
    std::vector<int64_t> left = cascade.holdersLeftBehind(reference, ids);
    if (!left.empty() && findDeltaTable(cascade.workspace_.connection(), reference.key.table->id)) {
      if (cascade.hasNewKey(reference.key, id)) continue;
      // The session may have given the key to another row, whose record is saved later.
      left = cascade.withoutRecordedKey(reference, left);
    }
    cascade.apply(rule, std::move(left));
  }
  return cascade;
}

// Returns those of the holders whose key no edited row has.
std::vector<int64_t> Cascade::withoutRecordedKey(const KeyReference& reference, IdList holders) {
  const auto& [key, holder] = reference;
  return selectIds(fmt::format("SELECT {0} FROM {1} WHERE {0} {2} AND {3} NOT IN "
                               "(SELECT +{4} FROM {5} WHERE {6} = 0 AND {4} IS NOT NULL)",
                               kRowId, holder.table->sqlName, amongIds(holders), holder.field().sqlName,
                               key.field().sqlName, deltaTableOf(*key.table), toUtf8(kDeltaIsDeleted)),
                   holders);
}

// Whether an edit session has inserted the row or changed its key.
bool Cascade::hasNewKey(const KeyColumn& key, int64_t id) {
  const std::string select = fmt::format(
      "SELECT 1 FROM {table} AS stored JOIN {delta} AS edit ON edit.{rowid} = stored.{rowid} "
      "WHERE stored.{rowid} = ? AND (edit.{isNew} <> 0 OR edit.{key} IS NOT stored.{key})",
      fmt::arg("rowid", kRowId), fmt::arg("table", key.table->sqlName), fmt::arg("key", key.field().sqlName),
      fmt::arg("delta", deltaTableOf(*key.table)), fmt::arg("isNew", toUtf8(kDeltaIsNew)));
  return workspace_.connection().prepare(select, id).number();
}

// Keys are cleared last, because the rows that hold them may yet be deleted through another relationship class.
void Cascade::run() {
  for (; !toDelete_.empty(); toDelete_.pop_front()) remove(toDelete_.front());
  for (const auto& [holder, ids] : toClear_) clear(holder, ids);
}

void Cascade::fireEvents() noexcept {
  for (auto& [classId, events] : deleted_) events.fire();
  for (const auto& [classId, ids] : changed_)
    if (const Ref<Table> table = workspace_.findOpen(classId))
      for (const int64_t id : ids) table->notifyUpdated(id);
}

void Cascade::findDependents(int32_t classId, IdList ids) {
  const auto rules = ids.empty() ? nullptr : workspace_.cascadeRules(mark_, classId);
  if (!rules) return;
  for (const DeleteRule& rule : rules->onDelete) apply(rule, holdersLeftBehind(rule.reference, ids));
}

void Cascade::apply(const DeleteRule& rule, std::vector<int64_t> holders) {
  if (holders.empty()) return;
  if (rule.action == DeleteRule::Action::ClearKey)
    toClear_.emplace_back(rule.reference.holder, std::move(holders));
  else
    toDelete_.push_back({rule.reference.holder.table, std::move(holders), rule.parts});
}

// Returns the rows that hold a key of these rows, unless another row has that key too. The unary plus makes the
// holder's column decide how values compare, as in a search for the key; so that column's index is used.
std::vector<int64_t> Cascade::holdersLeftBehind(const KeyReference& reference, IdList ids) {
  if (workspace_.isEditingTables()) return EditedRows(workspace_).holdersLeftBehind(reference, ids);
  // The first form searches the indexes of both keys and needs no temporary table. SQLite evaluates its search for
  // another row with the key just once. Only if there is one, each holder is compared with it, because the columns may
  // compare differently. For many rows with the same key, that would take too long.
  constexpr char kOfOneRow[] =
      "SELECT holder.{rowid} FROM {table} AS gone CROSS JOIN {holders} AS holder ON holder.{held} = +gone.{key} "
      "WHERE gone.{rowid} {among} AND NOT (EXISTS (SELECT 1 FROM {table} AS kept WHERE kept.{key} = "
      "(SELECT {key} FROM {table} WHERE {rowid} {among}) AND NOT kept.{rowid} {among}) "
      "AND EXISTS (SELECT 1 FROM {table} AS kept WHERE kept.{key} = gone.{key} AND kept.{rowid} <> gone.{rowid} "
      "AND holder.{held} = +kept.{key}))";
  constexpr char kOfSeveralRows[] =
      "SELECT holder.{rowid} FROM {holders} AS holder "
      "WHERE holder.{held} IN (SELECT +gone.{key} FROM {table} AS gone WHERE gone.{rowid} {among}) "
      "AND holder.{held} NOT IN (SELECT +kept.{key} FROM {table} AS kept WHERE kept.{rowid} NOT {among} "
      "AND kept.{key} IN (SELECT gone.{key} FROM {table} AS gone WHERE gone.{rowid} {among}))";
  return selectIds(
      fmt::format(fmt::runtime(ids.size() == 1 ? kOfOneRow : kOfSeveralRows), fmt::arg("rowid", kRowId),
                  fmt::arg("among", amongIds(ids)), fmt::arg("table", reference.key.table->sqlName),
                  fmt::arg("key", reference.key.field().sqlName), fmt::arg("holders", reference.holder.table->sqlName),
                  fmt::arg("held", reference.holder.field().sqlName)),
      ids);
}

void Cascade::remove(const Batch& batch) {
  const int32_t classId = batch.table->id;
  const std::vector<int64_t> ids = existing(*batch.table, batch.ids);
  if (ids.empty()) return;
  findDependents(classId, ids);
  if (batch.parts) toDelete_.push_back({batch.parts->holder.table, holdersLeftBehind(*batch.parts, ids)});
  if (Table* open = workspace_.findOpen(classId)) deleted_.try_emplace(classId, *open).first->second.add(ids);
  if (workspace_.isEditingTables())
    EditedRows(workspace_).remove(*batch.table, ids);
  else
    RowWriter(workspace_.connection(), batch.table).removeAll(ids);
}

void Cascade::clear(const KeyColumn& holder, IdList ids) {
  const TableSchema& table = *holder.table;
  const std::vector<int64_t> left = existing(table, ids);
  if (left.empty()) return;
  if (!holder.field().nullable)
    throw Failure(error::FieldNotNullable,
                  table.name + u"." + holder.field().name + u" refers to a row to be deleted.");
  if (workspace_.isEditingTables())
    EditedRows(workspace_).clear(holder, left);
  else
    clearStored(holder, left);
  if (Table* open = workspace_.findOpen(table.id); open && open->hasSinks<IObjectClassEvents>())
    changed_[table.id].insert(left.begin(), left.end());
}

void Cascade::clearStored(const KeyColumn& holder, IdList ids) {
  const TableSchema& table = *holder.table;
  Statement update = workspace_.connection().prepare(
      fmt::format("UPDATE {} SET {} = NULL WHERE {} {}", table.sqlName, holder.field().sqlName, kRowId, amongIds(ids)));
  bindIds(update, 1, ids);
  update.run();
  if (workspace_.connection().changedRows() < std::ssize(ids)) throwLeftOut(table);
  workspace_.connection().history().rowWrites(table.name) += ids.size();
}

std::vector<int64_t> Cascade::existing(const TableSchema& table, IdList ids) {
  if (workspace_.isEditingTables()) return EditedRows(workspace_).existing(table, ids);
  return selectIds(fmt::format("SELECT {0} FROM {1} WHERE {0} {2}", kRowId, table.sqlName, amongIds(ids)), ids);
}

std::vector<int64_t> Cascade::selectIds(const std::string& sql, IdList ids) {
  std::vector<int64_t> found;
  Statement rows = workspace_.connection().prepare(sql);
  bindIds(rows, 1, ids);
  while (rows.step()) found.push_back(rows.integer(0));
  return found;
}

}  // namespace vorn::storage

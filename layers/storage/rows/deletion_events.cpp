#include "storage/rows/deletion_events.h"

#include "storage/cursors/row_walk.h"

namespace vorn::storage {

bool DeletionEvents::areWanted(Table& table) noexcept {
  return table.schema()->key >= 0 && (table.hasSinks<IObjectClassEvents>() || table.hasSinks<IRowDeletionEvents>());
}

void DeletionEvents::add(const std::vector<int64_t>& ids) {
  if (ids.empty() || !areWanted(*table_)) return;
  ids_.insert(ids_.end(), ids.begin(), ids.end());
  if (!table_->hasSinks<IObjectClassEvents>()) return;
  if (table_->showsEdits()) {
    for (const int64_t id : ids) {
      Ref<IRow> row;
      check(table_->getWholeRow(id, row.out()));
      if (auto object = query<IObject>(row)) edited_.push_back(std::move(object));
    }
    return;
  }
  if (!spool_) {
    const Table::Schema& schema = table_->currentSchema();
    maker_.emplace(*table_, schema);
    spool_.emplace(static_cast<int>(schema->fields.size()));
  }
  for (RowWalk walk(*table_, TableQuery(*table_->schema(), nullptr), ids); walk.next();) {
    spool_->add(walk.values());
    maker_->refill(walk.values());  // a row that cannot be read fails the call before the commit
  }
}

void DeletionEvents::fire() {
  table_->notifyDeleted(ids_);
  for (const Ref<IObject>& object : edited_) fireFor(*object);
  while (sqlite3_stmt* values = spool_ ? spool_->next() : nullptr)
    if (const auto object = query<IObject>(maker_->make(values))) fireFor(*object);
}

void DeletionEvents::fireFor(IObject& object) {
  table_->fire(&IObjectClassEvents::OnDelete, &object);
  check(query<IRowImpl>(&object)->MarkDeleted());
}

}  // namespace vorn::storage

/*
 * Collects what the sinks need before rows are deleted and notifies them afterwards. add notes the
 * ids and, for sinks that take objects, prepares row objects or spools raw values. fire first
 * reports all ids together, then goes through the prepared objects and finally the spooled rows,
 * one at a time.
 */
#include "storage/rows/deletion_events.h"

#include "storage/cursors/row_walk.h"

namespace vorn::storage {

bool DeletionEvents::areWanted(Table& table) noexcept {
  return table.schema()->key >= 0 && (table.hasSinks<IObjectClassEvents>() || table.hasSinks<IRowDeletionEvents>());
}

void DeletionEvents::add(const std::vector<int64_t>& ids) {
  constexpr size_t kMostObjects = 10;
  if (ids.empty() || !areWanted(*table_)) return;
  ids_.insert(ids_.end(), ids.begin(), ids.end());
  if (!table_->hasSinks<IObjectClassEvents>()) return;
  const auto keep = [&](const Ref<IRow>& row) {
    if (auto object = query<IObject>(row)) objects_.push_back(std::move(object));
  };
  if (table_->showsEdits()) {
    for (const int64_t id : ids) {
      Ref<IRow> row;
      check(table_->getWholeRow(id, row.out()));
      keep(row);
    }
    return;
  }
  if (!maker_) maker_.emplace(*table_, table_->currentSchema());
  for (RowWalk walk(*table_, TableQuery(*table_->schema(), nullptr, table_->connection()), ids); walk.next();) {
    // The limit counts the objects kept so far, over all calls of add. If the first call walks 25
    // rows, 10 normally become objects and 15 go to the spool.
    if (objects_.size() < kMostObjects) {
      keep(maker_->make(walk.values()));
      continue;
    }
    if (!spool_) spool_.emplace(static_cast<int>(table_->schema()->fields.size()));
    spool_->add(walk.values());
    maker_->refill(walk.values());  // a row that cannot be read fails the call before the commit
  }
}

void DeletionEvents::fire() noexcept {
  table_->notifyDeleted(ids_);
  for (const Ref<IObject>& object : objects_) fireFor(*object);
  static_cast<void>(guard([&] {
    while (sqlite3_stmt* values = spool_ ? spool_->next() : nullptr) {
      Ref<IObject> object;
      // This inner guard confines a failure to one row, so the loop goes on with the next.
      static_cast<void>(guard([&] { object = query<IObject>(maker_->make(values)); }));
      if (object) fireFor(*object);
    }
  }));
}

void DeletionEvents::fireFor(IObject& object) noexcept {
  // The sinks run before the row is marked as deleted.
  table_->fire(&IObjectClassEvents::OnDelete, &object);
  if (const auto row = query<IRowImpl>(&object)) static_cast<void>(row->MarkDeleted());
}

}  // namespace vorn::storage

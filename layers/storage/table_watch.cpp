#include "storage/table_watch.h"

#include <algorithm>

#include "interfaces/errors.h"

namespace vorn::storage {

// The database counts its changes of tables, those of other processes too. Those that were undone it
// counts back, and then again.
int64_t TableWatch::schemaVersion() const { return connection_.prepare("PRAGMA schema_version").number(); }

void TableWatch::note() {
  schemaVersion_ = schemaVersion();
  rollbacks_ = connection_.rollbacks();
}

bool TableWatch::isUnchanged() const {
  return schemaVersion() == schemaVersion_ && connection_.rollbacks() == rollbacks_;
}

bool TableWatch::isSame() const {
  if (currentName(connection_, *table_) != table_->name) return false;
  if (isCurrent(connection_, *table_)) return true;
  const TableSchema now = loadTable(connection_, table_->name);
  return std::ranges::all_of(fields_, [&](int field) {
    const int same = now.find(table_->fields[field].name);
    return same >= 0 && now.fields[same].type == table_->fields[field].type;
  });
}

void TableWatch::require() {
  if (!isOther_ && isUnchanged()) return;
  isOther_ = isOther_ || !isSame();
  if (isOther_) throw Failure(error::CursorInvalidated, table_->name);
  note();
}

}  // namespace vorn::storage

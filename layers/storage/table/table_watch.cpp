/*
 * Revalidates a cursor's table after schema changes: comparing marks settles the usual case, and
 * only a different mark leads to reading the schema again.
 */
#include "storage/table/table_watch.h"

#include <algorithm>

#include <vorn/errors.h>

namespace vorn::storage {

bool TableWatch::isSame() const {
  if (currentName(connection_, *table_) != table_->name) return false;
  if (isCurrent(connection_, *table_)) return true;
  // Fields are matched by name, so one may move to another position, but its type must stay.
  const TableSchema now = loadTable(connection_, table_->name);
  return std::ranges::all_of(fields_, [&](int field) {
    const int same = now.find(table_->fields[field].name);
    return same >= 0 && now.fields[same].type == table_->fields[field].type;
  });
}

void TableWatch::require() {
  const SchemaMark now = connection_.history().schemaMark();
  if (!isInvalid_ && now == mark_) return;
  isInvalid_ = isInvalid_ || !isSame();
  if (isInvalid_) throw Failure(error::CursorInvalidated, table_->name);
  mark_ = now;
}

}  // namespace vorn::storage

// Detects schema changes that invalidate an open cursor.
#pragma once

#include <memory>
#include <vector>

#include "storage/schema/schema.h"

namespace vorn::storage {

class TableWatch {
 public:
  // `table` is the schema that was current at `mark`. The `fields` must keep their names and types.
  TableWatch(Connection& connection, std::shared_ptr<const TableSchema> table, SchemaMark mark,
             const std::vector<int>& fields)
      : connection_(connection), table_(std::move(table)), mark_(mark), fields_(fields) {}

  // Throws CursorInvalidated if the table was dropped or renamed, or lost a watched field. A new table with
  // the same name does not count as the same table.
  void require();

 private:
  bool isSame() const;

  Connection& connection_;
  const std::shared_ptr<const TableSchema> table_;
  SchemaMark mark_;  // the mark at the last successful check
  const std::vector<int> fields_;
  bool isInvalid_ = false;  // once set, it stays set
};

}  // namespace vorn::storage

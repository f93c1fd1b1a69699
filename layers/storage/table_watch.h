// Tells whether a table is still the one with which somebody began to work.
#pragma once

#include <memory>
#include <vector>

#include "storage/schema.h"

namespace vorn::storage {

class TableWatch {
 public:
  // Of the fields, those must stay as they are.
  TableWatch(Connection& connection, std::shared_ptr<const TableSchema> table, const std::vector<int>& fields)
      : connection_(connection), table_(std::move(table)), fields_(fields) {}

  // Before others can change it.
  void note();
  bool isUnchanged() const;  // since then; so are all other tables
  // Raises CursorInvalidated when it was dropped or lost a field, even if another one has its name now.
  void require();

 private:
  int64_t schemaVersion() const;
  bool isSame() const;

  Connection& connection_;
  const std::shared_ptr<const TableSchema> table_;
  const std::vector<int> fields_;
  int64_t schemaVersion_ = -1;
  uint64_t rollbacks_ = 0;
  bool isOther_ = false;
};

}  // namespace vorn::storage

// Tells whether a table is still the one with which somebody began to work.
#pragma once

#include <memory>
#include <vector>

#include "storage/schema/schema.h"

namespace vorn::storage {

class TableWatch {
 public:
  // The table was so at the mark. Of its fields, these must stay as they are.
  TableWatch(Connection& connection, std::shared_ptr<const TableSchema> table, Connection::SchemaMark mark,
             const std::vector<int>& fields)
      : connection_(connection), table_(std::move(table)), mark_(mark), fields_(fields) {}

  // Raises CursorInvalidated when it was dropped or lost a field, even if another one has its name now.
  void require();

 private:
  bool isSame() const;

  Connection& connection_;
  const std::shared_ptr<const TableSchema> table_;
  Connection::SchemaMark mark_;  // when it was the same for the last time
  const std::vector<int> fields_;
  bool isOther_ = false;
};

}  // namespace vorn::storage

// Writes the rows of a table.
//
// Whoever calls has told the connection that something is going to be written.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "storage/cursors/table_query.h"
#include "storage/table/row_values.h"

namespace vorn::storage {

class RowWriter {
 public:
  RowWriter(Connection& connection, std::shared_ptr<const TableSchema> table)
      : connection_(connection), table_(std::move(table)), memory_(table_->fields.size()) {}

  // Answers the row's number: `id`, or the next one when that is 0.
  int64_t insert(const RowValues& values, int64_t id, std::u16string_view globalId);
  // What the buffer says was written, and the shape when it changed in place. False: there is no such row.
  bool update(const RowValues& values, int64_t id, bool shapeChanged = false);
  // The same in all rows that the query finds; each keeps its GlobalID.
  void updateAll(const RowValues& values, const TableQuery& query);
  bool remove(int64_t id);
  void removeAll(const TableQuery& query);

 private:
  void bind(Statement& statement, int parameter, int field, const VARIANT& value);
  Statement prepareUpdate(const RowValues& values, bool shapeChanged, std::string_view rows, int except = -1);

  Connection& connection_;
  const std::shared_ptr<const TableSchema> table_;
  Statement insert_;
  std::vector<std::string> memory_;  // of the texts and bytes that a statement refers to
};

}  // namespace vorn::storage

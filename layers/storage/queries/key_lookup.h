// Finds single rows of a query's result by the values of some fields. The statement is prepared once.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "storage/queries/query_schema.h"
#include "storage/rows/row_maker.h"

namespace vorn::storage {

class KeyLookup {
 public:
  // The connection and the table must outlive this object.
  KeyLookup(Connection& connection, ITable& result, const std::shared_ptr<const QuerySchema>& schema,
            std::span<const int32_t> fields);

  bool isFor(std::span<const int32_t> fields) const noexcept { return std::ranges::equal(fields, fields_); }
  // Returns the first row with these values, one for each field, or null. A null value finds null.
  Ref<IRow> find(const VARIANT* values);

 private:
  Connection& connection_;
  const std::shared_ptr<const QuerySchema> schema_;
  const std::vector<int32_t> fields_;
  std::string sql_;
  RowMaker rows_;
};

}  // namespace vorn::storage

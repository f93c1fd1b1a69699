// Evaluates a where clause on joined rows.
#pragma once

#include <string_view>
#include <vector>

#include "core/sql/sql_query.h"
#include "joins/join/join_settings.h"

namespace vorn::joins {

class JoinedRowTest {
 public:
  // Throws InvalidSql, also for a subquery, and FieldNotFound for a column that is not a field of the joined table.
  JoinedRowTest(const JoinSettings& join, std::u16string_view whereClause);

  // Where the value of each column comes from, as in JoinedFields::map.
  const std::vector<int32_t>& origins() const noexcept { return origins_; }
  // A missing destination row counts as a row of nulls.
  bool passes(IRow* source, IRow* destination);

 private:
  SqlQuery query_;
  int32_t sourceFieldCount_;
  std::vector<int32_t> origins_;
  std::vector<Variant> values_;
};

}  // namespace vorn::joins

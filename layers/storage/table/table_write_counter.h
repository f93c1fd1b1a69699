// Reports how often a table was written.
#pragma once

#include <optional>

#include <vorn/write_counts.h>

#include "storage/sqlite/connection.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableWriteCounter : public TableEntry<TableWriteCounter, ITableWriteCounts> {
 public:
  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override;

 private:
  // What TableWriteCounts::others follows.
  struct OtherChanges {
    int64_t dataVersion = 0;
    uint64_t clientWrites = 0;
    std::shared_ptr<const TableSchema> schema;
    int64_t ownChanges = 0;  // only for a view or a system table, whose rows change without being counted
    friend bool operator==(const OtherChanges&, const OtherChanges&) = default;
  };

  void checkForOtherChanges();

  std::optional<ContentMark> checkedAt_;
  OtherChanges seen_;
  uint64_t others_ = 0;
  const uint64_t* rowWrites_ = nullptr;  // the connection's count for seen_.schema
};

}  // namespace vorn::storage

// The rowids that a spatial search has to test; see TableQuery::candidates.
#pragma once

#include <vector>

#include "storage/cursors/table_query.h"
#include "storage/sqlite/id_list.h"

namespace vorn::storage {

// Reads the spatial index while the search runs, so that the first rows of a wide window cost little.
class CandidateIds final : private IdSource {
 public:
  // Binds this object, which must outlive the statement's execution, to a statement from selectAmongCandidates. This
  // may park readers. Does nothing if the query has no candidates.
  void bind(const TableQuery& query, Connection& connection, Statement& statement);

 private:
  int next(IdList& ids) noexcept override;
  void reset() noexcept override;

  Statement index_;
  std::vector<int64_t> batch_;
  size_t batchSize_ = 0;
};

}  // namespace vorn::storage

#include "storage/cursors/candidate_ids.h"

#include <algorithm>
#include <new>

namespace vorn::storage {
namespace {

// The first rows of a spatial search should cost little. But each batch reads the table once, in the order of its rows,
// which may be far from the order of the spatial index. So there are few batches: of 256, 4096, a million and all
// others.
constexpr size_t kFirstBatch = 256;
constexpr size_t sizeAfter(size_t batch) { return batch * batch / 16; }

}  // namespace

void CandidateIds::bind(const TableQuery& query, Connection& connection, Statement& statement) {
  if (query.candidates().empty()) return;
  index_ = connection.prepare(query.candidates());
  query.bind(index_);
  bindIds(statement, 1, *this);
}

void CandidateIds::reset() noexcept {
  index_.reset();
  batchSize_ = kFirstBatch;
}

int CandidateIds::next(IdList& ids) noexcept {
  int result = SQLITE_ROW;
  try {
    batch_.clear();
    while (batch_.size() < batchSize_ && (result = sqlite3_step(index_.get())) == SQLITE_ROW)
      batch_.push_back(index_.integer(0));
  } catch (const std::bad_alloc&) {
    return SQLITE_NOMEM;
  }
  if (result != SQLITE_ROW) {
    index_.reset();
    if (result != SQLITE_DONE) return result;
  }
  batchSize_ = result == SQLITE_DONE ? 0 : sizeAfter(batchSize_);
  std::ranges::sort(batch_);
  ids = batch_;
  return SQLITE_OK;
}

}  // namespace vorn::storage

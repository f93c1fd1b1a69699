#include "storage/sqlite/candidate_ids.h"

#include <algorithm>

#include "platform/answer.h"

namespace vorn::storage {
namespace {

// Each batch reads the table once, in the order of its rows, which may be far from the order of the spatial index. So
// there are few batches: of 256, 4096, a million and all others.
constexpr size_t kFirstBatch = 256;
constexpr size_t sizeAfter(size_t batch) { return batch * batch / 16; }
// While the window is being read, one id is returned for this many that are read. Testing its row takes about as long.
constexpr size_t kIdsPerTest = 4;

int codeOf(HRESULT failure) noexcept { return failure == E_OUTOFMEMORY ? SQLITE_NOMEM : SQLITE_MISMATCH; }

}  // namespace

void CandidateIds::stop() noexcept {
  from_.window.reset();
  from_.all.reset();
}

bool CandidateIds::isInSet(int64_t id) const {
  VARIANT_BOOL isFound = VARIANT_TRUE;
  if (from_.set) check(from_.set->Find(id, &isFound));
  return isFound != VARIANT_FALSE;
}

int CandidateIds::find(int64_t id) const noexcept {
  int result = SQLITE_DONE;
  const HRESULT searched = guard([&] { result = isInSet(id) && !isSkipped(id) ? SQLITE_ROW : SQLITE_DONE; });
  return succeeded(searched) ? result : codeOf(searched);
}

int CandidateIds::first(int64_t& id) noexcept {
  stop();
  found_.clear();
  at_ = 0;
  batchSize_ = kFirstBatch;
  last_ = INT64_MIN;
  isReadingWindow_ = static_cast<bool>(from_.window);
  const HRESULT started = guard([&] { setIds_ = from_.set ? ask(*from_.set, &IFIDSet::get_IDs) : nullptr; });
  return succeeded(started) ? next(id) : codeOf(started);
}

int CandidateIds::next(int64_t& id) noexcept {
  int result = SQLITE_DONE;
  const HRESULT stepped = guard([&] {
    do result = step(id);
    while (result == SQLITE_ROW && isSkipped(id));
  });
  if (failed(stepped)) result = codeOf(stepped);
  if (result != SQLITE_ROW) stop();
  return result;
}

int CandidateIds::step(int64_t& id) {
  if (from_.set || from_.all) {
    if (!from_.window) return nextOfAll(id);
    if (isReadingWindow_) {
      if (const int result = readWindow(from_.isForWriting ? SIZE_MAX : kIdsPerTest); result != SQLITE_OK)
        return result;
      if (isReadingWindow_) return nextOfAll(id);
      std::ranges::sort(found_);
      at_ = std::ranges::upper_bound(found_, last_) - found_.begin();
    }
  } else if (at_ == found_.size() && isReadingWindow_) {
    found_.clear();
    at_ = 0;
    if (const int result = readWindow(batchSize_); result != SQLITE_OK) return result;
    batchSize_ = sizeAfter(batchSize_);
    std::ranges::sort(found_);
  }
  if (at_ == found_.size()) return SQLITE_DONE;
  id = found_[at_++];
  return SQLITE_ROW;
}

int CandidateIds::nextOfAll(int64_t& id) {
  int result = SQLITE_DONE;
  if (setIds_)
    result = fetched(setIds_->Next(&id)) ? SQLITE_ROW : SQLITE_DONE;
  else if ((result = sqlite3_step(from_.all.get())) == SQLITE_ROW)
    id = from_.all.integer(0);
  last_ = id;
  return result;
}

// Reads up to `count` more ids. The enclosing statement reports an error of this one, so its code must be kept.
int CandidateIds::readWindow(size_t count) {
  for (; count && isReadingWindow_; --count) {
    const int result = sqlite3_step(from_.window.get());
    isReadingWindow_ = result == SQLITE_ROW;
    if (result == SQLITE_DONE) from_.window.reset();
    if (!isReadingWindow_) return result == SQLITE_DONE ? SQLITE_OK : result;
    if (const int64_t id = from_.window.integer(0); isInSet(id)) found_.push_back(id);
  }
  return SQLITE_OK;
}

}  // namespace vorn::storage

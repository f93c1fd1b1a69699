// The ids of the rows that a search has to test: those of a set, those in a window of a spatial index, or those in
// both. The first rows cost little, however many ids there are.
//
// The ids in a window come in the order of the spatial index, in growing batches. As an edit can change that order, the
// pages of a search need ascending ids. These come from the set, or from the list of all features in the index, until
// the window has been read in the meantime. From then on they come from the window. So the search costs at most about
// twice as much as the better of the two ways. A search with a set and a window does the same.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <vector>

#include <vorn/id_sets.h>
#include <vorn/ref.h>

#include "core/tables/skipped_ids.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Each member may be null, except that there is a set or a window.
struct CandidateSources {
  Ref<IFIDSet> set;   // must not change
  SharedIds skipped;  // ids to leave out; may be null
  Statement window;   // selects the ids in the window
  Statement all;  // selects at least these ids, in ascending order. Null if any order will do, or if there is a set.
  // Whether to read the window before the first id is returned, because the enclosing statement writes to the index.
  bool isForWriting = false;
};

class CandidateIds {
 public:
  CandidateIds() noexcept = default;
  explicit CandidateIds(CandidateSources sources) noexcept : from_(std::move(sources)) {}

  // These return SQLITE_ROW if there is an id, SQLITE_DONE if there is none, or an error.
  int first(int64_t& id) noexcept;
  int next(int64_t& id) noexcept;
  // Whether the search has to test this id: it is in the set, if there is one, and not skipped. The window is left to
  // the test of the row's shape.
  int find(int64_t id) const noexcept;
  // Ends the statements.
  void stop() noexcept;

 private:
  int step(int64_t& id);
  int nextOfAll(int64_t& id);
  int readWindow(size_t count);
  bool isSkipped(int64_t id) const noexcept { return from_.skipped && from_.skipped->contains(id); }
  bool isInSet(int64_t id) const;

  CandidateSources from_;
  Ref<IEnumIDs> setIds_;
  bool isReadingWindow_ = false;
  std::vector<int64_t> found_;  // in the window
  size_t at_ = 0;
  size_t batchSize_ = 0;
  int64_t last_ = 0;  // the id that nextOfAll returned
};

}  // namespace vorn::storage

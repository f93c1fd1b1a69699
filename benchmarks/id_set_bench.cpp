// Compares a set of ObjectIDs with the cheapest alternative: an array that is sorted once.
#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include <vorn/id_sets.h>
#include <vorn/ref.h>

#include "pairs.h"

namespace vorn {
namespace {

// The ids from 1 to 1,000,000 in a shuffled order that the fixed seed repeats, so both sides add
// and look up the same sequence.
const std::vector<int64_t>& ids() {
  static const std::vector<int64_t> ids = [] {
    std::vector<int64_t> ids(1000000);
    std::iota(ids.begin(), ids.end(), 1);
    std::ranges::shuffle(ids, std::mt19937(1));
    return ids;
  }();
  return ids;
}

// Fills a new set in each iteration and then looks up each id, all of which are present.
void ours(benchmark::State& state) {
  for (auto _ : state) {
    const auto set = create<IFIDSet>(CLSID_FIDSet);
    for (const int64_t id : ids()) static_cast<void>(set->Add(id));
    VARIANT_BOOL found = VARIANT_FALSE;
    for (const int64_t id : ids()) {
      static_cast<void>(set->Find(id, &found));
      benchmark::DoNotOptimize(found);
    }
  }
}
void bare(benchmark::State& state) {
  for (auto _ : state) {
    // Sorts a copy, since the shared ids have to stay shuffled for the lookups. Copying and
    // sorting are timed as the counterpart of adding to the set.
    std::vector<int64_t> sorted = ids();
    std::ranges::sort(sorted);
    for (const int64_t id : ids()) benchmark::DoNotOptimize(std::ranges::binary_search(sorted, id));
  }
}
const Pair pair("id set", ours, bare);

}  // namespace
}  // namespace vorn

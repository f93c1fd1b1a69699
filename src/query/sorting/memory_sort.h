// Sorts by reading every row once and keeping only its keys.
#pragma once

#include <span>

#include <vorn/progress.h>

#include "query/sorting/sort_request.h"

namespace vorn::sorting {

// Returns the ObjectIDs in the order of the fields `names`. Throws on a failure, and E_ABORT if `tracker` cancels.
std::vector<int64_t> sortInMemory(const SortRequest& request, std::span<const std::u16string> names,
                                  ITrackCancel* tracker);

}  // namespace vorn::sorting

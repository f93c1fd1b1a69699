// Resizes lists to a number of elements that a caller chooses.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "platform/failure.h"

namespace vorn {

// Replaces the elements by `count` new ones; a negative number counts as 0. More than a million fail with
// E_OUTOFMEMORY before anything is allocated, because the system may end a process that uses up the memory.
template <class T>
[[nodiscard]] HRESULT resetList(std::vector<T>& list, int32_t count) noexcept {
  constexpr int32_t kMost = 1'000'000;
  list.clear();
  return guard([&] {
    if (count > kMost) throw std::bad_alloc();
    list.resize(std::max(count, 0));
  });
}

}  // namespace vorn

// Where an operation stands in its interface's table, counted with the three of IUnknown.
#pragma once

#include <cstddef>
#include <cstring>

namespace vorn {

template <class Member>
size_t slotOf(Member member) {
  static_assert(sizeof member == 2 * sizeof(ptrdiff_t));
  ptrdiff_t offset = 0;
  std::memcpy(&offset, &member, sizeof offset);
  return (offset - 1) / sizeof(void*);
}

}  // namespace vorn

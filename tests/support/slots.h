// Finds a method's vtable slot. The three IUnknown methods are slots 0 to 2.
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

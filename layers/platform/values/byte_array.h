// Creates an array of bytes inside a VARIANT.
#pragma once

#include <algorithm>

#include "platform/values/variant.h"

namespace vorn {

// Returns a copy of a range of char or uint8_t as VT_ARRAY | VT_UI1. Throws if allocation fails.
template <std::ranges::contiguous_range Bytes>
Variant byteArrayOf(const Bytes& bytes) {
  using Byte = std::ranges::range_value_t<Bytes>;
  static_assert(sizeof(Byte) == 1);
  Variant array = makeArray(VT_UI1, std::size(bytes));
  std::ranges::copy(bytes, elementsOf<Byte>(array).begin());
  return array;
}

}  // namespace vorn

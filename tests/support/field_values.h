// Values of fields at their limits.
#pragma once

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include <vorn/time_values.h>

#include "platform/values/variant.h"

namespace vorn {

// The limits of a numeric type, zero, null and `odd`.
template <class T>
std::vector<Variant> numbers(T odd) {
  using Limits = std::numeric_limits<T>;
  std::vector<Variant> all{Limits::lowest(), Limits::max(), T{0}, odd, Variant::null()};
  if (Limits::has_infinity) all.insert(all.end(), {Limits::infinity(), -Limits::infinity(), Limits::denorm_min()});
  return all;
}

// A timestamp with a UTC offset, such as 2024-05-06T07:08:09+02:00.
inline Variant moment(const char16_t* text) {
  const auto value = create<ITimestampOffset>(CLSID_TimestampOffset);
  EXPECT_EQ(value->put_Text(BString(text)), S_OK) << toUtf8(text);
  return value;
}

}  // namespace vorn

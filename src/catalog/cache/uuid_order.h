// Sorts UUIDs like their text, and so like an ORDER BY in SQL.
#pragma once

#include <cstring>
#include <tuple>

#include <vorn/guid.h>

namespace vorn::catalog {

struct UuidOrder {
  bool operator()(const Guid& a, const Guid& b) const noexcept {
    const auto start = std::tie(a.Data1, a.Data2, a.Data3) <=> std::tie(b.Data1, b.Data2, b.Data3);
    return start != 0 ? start < 0 : std::memcmp(a.Data4, b.Data4, sizeof a.Data4) < 0;
  }
};

}  // namespace vorn::catalog

// Hash containers whose insert functions return 1 if the key was already present, otherwise 0.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace vorn {

struct AddressHash {
  size_t operator()(uint64_t key) const noexcept { return static_cast<uint32_t>(key) >> 4; }  // skips alignment bits
};

// The key is an address or any other 64-bit value.
class PtrHashMap : public std::unordered_map<uint64_t, void*, AddressHash> {
 public:
  using unordered_map::unordered_map;
  int32_t SetAt(uint64_t key, void* value) { return !insert_or_assign(key, value).second; }
  void RemoveAll() noexcept { clear(); }
};

using StringHashSet = std::unordered_set<std::u16string>;
inline int32_t InsertStringHashSet(StringHashSet& set, std::u16string_view text) { return !set.emplace(text).second; }

}  // namespace vorn

// Ids of classes and interfaces.
#pragma once

#include <bit>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>

namespace vorn {

// Holds a 128-bit id that is parsed from its text during compilation and then compared and hashed
// as raw memory. Equality and the hash both read the object as two 64-bit halves, so equal ids
// hash alike. This relies on the 16 bytes without padding that the static_assert checks.
struct Guid {
  uint32_t Data1 = 0;
  uint16_t Data2 = 0;
  uint16_t Data3 = 0;
  uint8_t Data4[8] = {};

  constexpr Guid() = default;

  // Parses a literal such as Guid{"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268"}. A malformed id does not compile.
  consteval explicit Guid(const char (&text)[37]) {
    if (text[8] != '-' || text[13] != '-' || text[18] != '-' || text[23] != '-') throw "dash missing";
    Data1 = digits(text, 8);
    Data2 = static_cast<uint16_t>(digits(text + 9, 4));
    Data3 = static_cast<uint16_t>(digits(text + 14, 4));
    // Skips the dash at 23: byte 1 is read at 19 + 2 = 21, but byte 2 at 20 + 4 = 24.
    for (size_t i = 0; i < 8; ++i) Data4[i] = static_cast<uint8_t>(digits(text + (i < 2 ? 19 : 20) + 2 * i, 2));
  }

  // QueryInterface compares many ids, and most differ in the first half already.
  friend constexpr bool operator==(const Guid& a, const Guid& b) {
    const auto left = std::bit_cast<Halves>(a), right = std::bit_cast<Halves>(b);
    return left.first == right.first && left.second == right.second;
  }
  // Orders by the bytes in memory, not by the text. On a little-endian machine, a Data1 of 256
  // sorts before 1.
  friend bool operator<(const Guid& a, const Guid& b) { return std::memcmp(&a, &b, sizeof a) < 0; }

 private:
  struct Halves {
    uint64_t first, second;
  };
  static constexpr uint32_t digits(const char* text, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i) value = value << 4 | digit(text[i]);
    return value;
  }
  static constexpr uint32_t digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    throw "not a hexadecimal digit";
  }
};
static_assert(sizeof(Guid) == 16);

}  // namespace vorn

template <>
struct std::hash<vorn::Guid> {
  size_t operator()(const vorn::Guid& id) const noexcept {
    uint64_t halves[2];
    std::memcpy(halves, &id, sizeof id);
    // Without the rotation, every id with two equal halves would hash to 0.
    return halves[0] ^ std::rotl(halves[1], 17);
  }
};

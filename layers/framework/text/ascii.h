// Fast conversion of ASCII strings between 8-bit and 16-bit characters.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace vorn {
namespace ascii {

// A block of eight characters is converted with vector instructions.
constexpr size_t kBlock = 8;
using Bytes [[gnu::vector_size(kBlock)]] = uint8_t;
using Units [[gnu::vector_size(2 * kBlock)]] = uint16_t;
Bytes blockOf(char);
Units blockOf(char16_t);
constexpr uint64_t nonAsciiBits(char) { return 0x8080808080808080; }
constexpr uint64_t nonAsciiBits(char16_t) { return 0xFF80FF80FF80FF80; }

// Returns false, and copies nothing, if the block contains a non-ASCII character.
template <class From, class To>
bool copyBlock(const From* from, To* to) noexcept {
  uint64_t words[sizeof(From)];
  std::memcpy(words, from, sizeof words);
  uint64_t seen = 0;
  for (const uint64_t word : words) seen |= word;
  if (seen & nonAsciiBits(From())) return false;
  decltype(blockOf(From())) block;
  std::memcpy(&block, from, sizeof block);
  const auto copy = __builtin_convertvector(block, decltype(blockOf(To())));
  std::memcpy(to, &copy, sizeof copy);
  return true;
}

}  // namespace ascii

// Copies up to the first non-ASCII character and returns the number of characters copied.
template <class From, class To>
size_t copyAscii(const From* from, size_t count, To* to) noexcept {
  size_t i = 0;
  while (i + ascii::kBlock <= count && ascii::copyBlock(from + i, to + i)) i += ascii::kBlock;
  // Copy the tail as one block that overlaps the previous one.
  const size_t last = count - ascii::kBlock;
  if (i < count && i > last && ascii::copyBlock(from + last, to + last)) return count;
  for (; i < count && !(from[i] & ~0x7F); ++i) to[i] = static_cast<To>(from[i]);
  return i;
}

}  // namespace vorn

// Copies texts between their 8-bit and their 16-bit form as long as they are ASCII, as nearly all are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace vorn {
namespace ascii {

// Eight characters, for which the processor has single instructions.
constexpr size_t kBlock = 8;
using Bytes [[gnu::vector_size(kBlock)]] = uint8_t;
using Units [[gnu::vector_size(2 * kBlock)]] = uint16_t;
Bytes blockOf(char);
Units blockOf(char16_t);
constexpr uint64_t othersOf(char) { return 0x8080808080808080; }  // the bits that no ASCII character has
constexpr uint64_t othersOf(char16_t) { return 0xFF80FF80FF80FF80; }

// False: some of them are no ASCII.
template <class From, class To>
bool copyBlock(const From* from, To* to) noexcept {
  uint64_t words[sizeof(From)];
  std::memcpy(words, from, sizeof words);
  uint64_t seen = 0;
  for (const uint64_t word : words) seen |= word;
  if (seen & othersOf(From())) return false;
  decltype(blockOf(From())) block;
  std::memcpy(&block, from, sizeof block);
  const auto copy = __builtin_convertvector(block, decltype(blockOf(To())));
  std::memcpy(to, &copy, sizeof copy);
  return true;
}

}  // namespace ascii

// Stops at the first other character: answers how many were copied.
template <class From, class To>
size_t copyAscii(const From* from, size_t count, To* to) noexcept {
  size_t i = 0;
  while (i + ascii::kBlock <= count && ascii::copyBlock(from + i, to + i)) i += ascii::kBlock;
  // The rest together with some that are there already.
  const size_t last = count - ascii::kBlock;
  if (i < count && i > last && ascii::copyBlock(from + last, to + last)) return count;
  for (; i < count && !(from[i] & ~0x7F); ++i) to[i] = static_cast<To>(from[i]);
  return i;
}

}  // namespace vorn

// Writes numbers with the most significant byte first.
#pragma once

#include <cstdint>
#include <string>

namespace vorn {

// Appends the lowest `Size` bytes of the number.
template <size_t Size>
void appendBigEndian(std::string& bytes, uint64_t number) {
  char digits[Size];
  for (size_t i = 0; i < Size; ++i) digits[i] = static_cast<char>(number >> (8 * (Size - 1 - i)));
  bytes.append(digits, Size);
}

}  // namespace vorn

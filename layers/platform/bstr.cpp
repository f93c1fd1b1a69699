/*
 * Allocates and frees BSTRs, whose pointer leads to the characters while their length sits in
 * front. SysFreeString steps back over that prefix, so it accepts only pointers made here.
 * SysStringLen reads the stored length, so embedded null characters count.
 */
#include <cstdlib>
#include <cstring>

#include "interfaces/types.h"

namespace vorn {
namespace {

// In front of the characters: 4 bytes that keep them aligned, then the length in bytes.
constexpr size_t kPrefix = 8;
// Keeps prefix, characters and terminator within 0x7FFFFFFF bytes: 1073741818 characters need 8 +
// 2147483636 + 2 = 2147483646.
constexpr uint32_t kLongest = (0x7FFFFFFF - kPrefix) / 2 - 1;

}  // namespace

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) noexcept {
  if (length > kLongest) return nullptr;
  const uint32_t bytes = length * 2;
  char* memory = static_cast<char*>(std::malloc(kPrefix + bytes + 2));
  if (!memory) return nullptr;
  std::memcpy(memory + 4, &bytes, 4);
  BSTR result = reinterpret_cast<BSTR>(memory + kPrefix);
  // Without a text the characters stay uninitialised, for the caller to fill.
  if (text && bytes) std::memcpy(result, text, bytes);
  result[length] = 0;
  return result;
}

BSTR SysAllocString(const char16_t* text) noexcept {
  if (!text) return nullptr;
  uint32_t length = 0;
  while (text[length] && length < kLongest) ++length;
  return SysAllocStringLen(text, length);
}

void SysFreeString(BSTR text) noexcept {
  if (text) std::free(reinterpret_cast<char*>(text) - kPrefix);
}

uint32_t SysStringLen(const char16_t* text) noexcept {
  if (!text) return 0;
  uint32_t bytes;
  std::memcpy(&bytes, reinterpret_cast<const char*>(text) - 4, 4);
  return bytes / 2;
}

void* CoTaskMemAlloc(size_t size) noexcept { return std::malloc(size); }
void CoTaskMemFree(void* memory) noexcept { std::free(memory); }

}  // namespace vorn

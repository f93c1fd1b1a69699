#include "platform/values/bstr.h"

#include <cstdlib>
#include <cstring>

namespace vorn {
namespace {

constexpr uint32_t kMaxLength = (0x7FFFFFFF - sizeof(BstrPrefix)) / 2 - 1;

}  // namespace

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) noexcept {
  if (length > kMaxLength) return nullptr;
  const uint32_t bytes = length * 2;
  auto* prefix = static_cast<BstrPrefix*>(std::malloc(sizeof(BstrPrefix) + bytes + 2));
  if (!prefix) return nullptr;
  *prefix = {.capacity = bytes, .size = bytes};
  BSTR result = reinterpret_cast<BSTR>(prefix + 1);
  if (text && bytes) std::memcpy(result, text, bytes);
  result[length] = 0;
  return result;
}

BSTR SysAllocString(const char16_t* text) noexcept {
  if (!text) return nullptr;
  uint32_t length = 0;
  while (text[length] && length < kMaxLength) ++length;
  return SysAllocStringLen(text, length);
}

void SysFreeString(BSTR text) noexcept {
  if (text) std::free(prefixOf(text));
}

uint32_t SysStringLen(const char16_t* text) noexcept { return text ? prefixOf(text)->size / 2 : 0; }

void* CoTaskMemAlloc(size_t size) noexcept { return std::malloc(size); }
void CoTaskMemFree(void* memory) noexcept { std::free(memory); }

}  // namespace vorn

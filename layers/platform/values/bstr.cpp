#include <cstdlib>
#include <cstring>

#include "platform/answer.h"

namespace vorn {
namespace {

// The header that precedes the characters of a BSTR. Both members count bytes.
struct Prefix {
  uint32_t capacity;
  uint32_t size;
};
constexpr uint32_t kMaxLength = (0x7FFFFFFF - sizeof(Prefix)) / 2 - 1;

Prefix* prefixOf(const char16_t* text) { return reinterpret_cast<Prefix*>(const_cast<char16_t*>(text)) - 1; }

}  // namespace

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) noexcept {
  if (length > kMaxLength) return nullptr;
  const uint32_t bytes = length * 2;
  auto* prefix = static_cast<Prefix*>(std::malloc(sizeof(Prefix) + bytes + 2));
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

HRESULT resize(BSTR& text, uint32_t length) noexcept {
  if (text && length <= prefixOf(text)->capacity / 2) {
    prefixOf(text)->size = length * 2;
    text[length] = 0;
    return S_OK;
  }
  SysFreeString(std::exchange(text, nullptr));
  text = SysAllocStringLen(nullptr, length);
  return text ? S_OK : E_OUTOFMEMORY;
}

void* CoTaskMemAlloc(size_t size) noexcept { return std::malloc(size); }
void CoTaskMemFree(void* memory) noexcept { std::free(memory); }

}  // namespace vorn

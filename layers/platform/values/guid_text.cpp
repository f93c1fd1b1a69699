#include "platform/values/guid_text.h"

#include <sys/random.h>

#include <array>
#include <cstring>

namespace vorn {
namespace {

constexpr std::u16string_view kGuidForm = u"{00000000-0000-0000-0000-000000000000}";
constexpr int8_t kByteOrder[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};  // in the order of the text

// The values of the hexadecimal digits, and -1 for other characters. Comparisons would take several times as long,
// because no processor can predict the digits of a GUID.
constexpr auto kDigitValues = [] {
  std::array<int8_t, 128> values{};
  values.fill(-1);
  for (int8_t i = 0; i < 10; ++i) values['0' + i] = i;
  for (int8_t i = 0; i < 6; ++i) values['a' + i] = values['A' + i] = static_cast<int8_t>(10 + i);
  return values;
}();
int digitValue(char16_t c) { return c < kDigitValues.size() ? kDigitValues[c] : -1; }

}  // namespace

std::u16string FormatGuidString(const Guid& id) {
  uint8_t bytes[sizeof id];
  std::memcpy(bytes, &id, sizeof id);
  std::u16string text(kGuidForm);
  int digit = 0;
  for (char16_t& c : text) {
    if (c != '0') continue;
    const uint8_t byte = bytes[kByteOrder[digit / 2]];
    c = u"0123456789ABCDEF"[digit++ % 2 ? byte & 15 : byte >> 4];
  }
  return text;
}

HRESULT VORN_CLSIDFromString(std::u16string_view text, Guid& id) noexcept {
  if (text.size() != kGuidForm.size()) return CO_E_CLASSSTRING;
  uint8_t bytes[sizeof id] = {};
  int digit = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (kGuidForm[i] != '0') {
      if (text[i] != kGuidForm[i]) return CO_E_CLASSSTRING;
      continue;
    }
    const int value = digitValue(text[i]);
    if (value < 0) return CO_E_CLASSSTRING;
    uint8_t& byte = bytes[kByteOrder[digit++ / 2]];
    byte = static_cast<uint8_t>(byte << 4 | value);
  }
  std::memcpy(&id, bytes, sizeof id);
  return S_OK;
}

HRESULT CoCreateGuid(Guid* id) noexcept {
  if (!id) return E_POINTER;
  if (getrandom(id, sizeof *id, 0) != sizeof *id) return E_FAIL;
  id->Data3 = (id->Data3 & 0x0FFF) | 0x4000;
  id->Data4[0] = (id->Data4[0] & 0x3F) | 0x80;
  return S_OK;
}

}  // namespace vorn

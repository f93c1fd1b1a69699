#include "framework/text/text.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace vorn {
namespace {

constexpr char16_t lowerAscii(char16_t c) { return c >= 'A' && c <= 'Z' ? c | 0x20 : c; }

// These process four characters at once, each in a 16-bit lane of a 64-bit word.
constexpr uint64_t kLanes = 0x0001'0001'0001'0001;
uint64_t load4(const char16_t* text) {
  uint64_t lanes;
  std::memcpy(&lanes, text, sizeof lanes);
  return lanes;
}
bool isAscii4(uint64_t lanes) { return !(lanes & 0xFF80 * kLanes); }
uint64_t lowerAscii4(uint64_t lanes) {
  const uint64_t fromA = lanes + (0x80 - 'A') * kLanes, afterZ = lanes + (0x80 - 'Z' - 1) * kLanes;
  return lanes | (fromA & ~afterZ & 0x80 * kLanes) >> 2;
}

// FNV-1a over 16-bit code units. The high bits are folded into the low bits, which hash tables use.
class Hash {
 public:
  void add(char16_t c) { state_ = (state_ ^ c) * 0x100000001B3; }
  uint64_t value() const { return state_ ^ state_ >> 32; }

 private:
  uint64_t state_ = 0xCBF29CE484222325;
};

constexpr int compareLengths(size_t a, size_t b) { return a < b ? -1 : a > b; }

}  // namespace

// Compares the ASCII prefix directly, which decides nearly all comparisons, and passes the rest to ICU. That is
// correct because no character folds to an empty string.
int MerivalUtil::CompareFoldCase(std::u16string_view a, std::u16string_view b) noexcept {
  const size_t common = std::min(a.size(), b.size());
  size_t i = 0;
  for (; i + 4 <= common; i += 4) {
    const uint64_t left = load4(&a[i]), right = load4(&b[i]);
    if (!isAscii4(left | right)) break;
    if (const uint64_t different = lowerAscii4(left) ^ lowerAscii4(right)) {
      i += std::countr_zero(different) / 16;
      return lowerAscii(a[i]) - lowerAscii(b[i]);
    }
  }
  for (; i < common; ++i) {
    if ((a[i] | b[i]) >= 0x80) {
      a.remove_prefix(i);
      b.remove_prefix(i);
      UErrorCode status = U_ZERO_ERROR;
      return u_strCaseCompare(a.data(), int32_t(a.size()), b.data(), int32_t(b.size()),
                              U_FOLD_CASE_DEFAULT | U_COMPARE_CODE_POINT_ORDER, &status);
    }
    if (const int order = lowerAscii(a[i]) - lowerAscii(b[i])) return order;
  }
  return compareLengths(a.size(), b.size());
}

size_t MerivalUtil::ihash(std::u16string_view text) noexcept {
  Hash hash;
  for (size_t i = 0; i < text.size();) {
    if (text[i] < 0x80) {
      hash.add(lowerAscii(text[i++]));
      continue;
    }
    const size_t length = U16_IS_LEAD(text[i]) && i + 1 < text.size() && U16_IS_TRAIL(text[i + 1]) ? 2 : 1;
    char16_t folded[8];  // a character folds to at most three
    UErrorCode status = U_ZERO_ERROR;
    const int32_t count =
        u_strFoldCase(folded, std::size(folded), &text[i], int32_t(length), U_FOLD_CASE_DEFAULT, &status);
    std::for_each_n(folded, count, [&](char16_t c) { hash.add(c); });
    i += length;
  }
  return hash.value();
}

int wcsicmp(std::u16string_view a, std::u16string_view b) noexcept {
  const auto lower = [](char16_t c) { return c < 0x80 ? lowerAscii(c) : char16_t(u_tolower(c)); };
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i)
    if (const int order = a[i] == b[i] ? 0 : lower(a[i]) - lower(b[i])) return order;
  return compareLengths(a.size(), b.size());
}

uint32_t HashProc(std::u16string_view text) noexcept {
  Hash hash;
  for (const char16_t c : text) hash.add(c);
  return static_cast<uint32_t>(hash.value());
}

}  // namespace vorn

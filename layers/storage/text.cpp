/*
 * Converts between UTF-16 and UTF-8, with a short way for ASCII in appendUtf8 and assignBstr. All
 * decoding goes through decode(), which hands out one code unit at a time; utf16 collects the
 * units, while assignBstr runs it twice, first to count and then to write. The encoder and the
 * decoder must agree on lone surrogates: both treat them as ordinary three-byte characters.
 */
#include "storage/text.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

namespace vorn::storage {
namespace {

// Most texts are ASCII: they are recognised eight bytes at a time and copied without decoding.
template <uint64_t kOthers, class Character>
bool isAscii(const Character* text, size_t size) noexcept {
  // Eight bytes hold 8 chars or 4 char16_t; kOthers has the bits set that no ASCII character uses
  // in any of these places.
  constexpr size_t kStep = 8 / sizeof(Character);
  uint64_t seen = 0;
  uint64_t block;
  size_t i = 0;
  for (; i + kStep <= size; i += kStep) {
    // memcpy, because the text need not be aligned for a uint64_t.
    std::memcpy(&block, text + i, 8);
    seen |= block;
  }
  // A leftover character lands in the lowest place of the mask: 0xE9 & 0x80 is not zero, so it
  // counts as not ASCII.
  for (; i < size; ++i) seen |= static_cast<std::make_unsigned_t<Character>>(text[i]);
  return (seen & kOthers) == 0;
}
bool isAscii(std::string_view text) noexcept { return isAscii<0x8080808080808080>(text.data(), text.size()); }
bool isAscii(std::u16string_view text) noexcept { return isAscii<0xFF80FF80FF80FF80>(text.data(), text.size()); }

// Bytes that are no UTF-8 were put there by another program; each becomes a replacement character.
constexpr char16_t kReplacement = 0xFFFD;

// Calls `write` with each code unit.
template <class Write>
void decode(std::string_view text, Write&& write) {
  const auto* at = reinterpret_cast<const unsigned char*>(text.data());
  const auto* const end = at + text.size();
  const auto follows = [&](int count) {
    // The lead byte needs room too: with 2 bytes left, follows(2) is false.
    if (end - at <= count) return false;
    for (int i = 1; i <= count; ++i)
      if ((at[i] & 0xC0) != 0x80) return false;
    return true;
  };
  while (at < end) {
    if (*at < 0x80) {
      write(static_cast<char16_t>(*at++));
    } else if (*at >= 0xC2 && *at < 0xE0 && follows(1)) {
      write(static_cast<char16_t>((at[0] & 0x1F) << 6 | (at[1] & 0x3F)));
      at += 2;
    } else if ((*at & 0xF0) == 0xE0 && follows(2)) {
      // Surrogates are let through: ED A0 80 gives 0xD800, the half pair that appendUtf8 wrote.
      write(static_cast<char16_t>((at[0] & 0x0F) << 12 | (at[1] & 0x3F) << 6 | (at[2] & 0x3F)));
      at += 3;
    } else if (*at >= 0xF0 && *at < 0xF5 && follows(3)) {
      const uint32_t point = ((at[0] & 0x07u) << 18 | (at[1] & 0x3Fu) << 12 | (at[2] & 0x3Fu) << 6 | (at[3] & 0x3Fu));
      // 0xD7C0 is 0xD800 less 0x10000 >> 10. For U+1F600 this gives 0xD7C0 + 0x7D = 0xD83D, and
      // then 0xDC00 + 0x200 = 0xDE00.
      write(static_cast<char16_t>(0xD7C0 + (point >> 10)));
      write(static_cast<char16_t>(0xDC00 + (point & 0x3FF)));
      at += 4;
    } else {
      write(kReplacement);
      // Skips one byte only, so a truncated E2 82 becomes two replacement characters and a valid
      // character after it is kept.
      ++at;
    }
  }
}

}  // namespace

void appendUtf8(std::string& target, std::u16string_view text) {
  const size_t start = target.size();
  if (isAscii(text)) {
    target.resize(start + text.size());
    std::transform(text.begin(), text.end(), target.begin() + start, [](char16_t c) { return static_cast<char>(c); });
    return;
  }
  // Room for the worst case of three bytes per unit; a pair needs four for its two units. The last
  // line cuts off the rest.
  target.resize(start + 3 * text.size());
  char* out = target.data() + start;
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t unit = text[i];
    if (unit < 0x80) {
      *out++ = static_cast<char>(unit);
    } else if (unit < 0x800) {
      *out++ = static_cast<char>(0xC0 | unit >> 6);
      *out++ = static_cast<char>(0x80 | (unit & 0x3F));
    } else if ((unit & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00) {
      const uint32_t point = 0x10000 + ((unit & 0x3FFu) << 10) + (text[++i] & 0x3FFu);
      *out++ = static_cast<char>(0xF0 | point >> 18);
      *out++ = static_cast<char>(0x80 | (point >> 12 & 0x3F));
      *out++ = static_cast<char>(0x80 | (point >> 6 & 0x3F));
      *out++ = static_cast<char>(0x80 | (point & 0x3F));
    } else {
      *out++ = static_cast<char>(0xE0 | unit >> 12);
      *out++ = static_cast<char>(0x80 | (unit >> 6 & 0x3F));
      *out++ = static_cast<char>(0x80 | (unit & 0x3F));
    }
  }
  target.resize(out - target.data());
}

std::string utf8(std::u16string_view text) {
  std::string result;
  appendUtf8(result, text);
  return result;
}

std::u16string utf16(std::string_view text) {
  std::u16string result;
  // Enough for any input, as no sequence yields more units than it has bytes.
  result.reserve(text.size());
  decode(text, [&](char16_t unit) { result += unit; });
  return result;
}

void assignBstr(BSTR& text, std::string_view characters) {
  const bool ascii = isAscii(characters);
  size_t length = characters.size();
  if (!ascii) {
    length = 0;
    decode(characters, [&](char16_t) { ++length; });
  }
  // Reused only at exactly the same length, since a BSTR carries its length with it.
  if (!text || SysStringLen(text) != length) {
    // `text` is null before the allocation, so a failure leaves no freed pointer with the caller.
    SysFreeString(std::exchange(text, nullptr));
    text = SysAllocStringLen(nullptr, static_cast<uint32_t>(length));
    if (!text) throw std::bad_alloc();
  }
  char16_t* out = text;
  if (ascii)
    std::transform(characters.begin(), characters.end(), out, [](char c) { return static_cast<char16_t>(c); });
  else
    decode(characters, [&](char16_t unit) { *out++ = unit; });
}

}  // namespace vorn::storage

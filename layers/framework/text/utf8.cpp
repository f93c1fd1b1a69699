/*
 * Converts by copying the ASCII prefix in blocks and handling the rest character by character with
 * ICU's macros. Both directions share one extension: a lone surrogate travels as three bytes
 * starting with ED. answer first tries to fill a BSTR directly and falls back on toUtf16 when it
 * meets a non-ASCII byte.
 */
#include "framework/text/utf8.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <vorn/ref.h>

#include "framework/text/ascii.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// After ED, valid UTF-8 has 80 to 9F; A0 to BF would encode U+D800 to U+DFFF.
bool isEncodedSurrogate(std::string_view utf8, size_t at) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(utf8[at + i]); };
  return at + 2 < utf8.size() && byte(0) == 0xED && (byte(1) & 0xE0) == 0xA0 && (byte(2) & 0xC0) == 0x80;
}

}  // namespace

void appendUtf8(std::string& target, std::u16string_view text) {
  const size_t start = target.size();
  target.resize(start + text.size());
  size_t i = copyAscii(text.data(), text.size(), target.data() + start);
  target.resize(start + i);
  while (i < text.size()) {
    char32_t character;
    // An unpaired surrogate comes out as itself, and the unsafe append then encodes it in three
    // bytes.
    U16_NEXT(text.data(), i, text.size(), character);
    char bytes[4];
    size_t count = 0;
    U8_APPEND_UNSAFE(bytes, count, character);
    target.append(bytes, count);
  }
}

std::string toUtf8(std::u16string_view text) {
  std::string utf8;
  appendUtf8(utf8, text);
  return utf8;
}

bool isWellFormed(std::string_view utf8) noexcept {
  for (size_t at = utf8.find('\xED'); at != utf8.npos; at = utf8.find('\xED', at + 1))
    if (isEncodedSurrogate(utf8, at)) return false;
  return true;
}

std::u16string toUtf16(std::string_view utf8) {
  std::u16string text(utf8.size(), u'\0');
  size_t i = copyAscii(utf8.data(), utf8.size(), text.data());
  size_t length = i;  // never more code units than bytes
  while (i < utf8.size()) {
    const size_t at = i;
    int32_t character;
    U8_NEXT(utf8.data(), i, utf8.size(), character);
    if (character < 0 && isEncodedSurrogate(utf8, at)) {
      // ED A0 80 gives 0xD000 | 0x20 << 6 | 0, which is 0xD800. The index is set explicitly
      // because U8_NEXT does not consume all three bytes of an invalid sequence.
      character = 0xD000 | (utf8[at + 1] & 0x3F) << 6 | (utf8[at + 2] & 0x3F);
      i = at + 3;
    }
    U16_APPEND_UNSAFE(text, length, character < 0 ? 0xFFFD : character);
  }
  text.resize(length);
  return text;
}

HRESULT answer(BSTR* out, std::string_view utf8) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (utf8.size() > UINT32_MAX) return E_OUTOFMEMORY;
  *out = SysAllocStringLen(nullptr, static_cast<uint32_t>(utf8.size()));
  if (!*out) return E_OUTOFMEMORY;
  if (copyAscii(utf8.data(), utf8.size(), *out) == utf8.size()) return S_OK;
  SysFreeString(std::exchange(*out, nullptr));
  return guard([&] { return answer(out, std::u16string_view(toUtf16(utf8))); });
}

bool sameText(const char* utf8, std::u16string_view text) noexcept {
  for (size_t i = 0; i < text.size(); ++utf8) {
    if (text[i] < 0x80) {
      // The second test stops a U+0000 in the text from matching the terminator, after which the
      // loop would read past the end.
      if (*utf8 != static_cast<char>(text[i++]) || !*utf8) return false;
      continue;
    }
    char32_t character;
    U16_NEXT(text.data(), i, text.size(), character);
    char bytes[4];
    size_t count = 0;
    U8_APPEND_UNSAFE(bytes, count, character);
    for (size_t k = 0; k < count; ++k)
      if (utf8[k] != bytes[k]) return false;
    // The loop header adds the last byte.
    utf8 += count - 1;
  }
  return !*utf8;
}

}  // namespace vorn

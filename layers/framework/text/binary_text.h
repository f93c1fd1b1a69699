// Decodes the text that IBytesToText produces.
#pragma once

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/failure.h"

namespace vorn::TypeMapperBase {

// Decodes Base64, skipping white space, into a new array that the caller owns. Malformed text gives
// DISP_E_TYPEMISMATCH.
[[nodiscard]] inline HRESULT ToBinary(std::u16string_view text, SAFEARRAY*& bytes) noexcept {
  return guard([&] { return readBytes(toUtf8(text), bytes); });
}

}  // namespace vorn::TypeMapperBase

// The member names of docs/record-set-formats.md.
#pragma once

#include "platform/values/text_literal.h"

namespace vorn::member {

// Gives the reader and the writer of record sets one spelling of the JSON member names they have
// in common.
inline constexpr BSTR kFields = u"fields"_bstr, kRows = u"rows"_bstr, kLimitExceeded = u"limitExceeded"_bstr;
inline constexpr BSTR kError = u"error"_bstr;
inline constexpr BSTR kCode = u"code"_bstr, kMessage = u"message"_bstr, kDetails = u"details"_bstr;

}  // namespace vorn::member

// The database's error codes, such as error::FieldExists. errors.inc lists them with their messages.
#pragma once

#include <vorn/results.h>

namespace vorn::error {

#define GENERAL(name, messageId, text)
#define ERROR(name, code, messageId, text) inline constexpr HRESULT name = static_cast<HRESULT>(code);
#include <vorn/errors.inc>
#undef ERROR
#undef GENERAL

// These codes have no message.
inline constexpr HRESULT FieldGroupNotFound = static_cast<HRESULT>(0x80043057);
inline constexpr HRESULT ContingentValueNotFound = static_cast<HRESULT>(0x80043058);
inline constexpr HRESULT FieldGroupExists = static_cast<HRESULT>(0x80043059);

}  // namespace vorn::error

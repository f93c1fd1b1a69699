// The ids of the library's string resources, for loadString. They are listed in texts.inc.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include <vorn/results.h>

#include "platform/system/resources.h"

namespace vorn {
namespace text {

enum : uint32_t {
#define TEXT(name, id, text) name = id,
#include "resources/texts.inc"
#undef TEXT
};

}  // namespace text

// Loads a string and substitutes `values` for its placeholders: "%s" in order, "%1" to "%9" by number.
std::u16string formatText(uint32_t id, std::initializer_list<std::u16string_view> values);
std::u16string formatText(std::u16string_view format, std::initializer_list<std::u16string_view> values);

// Returns the id of an error code's message, or 0 if it has none.
uint32_t getMessageId(HRESULT code) noexcept;
// Returns whether the code's description is deliberately empty, without the usual fallback to its number.
bool hasEmptyMessage(HRESULT code) noexcept;
// Returns whether the code is one of the database's own error codes. Not all of them have a message.
bool isFailureOfDatabase(HRESULT code) noexcept;

}  // namespace vorn

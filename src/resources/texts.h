// Ids of the library's texts, for loadString. texts.inc lists them.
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

// The text with its places filled in, by order or by number as the text itself asks.
std::u16string formatText(uint32_t id, std::initializer_list<std::u16string_view> values);

// The id of the message that describes a failure; 0 when there is none.
uint32_t getMessageId(HRESULT code) noexcept;
// A few are described by no words at all, not even by their number.
bool hasEmptyMessage(HRESULT code) noexcept;
// Whether the code is one of the database's own, which need not have a message.
bool isFailureOfDatabase(HRESULT code) noexcept;

}  // namespace vorn

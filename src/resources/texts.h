// Ids of the library's texts, for loadString. texts.inc lists them.
#pragma once

#include <cstdint>

#include "interfaces/results.h"
#include "platform/resources.h"

namespace vorn {
namespace text {

enum : uint32_t {
#define TEXT(name, id, text) name = id,
#include "resources/texts.inc"
#undef TEXT
};

}  // namespace text

// The id of the message that describes a failure; 0 when there is none.
uint32_t getMessageId(HRESULT code) noexcept;

}  // namespace vorn

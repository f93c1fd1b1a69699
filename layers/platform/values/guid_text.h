// Ids as texts, and new ones.
#pragma once

#include <string>
#include <string_view>

#include <vorn/guid.h>
#include <vorn/results.h>

namespace vorn {

// "{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}". Reading takes small letters too.
std::u16string FormatGuidString(const Guid& id);
HRESULT VORN_CLSIDFromString(std::u16string_view text, Guid& id) noexcept;
// A random id.
HRESULT CoCreateGuid(Guid* id) noexcept;

}  // namespace vorn

// Formatting, parsing and generation of GUIDs.
#pragma once

#include <string>
#include <string_view>

#include <vorn/guid.h>
#include <vorn/results.h>

namespace vorn {

// The format is "{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}". The parser also accepts lower case, and returns
// CO_E_CLASSSTRING for any other format.
std::u16string FormatGuidString(const Guid& id);
HRESULT VORN_CLSIDFromString(std::u16string_view text, Guid& id) noexcept;
// Generates a random (version 4) GUID.
HRESULT CoCreateGuid(Guid* id) noexcept;

}  // namespace vorn

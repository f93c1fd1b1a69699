// Settings and class registrations, kept in one file of the user's.
#pragma once

#include "interfaces/guid.h"
#include "interfaces/results.h"

namespace vorn {

// The ProgID under which a class is registered; freed by CoTaskMemFree.
HRESULT ProgIDFromCLSID(const Guid& clsid, char16_t** progId) noexcept;

}  // namespace vorn

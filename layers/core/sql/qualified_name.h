// Names such as database.owner.table.
#pragma once

#include <initializer_list>

#include <vorn/unknown.h>

namespace vorn {

// Stores the unquoted parts of the name right-aligned in `outs`. Missing and empty parts are null. Fails with
// error::InvalidName if there are too many parts.
HRESULT splitQualifiedName(BSTR name, std::initializer_list<BSTR*> outs) noexcept;

}  // namespace vorn

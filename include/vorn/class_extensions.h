// A class extension is a host's object that adds behaviour to one class. A stored table creates it by class id on the
// first call of IClass::get_Extension, and owns it from then on. The extension must therefore not keep a reference to
// the table or to any of its rows.
#pragma once

#include <vorn/results.h>

namespace vorn::error {

// The extension could not be created. The table still opens, but IClass::get_Extension fails, and so does the
// validation of its rows. The code has no message.
inline constexpr HRESULT ClassExtensionNotLoaded = static_cast<HRESULT>(0x80041352);

}  // namespace vorn::error

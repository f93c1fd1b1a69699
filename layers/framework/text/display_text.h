// Formats values for display in messages, logs and tables.
#pragma once

#include <string>

#include <vorn/types.h>

namespace vorn {

// Converts a value in the user's locale. A date is shown with its time unless that is midnight, and as "<?>"
// outside the years 100 to 9999.
HRESULT VariantToDisplayText(VARIANT* target, const VARIANT* value, VARTYPE type = VT_BSTR) noexcept;
// Returns an empty string if the value cannot be converted.
std::u16string VariantToString(const VARIANT& value);

}  // namespace vorn

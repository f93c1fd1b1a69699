// Values as a reader sees them, for messages, logs and tables.
#pragma once

#include <string>

#include <vorn/types.h>

namespace vorn {

// Converts for the user's locale. Dates become their day and, unless it is midnight, their time;
// "<?>" outside the years 100 to 9999.
HRESULT VariantToDisplayText(VARIANT* target, const VARIANT* value, VARTYPE type = VT_BSTR) noexcept;
// Empty for a value that has no text.
std::u16string VariantToString(const VARIANT& value);

}  // namespace vorn

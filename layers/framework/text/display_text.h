// Converts values to strings.
#pragma once

#include <string>

#include <vorn/types.h>

namespace vorn {

// Formats a value in the user's language, for texts that people read. A date is shown with its time unless that is
// midnight, and as "<?>" outside the years 100 to 9999. Anything that reads values again needs convertValue.
HRESULT VariantToDisplayText(VARIANT* target, const VARIANT* value) noexcept;
// Returns the form for programs, or an empty string if the value cannot be converted.
std::u16string VariantToString(const VARIANT& value);

}  // namespace vorn

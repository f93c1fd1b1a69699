// The file extensions of common content types. The table is built in, so that file names do not depend on the machine.
#pragma once

#include <string_view>

namespace vorn::ContentTypeHelper {

// Returns the extension without its dot, or an empty string for an unknown type. Letter case and parameters such as
// "; charset=utf-8" are ignored.
std::u16string_view GetExtensionFromContentType(std::u16string_view contentType) noexcept;

}  // namespace vorn::ContentTypeHelper

// Removes the document type declaration from XML text.
#pragma once

#include <string>

namespace vorn::MerivalUtil {

// Returns false, and leaves the text unchanged, if it has no declaration or one that does not end.
bool RemoveDTD(std::u16string& text);

}  // namespace vorn::MerivalUtil

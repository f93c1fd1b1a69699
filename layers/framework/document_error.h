// How the readers and writers of documents say what is wrong.
#pragma once

#include <string_view>

#include "interfaces/unknown.h"

namespace vorn {

// Leaves the text as the thread's error information and returns the result.
HRESULT explain(HRESULT result, const Guid& iid, std::string_view text) noexcept;

}  // namespace vorn

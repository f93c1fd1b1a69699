// Files under the names that the system gives them.
#pragma once

#include <filesystem>
#include <string_view>

namespace vorn {

// Both "\" and "/" stand between folders, doubled ones count once.
std::filesystem::path nativePath(std::u16string_view name);

}  // namespace vorn

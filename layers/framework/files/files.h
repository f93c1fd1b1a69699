// Files under the names that the system gives them.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace vorn {

// Both "\" and "/" stand between folders, doubled ones count once.
std::filesystem::path nativePath(std::u16string_view name);

namespace VornOSDir {
// The folder for temporary files, with a separator at its end.
std::u16string GetTempPathW();
}  // namespace VornOSDir

}  // namespace vorn

// The directory for the data that the library keeps for the current user.
#pragma once

#include <filesystem>
#include <string_view>

namespace vorn::VornOSDir {

// Returns the path of a file in that directory, and creates the directory if it is missing. Throws if that fails.
std::filesystem::path GetAppDataLocalDir(std::string_view fileName);

}  // namespace vorn::VornOSDir

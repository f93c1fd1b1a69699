// Names the connection file of a workspace name that has only connection properties.
#pragma once

#include <filesystem>
#include <string_view>

namespace vorn {

// Returns a path in the user's private temporary directory. The file's name is derived from the whole connection
// string, including the password, so the path must not be published. Throws on a failure.
std::filesystem::path temporaryConnectionFile(std::u16string_view connectionString);
// Looks only at the file's name, because the path may come from another user or machine.
bool isTemporaryConnectionFile(std::u16string_view path);

}  // namespace vorn

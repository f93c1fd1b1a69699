// File system paths.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include <vorn/results.h>

namespace vorn {

// Converts a path to the native form. Both "\" and "/" are separators; repeated separators are collapsed.
std::filesystem::path nativePath(std::u16string_view name);

// Throws a Failure whose message gives the reason and the path.
[[noreturn]] void throwPathError(HRESULT result, const std::string& reason, const std::filesystem::path& path);

// Returns the path of a file that does not exist yet in the directory: the prefix, a unique part, a dot and the
// extension. Others cannot guess the name. Throws on a failure.
std::filesystem::path GenerateFileName(const std::filesystem::path& directory, std::string_view prefix,
                                       std::string_view extension);

// Gives a new file its final name, unless anything has that name already. Returns 0 or the system's error, which is
// EEXIST if the name is taken. The first name may remain, so delete it afterwards.
int publishNewFile(const std::string& draft, const std::string& path) noexcept;

// Resolves the links and ".." in a path, which need not exist. Returns nothing if that fails, or if the result is not
// within `folder`. The folder must be canonical.
std::optional<std::filesystem::path> resolvedWithin(const std::filesystem::path& folder,
                                                    const std::filesystem::path& path);

}  // namespace vorn

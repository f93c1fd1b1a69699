// Writes whole files safely. A file appears complete or not at all, and a link at its path is replaced, never followed.
// The directory must exist and be writable. A failure is STG_E_WRITEFAULT, with the reason and the path as its message.
#pragma once

#include <filesystem>
#include <string_view>

#include <vorn/types.h>

namespace vorn {

// Writes a file that the user asked for. A new file gets the usual permissions. A replaced file keeps its own, and
// also its owner and group as far as the user may set them. Throws on failure, also if the path is a directory, a
// device or a write-protected file.
void writeFile(const std::filesystem::path& path, std::string_view content);

// Like writeFile, but returns false, and changes nothing, if anything is at the path already.
[[nodiscard]] bool writeNewFile(const std::filesystem::path& path, std::string_view content);

// Like writeFile, for an array of bytes and a path as a client spells it. A null array gives an empty file.
[[nodiscard]] HRESULT SafeArray2File(const SAFEARRAY* bytes, std::u16string_view path) noexcept;

enum class IfFileExists { Keep, Replace };

// Writes a file with mode 0600. Returns false if an existing file was kept. Throws on failure.
[[nodiscard]] bool writePrivateFile(const std::filesystem::path& path, std::string_view content, IfFileExists ifExists);

}  // namespace vorn

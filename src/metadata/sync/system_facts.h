// The facts that come from the operating system. The functions throw on a failure.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace vorn {

inline constexpr char16_t ProductVersionText[] = u"Duzizidudod 1.0.0.0";

// Returns the name and the version of the system, in the form "Linux Version 6.8 (Build 12) ".
std::u16string operatingSystemText();

// Returns the size of a file, or the total size of the files directly in a folder, without the hidden ones. A file
// that cannot be read counts as 0 bytes.
uint64_t datasetSize(const std::filesystem::path& path);

}  // namespace vorn

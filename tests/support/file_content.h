#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace vorn {

// Returns the bytes of a file, or "(no file)".
inline std::string fileContent(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(no file)";
}

}  // namespace vorn

#include "framework/files/files.h"

#include <algorithm>

#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

std::filesystem::path nativePath(std::u16string_view name) {
  std::string path = toUtf8(name);
  std::ranges::replace(path, '\\', '/');
  const auto doubled = [](char a, char b) { return a == '/' && b == '/'; };
  path.erase(std::unique(path.begin(), path.end(), doubled), path.end());
  return path;
}

void throwPathError(HRESULT result, const std::string& reason, const std::filesystem::path& path) {
  throw Failure(result, toUtf16(reason + ": " + path.native()));
}

std::filesystem::path GenerateFileName(const std::filesystem::path& directory, std::string_view prefix,
                                       std::string_view extension) {
  Guid id;
  check(CoCreateGuid(&id));
  std::string unique = toUtf8(FormatGuidString(id));
  std::erase_if(unique, [](char c) { return c == '{' || c == '}' || c == '-'; });
  return directory / (std::string(prefix) + unique + '.' + std::string(extension));
}

std::u16string VornOSDir::GetTempPathW() { return toUtf16((std::filesystem::temp_directory_path() / "").native()); }

}  // namespace vorn

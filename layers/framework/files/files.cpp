#include "framework/files/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "framework/text/utf8.h"
#include "platform/failure.h"
#include "platform/values/guid_text.h"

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

int publishNewFile(const std::string& draft, const std::string& path) noexcept {
  if (!renameat2(AT_FDCWD, draft.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE)) return 0;
  if (errno != EINVAL) return errno;
  // The file system cannot rename like this, as over NFS. A link never replaces a file either, but FAT has none.
  return link(draft.c_str(), path.c_str()) ? errno : 0;
}

std::optional<std::filesystem::path> resolvedWithin(const std::filesystem::path& folder,
                                                    const std::filesystem::path& path) {
  if (path.native().find('\0') != std::string::npos) return std::nullopt;  // the system would cut the path there
  std::error_code error;
  std::filesystem::path resolved = std::filesystem::weakly_canonical(path, error);
  // What follows a missing directory is not resolved, so resolve the result again.
  if (!error) resolved = std::filesystem::weakly_canonical(resolved, error);
  if (error || std::ranges::mismatch(folder, resolved).in1 != folder.end()) return std::nullopt;
  return resolved;
}

}  // namespace vorn

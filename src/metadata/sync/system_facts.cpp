#include "metadata/sync/system_facts.h"

#include <fmt/format.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {
namespace {

uint64_t readableFileSize(const std::filesystem::path& path) {
  std::error_code problem;  // also set for anything but a regular file
  const uint64_t size = std::filesystem::file_size(path, problem);
  return problem || access(path.c_str(), R_OK) != 0 ? 0 : size;
}

}  // namespace

std::u16string operatingSystemText() {
  utsname system{};
  if (uname(&system) != 0) throw Failure(E_FAIL, u"The version of the operating system is not available.");
  int major = 0, minor = 0, build = 0;  // a release with fewer numbers leaves the others at 0
  std::sscanf(system.release, "%9d.%9d.%9d", &major, &minor, &build);
  return toUtf16(fmt::format("{} Version {}.{} (Build {}) ", std::string_view(system.sysname), major, minor, build));
}

uint64_t datasetSize(const std::filesystem::path& path) {
  std::error_code notAFolder;
  const std::filesystem::directory_iterator entries(path, notAFolder);
  if (notAFolder) return readableFileSize(path);
  uint64_t total = 0;
  for (const auto& entry : entries)
    if (!entry.path().filename().native().starts_with('.')) total += readableFileSize(entry.path());
  return total;
}

}  // namespace vorn

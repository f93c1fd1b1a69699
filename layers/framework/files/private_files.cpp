#include "framework/files/private_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>

#include "framework/files/files.h"
#include "platform/failure.h"

namespace vorn {
namespace {

bool isPrivate(const std::filesystem::path& path, mode_t type) noexcept {
  struct stat status {};
  return lstat(path.c_str(), &status) == 0 && (status.st_mode & S_IFMT) == type && status.st_uid == geteuid() &&
         !(status.st_mode & (S_IRWXG | S_IRWXO));
}

}  // namespace

// The standard function's exception does not name the directory.
std::filesystem::path temporaryDirectory() {
  std::error_code error;
  std::filesystem::path directory = std::filesystem::temp_directory_path(error);
  if (!error) return directory;
  for (const char* variable : {"TMPDIR", "TMP", "TEMP", "TEMPDIR"})
    if (const char* named = std::getenv(variable))
      throwPathError(STG_E_WRITEFAULT, "The temporary directory can't be used", named);
  throwPathError(STG_E_WRITEFAULT, "The temporary directory can't be used", "/tmp");
}

std::filesystem::path privateTempDirectory() {
  const auto directory = temporaryDirectory() / ("vorn-" + std::to_string(geteuid()));
  mkdir(directory.c_str(), 0700);  // it usually exists already; the check below covers every other failure
  if (!isPrivate(directory, S_IFDIR)) throwPathError(E_ACCESSDENIED, "The directory is not private", directory);
  return directory;
}

TemporaryDirectory::TemporaryDirectory() : process_(getpid()) {
  std::string name = std::filesystem::absolute(temporaryDirectory()) / "vorn-XXXXXX";
  if (!mkdtemp(name.data())) throwPathError(STG_E_WRITEFAULT, std::generic_category().message(errno), name);
  path_ = std::move(name);
}

TemporaryDirectory::~TemporaryDirectory() {
  if (process_ == getpid()) static_cast<void>(guard([&] { std::filesystem::remove_all(path_); }));
}

bool isPrivateFile(const std::filesystem::path& path) noexcept { return isPrivate(path, S_IFREG); }

std::string readSmallFile(const std::filesystem::path& path, size_t maxSize) {
  std::error_code error;
  const uintmax_t size = std::filesystem::file_size(path, error);  // fails for anything but a regular file
  if (error) throwPathError(STG_E_READFAULT, error.message(), path);
  if (size > maxSize) throwPathError(STG_E_READFAULT, "The file is too large", path);
  std::string content(size, 0);
  if (!std::ifstream(path, std::ios::binary).read(content.data(), static_cast<std::streamsize>(size)))
    throwPathError(STG_E_READFAULT, "The file cannot be read", path);
  return content;
}

}  // namespace vorn

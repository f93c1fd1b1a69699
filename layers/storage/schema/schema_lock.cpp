#include "storage/schema/schema_lock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::storage {
namespace {

flock byteOf(int32_t table) { return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = table, .l_len = 1}; }

// The locks are in a separate file, because closing any descriptor of the database file would release all of
// SQLite's locks on it in this process.
std::string lockFileOf(const std::string& database) { return database + "-locks"; }

[[noreturn]] void throwNoPermission(const std::string& path) {
  throw Failure(error::NoPermission, u"The lock file cannot be opened: " + toUtf16(path));
}

// Gives the new file the owner and the rights of the database before others can open it. The creator's own settings
// could lock them out.
void createLockFile(const std::string& database, const std::string& path) {
  struct stat like {};
  std::string draft = std::filesystem::path(path).parent_path() / ".vorn-locks-XXXXXX";  // never longer than allowed
  const int file = stat(database.c_str(), &like) ? -1 : mkostemp(draft.data(), O_CLOEXEC);
  if (file < 0) throwNoPermission(path);
  // Only root can give a file to another user. Others may at least set a group to which they belong.
  if (fchown(file, like.st_uid, like.st_gid)) static_cast<void>(!fchown(file, -1, like.st_gid));
  fchmod(file, like.st_mode & 0666);
  // Fails if another client was faster.
  if (renameat2(AT_FDCWD, draft.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE)) unlink(draft.c_str());
  close(file);
}

}  // namespace

int openLockFile(const std::string& database) {
  const std::string path = lockFileOf(database);
  int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
  if (file < 0 && errno == ENOENT) {
    createLockFile(database, path);
    file = open(path.c_str(), O_RDWR | O_CLOEXEC);
  }
  if (file < 0) file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) throwNoPermission(path);
  return file;
}

bool SchemaLock::acquire(const std::string& database, int32_t table) {
  if (file_ >= 0) return true;
  file_ = openLockFile(database);
  flock byte = byteOf(table);
  if (fcntl(file_, F_OFD_SETLK, &byte) == 0) return true;
  const bool isRefused = errno == EBADF;
  release();
  if (isRefused) throwNoPermission(lockFileOf(database));
  return false;
}

void SchemaLock::release() noexcept {
  if (file_ >= 0) close(file_);
  file_ = -1;
}

bool SchemaLock::isHeldElsewhere(const std::string& database, int32_t table) const {
  if (file_ >= 0 || table < 0) return false;
  SchemaLock probe;
  const std::string path = lockFileOf(database);
  probe.file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (probe.file_ < 0 && errno != ENOENT) throwNoPermission(path);
  flock byte = byteOf(table);
  return probe.file_ >= 0 && fcntl(probe.file_, F_OFD_GETLK, &byte) == 0 && byte.l_type != F_UNLCK;
}

}  // namespace vorn::storage

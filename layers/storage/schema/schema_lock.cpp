#include "storage/schema/schema_lock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>

#include <vorn/errors.h>

#include "framework/files/files.h"
#include "platform/failure.h"

namespace vorn::storage {
namespace {

flock lockOn(int64_t byte, int16_t type) noexcept {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1};
}

// The locks are in a separate file, because closing any descriptor of the database file would release all of
// SQLite's locks on it in this process.
std::string lockFileOf(const std::string& database) { return database + "-locks"; }

// `cause` is an errno value.
[[noreturn]] void throwOpenError(int cause, const std::string& path) {
  const bool isForbidden = cause == EACCES || cause == EPERM || cause == EROFS;
  throwPathError(isForbidden ? error::NoPermission : error::DatabaseError,
                 "The lock file cannot be opened (" + std::generic_category().message(cause) + ")", path);
}

// Gives the new file the owner and the rights of the database before others can open it. The creator's own settings
// could lock them out.
void createLockFile(const std::string& database, const std::string& path) {
  struct stat like {};
  std::string draft = std::filesystem::path(path).parent_path() / ".vorn-locks-XXXXXX";  // never longer than allowed
  const int file = stat(database.c_str(), &like) ? -1 : mkostemp(draft.data(), O_CLOEXEC);
  if (file < 0) throwOpenError(errno, path);
  // Only root can give a file to another user. Others may at least set a group to which they belong.
  if (fchown(file, like.st_uid, like.st_gid)) static_cast<void>(!fchown(file, -1, like.st_gid));
  fchmod(file, like.st_mode & 0666);
  static_cast<void>(publishNewFile(draft, path));  // fails if another client was faster
  unlink(draft.c_str());
  close(file);
}

}  // namespace

LockFile::LockFile(const std::string& database) {
  const std::string path = lockFileOf(database);
  file_ = open(path.c_str(), O_RDWR | O_CLOEXEC);
  if (file_ < 0 && errno == ENOENT) {
    createLockFile(database, path);
    file_ = open(path.c_str(), O_RDWR | O_CLOEXEC);
  }
  if (file_ < 0) file_ = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file_ < 0) throwOpenError(errno, path);
}

LockFile::~LockFile() {
  if (!isOpen()) return;
  flock all{.l_type = F_UNLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0};
  if (process_ == getpid()) fcntl(file_, F_OFD_SETLK, &all);
  close(file_);
}

int LockFile::setLock(int64_t byte, int16_t type) const noexcept {
  flock lock = lockOn(byte, type);
  return fcntl(file_, F_OFD_SETLK, &lock) == 0 ? 0 : errno;
}

bool SchemaLock::acquire(const std::string& database, int32_t table) {
  if (isHeld()) return true;
  LockFile file(database);
  const int problem = file.setLock(table, F_WRLCK);
  if (problem == EBADF) throwOpenError(EACCES, lockFileOf(database));
  if (!problem) file_ = std::move(file);
  return !problem;
}

bool SchemaLock::isHeldElsewhere(const std::string& database, int32_t table) const {
  if (isHeld() || table < 0) return false;
  const std::string path = lockFileOf(database);
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0 && errno != ENOENT) throwOpenError(errno, path);
  if (file < 0) return false;
  flock lock = lockOn(table, F_WRLCK);
  const bool isLocked = fcntl(file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
  close(file);
  return isLocked;
}

}  // namespace vorn::storage

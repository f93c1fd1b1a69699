#include "storage/schema/schema_lock.h"

#include <fcntl.h>
#include <unistd.h>

namespace vorn::storage {
namespace {

flock byteOf(int32_t table) { return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = table, .l_len = 1}; }

}  // namespace

std::string lockFileOf(const std::string& database) { return database + "-locks"; }

// The locks are in a separate file, because closing any descriptor of the database file would release all of
// SQLite's locks on it in this process.
bool SchemaLock::acquire(const std::string& database, int32_t table) {
  if (file_ >= 0) return true;
  file_ = open(lockFileOf(database).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  flock byte = byteOf(table);
  if (file_ >= 0 && fcntl(file_, F_OFD_SETLK, &byte) == 0) return true;
  release();
  return false;
}

void SchemaLock::release() noexcept {
  if (file_ >= 0) close(file_);
  file_ = -1;
}

bool SchemaLock::isHeldElsewhere(const std::string& database, int32_t table) const {
  if (file_ >= 0 || table < 0) return false;
  SchemaLock probe;
  probe.file_ = open(lockFileOf(database).c_str(), O_RDONLY | O_CLOEXEC);
  flock byte = byteOf(table);
  return probe.file_ >= 0 && fcntl(probe.file_, F_OFD_GETLK, &byte) == 0 && byte.l_type != F_UNLCK;
}

}  // namespace vorn::storage

#include "storage/schema/schema_lock.h"

#include <fcntl.h>
#include <unistd.h>

namespace vorn::storage {
namespace {

std::string fileBeside(const std::string& database) { return database + "-locks"; }
flock byteOf(int32_t table) { return {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = table, .l_len = 1}; }

}  // namespace

// The locks have a file of their own: whoever closes the database's file once more in this process ends
// all locks that SQLite has on it.
bool SchemaLock::acquire(const std::string& database, int32_t table) {
  if (file_ >= 0) return true;
  file_ = open(fileBeside(database).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  flock byte = byteOf(table);
  if (file_ >= 0 && fcntl(file_, F_OFD_SETLK, &byte) == 0) return true;
  release();
  return false;
}

void SchemaLock::release() noexcept {
  if (file_ >= 0) close(file_);
  file_ = -1;
}

bool SchemaLock::isWithOthers(const std::string& database, int32_t table) const {
  if (file_ >= 0 || table < 0) return false;
  SchemaLock look;
  look.file_ = open(fileBeside(database).c_str(), O_RDONLY | O_CLOEXEC);
  flock byte = byteOf(table);
  return look.file_ >= 0 && fcntl(look.file_, F_OFD_GETLK, &byte) == 0 && byte.l_type != F_UNLCK;
}

}  // namespace vorn::storage

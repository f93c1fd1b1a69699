#include "storage/schema_lock.h"

#include <fcntl.h>
#include <unistd.h>

namespace vorn::storage {

// The locks have a file of their own: whoever closes the database's file once more in this process ends
// all locks that SQLite has on it.
bool SchemaLock::acquire(const std::string& database, int32_t table) {
  if (file_ >= 0) return true;
  file_ = open((database + "-locks").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  flock byte{.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = table, .l_len = 1};
  if (file_ >= 0 && fcntl(file_, F_OFD_SETLK, &byte) == 0) return true;
  release();
  return false;
}

void SchemaLock::release() noexcept {
  if (file_ >= 0) close(file_);
  file_ = -1;
}

}  // namespace vorn::storage

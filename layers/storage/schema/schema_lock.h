// An exclusive lock on one table's schema. It prevents others, in this or any other process, from locking or
// changing that schema. It is released when it is destroyed or its process ends; see LockFile.
#pragma once

#include <unistd.h>

#include <cstdint>
#include <string>
#include <utility>

namespace vorn::storage {

// The file whose bytes are locked. A schema lock uses the byte at the table's id. The locks end with this object. If
// the process ends without destroying it, they end at once, or with the last process that was forked meanwhile.
class LockFile {
 public:
  LockFile() noexcept = default;
  // Opens the file of a database, and creates it if necessary. Throws NoPermission if the user may not open it.
  explicit LockFile(const std::string& database);
  LockFile(LockFile&& other) noexcept { swap(other); }
  LockFile& operator=(LockFile other) noexcept {
    swap(other);
    return *this;
  }
  ~LockFile();

  bool isOpen() const noexcept { return file_ >= 0; }
  // Changes the lock on a byte to F_RDLCK, F_WRLCK or F_UNLCK. Returns 0 or an errno value, EAGAIN for a conflict.
  // Whoever may write the database may lock all bytes. Others can take only shared locks: the system refuses exclusive
  // ones with EBADF.
  int setLock(int64_t byte, int16_t type) const noexcept;

 private:
  void swap(LockFile& other) noexcept {
    std::swap(file_, other.file_);
    std::swap(process_, other.process_);
  }

  int file_ = -1;
  pid_t process_ = getpid();
};

class SchemaLock {
 public:
  // Returns false if another SchemaLock holds the lock.
  bool acquire(const std::string& database, int32_t table);
  void release() noexcept { file_ = {}; }
  bool isHeld() const noexcept { return file_.isOpen(); }
  // Whether a SchemaLock other than this one holds the lock.
  bool isHeldElsewhere(const std::string& database, int32_t table) const;

 private:
  LockFile file_;  // open while the lock is held
};

}  // namespace vorn::storage

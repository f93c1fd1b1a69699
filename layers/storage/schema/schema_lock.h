// An exclusive lock on one table's schema. It prevents others, in this or any other process, from locking or
// changing that schema. It is released when it is destroyed or its process exits, even by a crash.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace vorn::storage {

// Opens the file whose bytes are locked, and creates it if necessary. A schema lock uses the byte at the table's id.
// Whoever may write the database may lock all bytes. Others can take only shared locks: the system refuses exclusive
// ones with EBADF. Throws NoPermission if the file cannot be opened.
int openLockFile(const std::string& database);

class SchemaLock {
 public:
  SchemaLock() = default;
  SchemaLock(const SchemaLock&) = delete;
  SchemaLock& operator=(const SchemaLock&) = delete;
  ~SchemaLock() { release(); }

  // Returns false if another SchemaLock holds the lock.
  bool acquire(const std::string& database, int32_t table);
  void release() noexcept;
  void swap(SchemaLock& other) noexcept { std::swap(file_, other.file_); }
  bool isHeld() const noexcept { return file_ >= 0; }
  // Whether a SchemaLock other than this one holds the lock.
  bool isHeldElsewhere(const std::string& database, int32_t table) const;

 private:
  int file_ = -1;  // open while the lock is held
};

}  // namespace vorn::storage

// Keeps everybody else from locking or changing the schema of the same table, in this process and in
// others. It ends with its holder, also when that crashes.
#pragma once

#include <cstdint>
#include <string>

namespace vorn::storage {

class SchemaLock {
 public:
  SchemaLock() = default;
  SchemaLock(const SchemaLock&) = delete;
  SchemaLock& operator=(const SchemaLock&) = delete;
  ~SchemaLock() { release(); }

  bool acquire(const std::string& database, int32_t table);  // false: somebody else has it
  void release() noexcept;
  bool isWithOthers(const std::string& database, int32_t table) const;

 private:
  int file_ = -1;
};

}  // namespace vorn::storage

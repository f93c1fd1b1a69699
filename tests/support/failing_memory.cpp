#include "support/failing_memory.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstdlib>
#include <new>

namespace {

constexpr int32_t kUnlimited = -1;
thread_local int32_t left = kUnlimited;
thread_local bool refusedOne = false;
thread_local size_t largestSize = 0;

void* allocate(size_t size) noexcept {
  largestSize = std::max(largestSize, size);
  if (left == 0) {
    refusedOne = true;
    return nullptr;
  }
  if (left > 0) --left;
  return std::malloc(size ? size : 1);
}

thread_local int32_t leftForSqlite = kUnlimited;
thread_local bool isCountedTogether = false;
bool refusesSqlite() noexcept {
  if (isCountedTogether) {
    if (left > 0) --left;
    return left == 0;
  }
  if (leftForSqlite > 0) --leftForSqlite;
  return leftForSqlite == 0;
}

// SQLite takes its allocator only before its first use.
sqlite3_mem_methods sqliteMemory;
[[maybe_unused]] const int isSqliteHooked = [] {
  sqlite3_config(SQLITE_CONFIG_GETMALLOC, &sqliteMemory);
  sqlite3_mem_methods failing = sqliteMemory;
  failing.xMalloc = [](int size) { return refusesSqlite() ? nullptr : sqliteMemory.xMalloc(size); };
  failing.xRealloc = [](void* memory, int size) {
    return refusesSqlite() ? nullptr : sqliteMemory.xRealloc(memory, size);
  };
  return sqlite3_config(SQLITE_CONFIG_MALLOC, &failing);
}();

}  // namespace

// Replaces the global operators, so that every library in the process uses them.
void* operator new(size_t size) {
  if (void* memory = allocate(size)) return memory;
  throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return allocate(size); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
void operator delete(void* memory, const std::nothrow_t&) noexcept { std::free(memory); }

namespace vorn {

FailingMemory::FailingMemory(int32_t allowed) noexcept {
  left = allowed;
  refusedOne = false;
  largestSize = 0;
}
FailingMemory::~FailingMemory() { left = kUnlimited; }
bool FailingMemory::refused() const noexcept { return refusedOne; }
size_t FailingMemory::largest() const noexcept { return largestSize; }

FailingDatabaseMemory::FailingDatabaseMemory(int32_t allowed) noexcept { leftForSqlite = allowed + 1; }
FailingDatabaseMemory::~FailingDatabaseMemory() { leftForSqlite = kUnlimited; }

FailingProcessMemory::FailingProcessMemory(int32_t allowed) noexcept {
  left = allowed;
  isCountedTogether = true;
}
FailingProcessMemory::~FailingProcessMemory() {
  left = kUnlimited;
  isCountedTogether = false;
}

}  // namespace vorn

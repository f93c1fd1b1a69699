#include "core/sql/used_memory.h"

#include <sqlite3.h>

namespace vorn {
namespace {

thread_local int64_t used = 0;
sqlite3_mem_methods allocator;  // the one that SQLite would use without this library

void* allocate(int size) noexcept {
  void* const memory = allocator.xMalloc(size);
  if (memory) used += allocator.xSize(memory);
  return memory;
}
void* reallocate(void* memory, int size) noexcept {
  const int oldSize = allocator.xSize(memory);
  void* const larger = allocator.xRealloc(memory, size);
  if (larger) used += allocator.xSize(larger) - oldSize;
  return larger;
}
void release(void* memory) noexcept {
  used -= allocator.xSize(memory);
  allocator.xFree(memory);
}

// SQLite's own statistics take a lock of the whole process for each allocation. With them, eight threads that search
// take longer than one that does all their work. SQLite refuses these settings after its first use.
[[gnu::constructor]] void replaceStatistics() noexcept {
  if (sqlite3_config(SQLITE_CONFIG_GETMALLOC, &allocator) != SQLITE_OK) return;
  sqlite3_mem_methods counting = allocator;
  counting.xMalloc = allocate;
  counting.xRealloc = reallocate;
  counting.xFree = release;
  sqlite3_config(SQLITE_CONFIG_MALLOC, &counting);
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
}

}  // namespace

int64_t usedSqlMemory() noexcept { return allocator.xMalloc ? used : sqlite3_memory_used(); }

}  // namespace vorn

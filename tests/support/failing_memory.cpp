/*
 * Makes the allocations of C++ code, SQLite, ICU and libxml2 fail on request. Static initializers
 * install the hooks of the three libraries, since these must be in place before the libraries
 * allocate anything, and the global operators are replaced at link time. Each hook asks
 * FailingCalls about the calling thread, then uses the normal allocator.
 */
#include "support/failing_memory.h"

#include <libxml/xmlmemory.h>
#include <sqlite3.h>
#include <unicode/uclean.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

// Weak, so that the program also links without the leak sanitizer. The address is then null, which
// allocateForXml checks before the call.
extern "C" [[gnu::weak]] void __lsan_ignore_object(const void* memory);

namespace {

using vorn::FailingCalls;
using vorn::Resource;

thread_local size_t largestSize = 0;

// An allocation counts for its own resource and for ProcessMemory. With 2 allowed for
// ProcessMemory, one operator new and one SQLite allocation succeed, and the third of either kind
// fails.
bool refuses(Resource own) noexcept {
  return FailingCalls::refuse(own) || FailingCalls::refuse(Resource::ProcessMemory);
}

void* allocate(size_t size) noexcept {
  // Recorded before the refusal, so that largest() includes requests that failed.
  largestSize = std::max(largestSize, size);
  // malloc(0) may return null, which operator new would take for a lack of memory.
  return refuses(Resource::Memory) ? nullptr : std::malloc(size ? size : 1);
}

// SQLite takes its allocator only before its first use.
sqlite3_mem_methods sqliteMemory;
// Keeps SQLite's own methods in sqliteMemory, because the replacements call them and cannot
// capture anything. The copy changes only the two methods that obtain memory. It may be local, as
// SQLite copies the structure.
[[maybe_unused]] const int isSqliteHooked = [] {
  sqlite3_config(SQLITE_CONFIG_GETMALLOC, &sqliteMemory);
  sqlite3_mem_methods failing = sqliteMemory;
  failing.xMalloc = [](int size) { return refuses(Resource::DatabaseMemory) ? nullptr : sqliteMemory.xMalloc(size); };
  failing.xRealloc = [](void* memory, int size) {
    return refuses(Resource::DatabaseMemory) ? nullptr : sqliteMemory.xRealloc(memory, size);
  };
  return sqlite3_config(SQLITE_CONFIG_MALLOC, &failing);
}();

[[maybe_unused]] const UErrorCode icuHook = [] {
  UErrorCode status = U_ZERO_ERROR;
  u_setMemoryFunctions(
      nullptr,
      [](const void*, size_t size) { return FailingCalls::refuse(Resource::TextMemory) ? nullptr : std::malloc(size); },
      [](const void*, void* memory, size_t size) {
        return FailingCalls::refuse(Resource::TextMemory) ? nullptr : std::realloc(memory, size);
      },
      [](const void*, void* memory) { std::free(memory); }, &status);
  return status;
}();

// libxml2 leaks when it runs out of memory, so the leak sanitizer ignores what it allocates during a simulation.
void* allocateForXml(auto&& allocate) noexcept {
  if (FailingCalls::refuse(Resource::XmlMemory)) return nullptr;
  void* memory = allocate();
  // `failures` is above zero only while a simulation still has calls to refuse, so leaks at other
  // times are still reported.
  const bool isSimulation = vorn::resourceCalls[static_cast<size_t>(Resource::XmlMemory)].failures > 0;
  if (isSimulation && &__lsan_ignore_object) __lsan_ignore_object(memory);
  return memory;
}
[[maybe_unused]] const int isXmlHooked = xmlMemSetup(
    std::free, [](size_t size) { return allocateForXml([&] { return std::malloc(size); }); },
    [](void* memory, size_t size) { return allocateForXml([&] { return std::realloc(memory, size); }); },
    [](const char* text) { return static_cast<char*>(allocateForXml([&] { return strdup(text); })); });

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

// Starts the maximum afresh, so that largest() covers only this thread's requests since the latest
// FailingMemory was created.
FailingMemory::FailingMemory(int32_t allowed) noexcept : FailingCalls(Resource::Memory, allowed) { largestSize = 0; }
size_t FailingMemory::largest() const noexcept { return largestSize; }

}  // namespace vorn

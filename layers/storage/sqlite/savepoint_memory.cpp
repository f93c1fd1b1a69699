#include "storage/sqlite/savepoint_memory.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

namespace vorn::storage {
namespace {

constexpr sqlite3_int64 kMostMemory = 64 << 20;

sqlite3_vfs* systemVfs() noexcept { return sqlite3_vfs_find("unix"); }

// SQLite reads exactly the pieces that it has written, so each of them is either in memory or in the temporary file.
class SavepointFile : public sqlite3_file {
 public:
  explicit SavepointFile(int flags) noexcept : sqlite3_file{&kMethods}, flags_(flags) {}

 private:
  static SavepointFile& of(sqlite3_file* file) noexcept { return *static_cast<SavepointFile*>(file); }

  int read(void* bytes, int size, sqlite3_int64 offset) const noexcept {
    if (offset + size > limit_) return rest_ ? rest()->pMethods->xRead(rest(), bytes, size, offset) : SQLITE_IOERR_READ;
    if (offset + size > size_) return SQLITE_IOERR_READ;
    std::memcpy(bytes, memory_.get() + offset, size);
    return SQLITE_OK;
  }
  int write(const void* bytes, int size, sqlite3_int64 offset) noexcept {
    if (offset + size > size_) grow(offset + size);
    if (offset + size > limit_) {
      if (const int result = openRest()) return result;
      return rest()->pMethods->xWrite(rest(), bytes, size, offset);
    }
    std::memcpy(memory_.get() + offset, bytes, size);
    return SQLITE_OK;
  }
  // Unlike a vector, this rarely copies a large block, nor needs the memory for two of them.
  void grow(sqlite3_int64 needed) noexcept {
    if (needed > limit_) return;
    const sqlite3_int64 size = std::min(std::max(needed, 2 * size_), limit_);
    if (auto* const larger = static_cast<char*>(sqlite3_realloc64(memory_.get(), size))) {
      static_cast<void>(memory_.release());
      memory_.reset(larger);
      size_ = size;
    } else {
      limit_ = size_;
    }
  }
  int close() noexcept {
    const int result = rest_ ? rest()->pMethods->xClose(rest()) : SQLITE_OK;
    this->~SavepointFile();
    return result;
  }

  sqlite3_file* rest() const noexcept { return reinterpret_cast<sqlite3_file*>(rest_.get()); }
  int openRest() noexcept {
    if (rest_) return SQLITE_OK;
    sqlite3_vfs* const system = systemVfs();
    Memory memory(static_cast<char*>(sqlite3_malloc(system->szOsFile)));
    if (!memory) return SQLITE_IOERR_NOMEM;
    auto* const file = reinterpret_cast<sqlite3_file*>(memory.get());
    const int result = system->xOpen(system, nullptr, file, flags_, nullptr);
    if (result == SQLITE_OK) rest_ = std::move(memory);
    return result;
  }

  struct Free {
    void operator()(char* memory) const noexcept { sqlite3_free(memory); }
  };
  using Memory = std::unique_ptr<char, Free>;

  static const sqlite3_io_methods kMethods;

  const int flags_;  // for the temporary file
  Memory memory_;
  sqlite3_int64 size_ = 0;             // of the memory
  sqlite3_int64 limit_ = kMostMemory;  // what ends behind this offset is in the temporary file, at the same offset
  Memory rest_;                        // that file, or null until it is needed
};

const sqlite3_io_methods SavepointFile::kMethods = [] {
  sqlite3_io_methods methods{};
  methods.iVersion = 1;
  methods.xClose = [](sqlite3_file* file) { return of(file).close(); };
  methods.xRead = [](sqlite3_file* file, void* bytes, int size, sqlite3_int64 offset) {
    return of(file).read(bytes, size, offset);
  };
  methods.xWrite = [](sqlite3_file* file, const void* bytes, int size, sqlite3_int64 offset) {
    return of(file).write(bytes, size, offset);
  };
  // SQLite has no use for the other methods of this file.
  methods.xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_OK; };
  methods.xSync = [](sqlite3_file*, int) { return SQLITE_OK; };
  methods.xFileSize = [](sqlite3_file*, sqlite3_int64*) { return SQLITE_IOERR_FSTAT; };
  methods.xLock = methods.xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; };
  methods.xCheckReservedLock = [](sqlite3_file*, int*) { return SQLITE_IOERR_LOCK; };
  methods.xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; };
  methods.xSectorSize = methods.xDeviceCharacteristics = [](sqlite3_file*) { return 0; };
  return methods;
}();

}  // namespace

const char* vfsWithSavepointsInMemory() noexcept {
  static sqlite3_vfs vfs = [] {
    sqlite3_vfs changed = *systemVfs();
    changed.zName = "vorn";
    changed.pNext = nullptr;
    changed.szOsFile = std::max(changed.szOsFile, static_cast<int>(sizeof(SavepointFile)));
    changed.xOpen = [](sqlite3_vfs*, const char* path, sqlite3_file* file, int flags, int* opened) {
      if (!(flags & SQLITE_OPEN_SUBJOURNAL)) return systemVfs()->xOpen(systemVfs(), path, file, flags, opened);
      new (file) SavepointFile(flags);
      return SQLITE_OK;
    };
    return changed;
  }();
  sqlite3_vfs_register(&vfs, 0);  // again each time, because the host may have called sqlite3_shutdown
  return vfs.zName;
}

}  // namespace vorn::storage

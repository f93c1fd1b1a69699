// Recognizes, opens and creates workspace files.
#pragma once

#include <sqlite3.h>

#include <string>
#include <string_view>

#include "storage/schema/schema_tables.h"

namespace vorn::storage {

// The content of a workspace file with no datasets, and, for the newer kind, still without its catalog.
std::string buildEmptyFile(FileKind kind);
const std::string& emptyOlderFile();

// Both throw a Failure with a message, and wait like a write. A file that is rejected is left unchanged.
sqlite3* openFile(const std::string& path);
// Throws error::DatasetExists if anything is at the path.
void createFile(const std::string& path, std::string_view content = emptyOlderFile());

// How long a client waits for others: to write while they write, and to open or create a file while they do.
inline constexpr int kWaitMilliseconds = 5000;
// While this exists, writes fail at once instead.
class WithoutWaiting {
 public:
  explicit WithoutWaiting(sqlite3* database) noexcept : database_(database) { sqlite3_busy_timeout(database_, 0); }
  ~WithoutWaiting();
  WithoutWaiting(const WithoutWaiting&) = delete;
  WithoutWaiting& operator=(const WithoutWaiting&) = delete;

 private:
  sqlite3* const database_;
};

// Returns SQLite's primary result code, or SQLITE_FULL for any error that was caused by a lack of disk space.
int causeOf(sqlite3* database, int result) noexcept;

// Checks the file's header without changing the file. Returns false if the file cannot be read.
bool isWorkspaceFile(const std::string& path) noexcept;

}  // namespace vorn::storage

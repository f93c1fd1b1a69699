// Recognizes, opens and creates workspace files.
#pragma once

#include <sqlite3.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "storage/schema/schema_tables.h"

namespace vorn::storage {

// The content of a workspace file with no datasets, and, for the newer kind, still without its catalog.
std::string buildEmptyFile(FileKind kind);
const std::string& emptyOlderFile();

struct OpenedFile {
  sqlite3* database;
  // The file, if this connection shares the index of its log with other clients; otherwise null.
  sqlite3_file* withSharedIndex;
  // Whether a user without write access opened a file that nobody else had open. SQLite then notices no changes.
  bool isAlone;
};
// Both throw a Failure with a message, and wait like a write. A file that is rejected is left unchanged.
OpenedFile openFile(const std::string& path);
// First waits while another client closes the file. If both did so at once, SQLite could leave the log as it is,
// because it writes the log back only for a client that has the file to itself.
void closeFile(sqlite3* database) noexcept;
// Throws error::DatasetExists if anything is at the path.
void createFile(const std::string& path, std::string_view content = emptyOlderFile());

// Writes the log back into the file, with a mode of sqlite3_wal_checkpoint_v2, unless another client is writing: the
// next commit then tries again. It holds the lock for writing meanwhile. Without that, SQLite up to 3.51.2 can take
// commits for written back that are not, if another connection starts the log anew at the same moment. They are lost.
void writeBackLog(sqlite3* database, int mode) noexcept;

// Identifies the latest commit of any client. It is the header of the log's index, whose layout is part of SQLite's
// file format. Reading it takes no file locks, which cost more than fetching a row.
using CommitMark = std::array<uint32_t, 12>;
std::optional<CommitMark> readLatestCommit(sqlite3_file* withSharedIndex) noexcept;

// Sleeps for a millisecond and returns 1, or returns 0 if the client has waited too long for others: to write while
// they write, and to open or create a file while they do. `withSharedIndex` can be null. Otherwise the client waits
// longer while others commit, because then nobody holds the file for long. `earlierCalls` is 0 when a wait begins.
int waitForTurn(void* withSharedIndex, int earlierCalls) noexcept;

// While this exists, this thread does not wait for others, so writes fail at once instead.
class WithoutWaiting {
 public:
  WithoutWaiting() noexcept;
  ~WithoutWaiting();
  WithoutWaiting(const WithoutWaiting&) = delete;
  WithoutWaiting& operator=(const WithoutWaiting&) = delete;

 private:
  const bool outer_;
};

// Whether a user without write access found the log's index half-written. SQLite does not wait then, as it does for
// locks, but the client that is writing the index will soon have finished.
inline bool isIndexBeingWritten(int result) noexcept {
  return result == SQLITE_READONLY_RECOVERY || result == SQLITE_READONLY_CANTINIT;
}

// Returns SQLite's primary result code, or SQLITE_FULL for any error that was caused by a lack of disk space.
int causeOf(sqlite3* database, int result) noexcept;

// Checks the file's header without changing the file. Returns false if the file cannot be read.
bool isWorkspaceFile(const std::string& path);

}  // namespace vorn::storage

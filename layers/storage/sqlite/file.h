// The workspace file: telling it from others, opening it, making a new one.
#pragma once

#include <sqlite3.h>

#include <string>

namespace vorn::storage {

// Both raise Failure with a message. A file that is refused is left as it was.
sqlite3* openFile(const std::string& path);
void createFile(const std::string& path);

// The database's primary code for a failure; SQLITE_FULL in whatever way the disk has ended.
int causeOf(sqlite3* database, int result) noexcept;

// Only looks at it.
bool isWorkspaceFile(const std::string& path) noexcept;

}  // namespace vorn::storage

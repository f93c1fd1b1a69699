// Keeps the savepoints of SQLite's transactions in memory.
//
// A savepoint needs a copy of each page that changes while it is open, and each statement inside a transaction has a
// savepoint of its own. SQLite moves the copies to a temporary file when they exceed 64 KB, and leaves them there for
// the rest of the transaction, so that every later row costs several writes to a file. Its option to keep them in
// memory (PRAGMA temp_store) makes savepoints inside others slower the more the outer one holds.
#pragma once

namespace vorn::storage {

// Returns the name of an SQLite VFS that is like the system's, except that it stores the first 64 MB of these copies in
// memory, or less if there is no more, and only the rest in a temporary file.
const char* vfsWithSavepointsInMemory() noexcept;

}  // namespace vorn::storage

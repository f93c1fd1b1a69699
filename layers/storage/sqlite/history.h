// What has changed in a workspace file. Whoever keeps a part of its content compares one of these before using it, and
// reads again if it differs:
//
//   schemaMark             by those who keep schemas or rules: tables, cursors (TableWatch), query results, cascades
//   reversals              by those who keep rows. Clients get it from IWorkspaceAtomicChanges::get_Rollbacks, and as
//                          TableWriteCounts::rollbacks.
//   rowWrites, clientWrites and dataVersion
//                          by those who keep rows, too. TableWriteCounter makes the other counts of TableWriteCounts
//                          from them.
//   commit and content marks
//                          by those who would otherwise need a query to learn that nothing has changed
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>

#include "storage/sqlite/file.h"

namespace vorn::storage {

class Connection;

// Changes whenever any table's schema may have changed, in this process or another.
struct SchemaMark {
  int64_t version = -1;    // SQLite's, for the whole file; TableSchema::version is that of one table
  uint64_t reversals = 0;  // needed because a rollback restores an earlier version number
  friend bool operator==(const SchemaMark&, const SchemaMark&) = default;
};

// Changes whenever the data that a connection can read may have changed.
struct ContentMark {
  std::optional<CommitMark> lastCommit;  // outside a transaction
  unsigned snapshot = 0;                 // inside one
  int64_t ownChanges = 0;
  uint64_t reversals = 0, clientWrites = 0;
  friend bool operator==(const ContentMark&, const ContentMark&) = default;
};

class History {
 public:
  explicit History(Connection& connection) noexcept : connection_(connection) {}

  SchemaMark schemaMark();
  // The result of the latest schemaMark.
  const SchemaMark& latestMark() const noexcept { return latestMark_; }
  // The schema in which every class had its table, when that was last checked; see purgeDroppedTables.
  SchemaMark& schemaWithAllTables() noexcept { return schemaWithAllTables_; }
  // Changes the schema mark of every connection to the file. Call it in each Change that writes what the system tables
  // say about a dataset or domain.
  void announceSchemaChange();

  // How often data was taken back: by a rollback, by an undo, or when pending edits were discarded.
  uint64_t reversals() const noexcept { return reversals_; }
  void countReversal() noexcept { ++reversals_; }

  // The number of rows written to a table. All code that writes a client's rows must add to it, as RowWriter does.
  // The reference lives as long as the connection.
  uint64_t& rowWrites(const std::u16string& table) { return rowWrites_[table]; }
  // The number of statements that clients have run to write.
  uint64_t& clientWrites() noexcept { return clientWrites_; }
  // The number of tables that this connection has renamed, even if a rollback has restored their names.
  uint64_t& renames() noexcept { return renames_; }
  // Changes when another connection writes to the file.
  int64_t dataVersion();

  // Identifies the latest commit of any process, and is much cheaper to read than any query. There is none if this
  // connection sees another state: inside a transaction, or in an older snapshot. Nor is there one if the connection
  // does not share the write-ahead log's index with other processes. See file.h.
  std::optional<CommitMark> readCommitMark();
  // Takes no query and no file lock. Returns nothing if readCommitMark fails outside a transaction; callers must then
  // assume a change.
  std::optional<ContentMark> readContentMark();

 private:
  Connection& connection_;
  SchemaMark latestMark_, schemaWithAllTables_;
  std::optional<CommitMark> versionReadAt_;  // latestMark_ is current while the commit mark equals this
  // The latest commit at some moment before the open snapshot began. If it is still the latest, the snapshot is
  // current.
  std::optional<CommitMark> commitBeforeSnapshot_;
  uint64_t reversals_ = 0, clientWrites_ = 0, renames_ = 0;
  std::unordered_map<std::u16string, uint64_t> rowWrites_;
};

}  // namespace vorn::storage

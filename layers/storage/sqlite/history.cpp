#include "storage/sqlite/history.h"

#include "storage/sqlite/connection.h"

namespace vorn::storage {

SchemaMark History::schemaMark() {
  connection_.leaveOldSnapshot();
  // The commit mark is read first, so that a commit between the two reads is noticed by the next call.
  const std::optional<CommitMark> commit = readCommitMark();
  Statement& query = connection_.schemaVersionQuery_;
  int64_t version = latestMark_.version;
  if (!commit || commit != versionReadAt_ || reversals_ != latestMark_.reversals) {
    if (!query) query = connection_.prepare("PRAGMA schema_version");
    version = query.number();
    versionReadAt_ = commit;
  }
  // After the rollback of a schema change, the next one may repeat its version number. But the rollback makes SQLite
  // compile all statements again, and it counts that.
  const bool isCompiledAgain = sqlite3_stmt_status(query.get(), SQLITE_STMTSTATUS_REPREPARE, 1) > 0;
  if (isCompiledAgain || version != latestMark_.version) connection_.forgetIdleStatements();
  return latestMark_ = {version, reversals_};
}

// SQLite raises its schema version for DDL alone.
void History::announceSchemaChange() {
  connection_.run("CREATE VIEW vorn_SchemaChange AS SELECT 1");
  connection_.run("DROP VIEW vorn_SchemaChange");
}

int64_t History::dataVersion() { return connection_.prepare("PRAGMA data_version").number(); }

std::optional<CommitMark> History::readCommitMark() {
  const int state = sqlite3_txn_state(connection_.get(), nullptr);
  if (state == SQLITE_TXN_WRITE) return std::nullopt;
  const std::optional<CommitMark> latest = readLatestCommit(connection_.fileWithSharedIndex_);
  if (state == SQLITE_TXN_NONE) return commitBeforeSnapshot_ = latest;
  return latest == commitBeforeSnapshot_ ? latest : std::nullopt;
}

std::optional<ContentMark> History::readContentMark() {
  connection_.leaveOldSnapshot();
  ContentMark mark{.lastCommit = std::nullopt,
                   .ownChanges = sqlite3_total_changes64(connection_.get()),
                   .reversals = reversals_,
                   .clientWrites = clientWrites_};
  if (sqlite3_txn_state(connection_.get(), nullptr) == SQLITE_TXN_NONE) {
    mark.lastCommit = readCommitMark();
    if (!mark.lastCommit) return std::nullopt;
  } else if (sqlite3_file_control(connection_.get(), nullptr, SQLITE_FCNTL_DATA_VERSION, &mark.snapshot) != SQLITE_OK) {
    return std::nullopt;
  }
  return mark;
}

}  // namespace vorn::storage

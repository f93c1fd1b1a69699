#include "storage/schema/table_timestamps.h"

#include "storage/schema/schema_tables.h"

namespace vorn::storage {

TableTimestamps::TableTimestamps(Connection& connection) : connection_(connection) {
  if (connection.isReadOnly()) return;  // it may have a private copy of the index
  constexpr char kSharesIndex[] =
      "SELECT journal_mode = 'wal' AND locking_mode = 'normal' FROM pragma_journal_mode, pragma_locking_mode";
  if (connection.prepare(kSharesIndex).number())
    sqlite3_file_control(connection.get(), "main", SQLITE_FCNTL_FILE_POINTER, &file_);
}

TableTimestamps::Entry& TableTimestamps::entry(std::u16string_view name) {
  if (const auto known = entries_.find(name); known != entries_.end()) return known->second;
  Entry entry;
  const SystemTable* table = findSystemTable(name);
  entry.isEngineTable_ = table && table->kind == SystemTable::Engine;
  if (table && table->kind == SystemTable::DomainView) table = findSystemTable(c_tnDomains);
  entry.trackedName_ = table ? table->sqlName() : toUtf8(name);
  return entries_.emplace(name, std::move(entry)).first->second;
}

int32_t TableTimestamps::timestamp(Entry& entry) {
  // The mark is read first, so that a commit between the two reads is noticed by the next call.
  const std::optional<CommitMark> mark = readCommitMark();
  if (mark && mark == entry.checkedAt_ && entry.state_->rollbacks == connection_.rollbacks()) return entry.timestamp_;
  if (const State state = readState(entry); state != entry.state_) {
    entry.state_ = state;
    ++entry.timestamp_;
  }
  entry.checkedAt_ = mark;
  return entry.timestamp_;
}

// Caches check their timestamp on every lookup, and even the simplest query takes file locks that cost many times
// more than the lookup. Reading the header takes none; its layout is part of SQLite's file format. There is no mark
// inside a transaction, where the connection does not see the latest commit, or sees more.
//
// xShmMap returns the mapping that the connection already has. The file must not be opened here, because closing a
// descriptor would release all of this process's locks on it.
std::optional<TableTimestamps::CommitMark> TableTimestamps::readCommitMark() const noexcept {
  constexpr int kIndexPageSize = 32768;
  volatile void* page = nullptr;
  if (!file_ || sqlite3_txn_state(connection_.get(), nullptr) != SQLITE_TXN_NONE ||
      file_->pMethods->xShmMap(file_, 0, kIndexPageSize, 0, &page) != SQLITE_OK || !page)
    return std::nullopt;
  CommitMark mark;
  for (size_t i = 0; i < mark.size(); ++i) mark[i] = static_cast<const volatile uint32_t*>(page)[i];
  return mark;
}

TableTimestamps::State TableTimestamps::readState(const Entry& entry) {
  State state{.rollbacks = connection_.rollbacks()};
  Statement tracked = connection_.prepare("SELECT Token FROM vorn_Changes WHERE TableName = ?", entry.trackedName_);
  if (tracked.step()) {
    state.token = tracked.integer(0);
  } else {  // the table has no triggers, so any write to the file may have changed it
    state.token = connection_.prepare("PRAGMA data_version").number();
    state.ownWrites = sqlite3_total_changes64(connection_.get());
  }
  if (!entry.isEngineTable_) state.schemaVersion = connection_.schemaMark().version;  // it can be dropped or altered
  return state;
}

}  // namespace vorn::storage

#include "storage/schema/table_timestamps.h"

#include "storage/schema/schema_tables.h"

namespace vorn::storage {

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
  const std::optional<CommitMark> mark = connection_.history().readCommitMark();
  if (mark && mark == entry.checkedAt_ && entry.state_->reversals == connection_.history().reversals())
    return entry.timestamp_;
  if (const State state = readState(entry); state != entry.state_) {
    entry.state_ = state;
    ++entry.timestamp_;
  }
  entry.checkedAt_ = mark;
  return entry.timestamp_;
}

TableTimestamps::State TableTimestamps::readState(const Entry& entry) {
  State state{.reversals = connection_.history().reversals()};
  Statement tracked = connection_.prepare("SELECT Token FROM vorn_Changes WHERE TableName = ?", entry.trackedName_);
  if (tracked.step()) {
    state.token = tracked.integer(0);
  } else {  // the table has no triggers, so any write to the file may have changed it
    state.token = connection_.history().dataVersion();
    state.ownWrites = sqlite3_total_changes64(connection_.get());
  }
  if (!entry.isEngineTable_)
    state.schemaVersion = connection_.history().schemaMark().version;  // it can be dropped or altered
  return state;
}

}  // namespace vorn::storage

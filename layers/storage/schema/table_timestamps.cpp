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
  } else {  // the table has no triggers, so any write of another connection may have changed it
    History& history = connection_.history();
    state.token = history.dataVersion();
    // This connection counts its writes to each class, but not those to a single view or system table.
    Statement ofClass = connection_.prepare("SELECT Name FROM vorn_ObjectClasses WHERE Name = ?", entry.trackedName_);
    state.ownWrites = ofClass.step() ? static_cast<int64_t>(history.rowWrites(ofClass.text(0)) + history.clientWrites())
                                     : sqlite3_total_changes64(connection_.get());
  }
  if (!entry.isEngineTable_)
    state.schemaVersion = connection_.history().schemaMark().version;  // it can be dropped or altered
  return state;
}

}  // namespace vorn::storage

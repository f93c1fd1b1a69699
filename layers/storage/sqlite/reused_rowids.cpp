/*
 * Collects the rowids that this connection inserts up to a limit, and checks by version marks
 * whether other events have made rowids unreliable. The constructor takes the marks and then joins
 * the connection's list, which the shared update hook walks for each insert. contains looks only
 * at the collected rowids, so callers need the two require methods to learn of the rest.
 */
#include "storage/sqlite/reused_rowids.h"

#include <vorn/errors.h>

#include "framework/text/utf8.h"

namespace vorn::storage {

// The update hook runs for every written row, so it is installed only while a tracker exists.
ReusedRowids::ReusedRowids(Connection& connection, const TableSchema& table, int64_t last)
    : connection_(connection), table_(toUtf8(table.name)), last_(last) {
  if (table.key < 0) {
    dataVersionAtStart_ = connection_.dataVersion();
    schemaVersionAtStart_ = connection_.schemaMark().version;
    lastWriteAtStart_ = connection_.takenBackWrites().lastHeld(connection_.lastWrite());
  }
  connection_.reusedNumbers_.push_back(this);
  sqlite3_update_hook(connection_.get(), onWritten, &connection_);
}

ReusedRowids::~ReusedRowids() {
  std::erase(connection_.reusedNumbers_, this);
  if (connection_.reusedNumbers_.empty()) sqlite3_update_hook(connection_.get(), nullptr, nullptr);
}

void ReusedRowids::onWritten(void* connection, int action, const char*, const char* table,
                             sqlite3_int64 rowid) noexcept {
  if (action != SQLITE_INSERT) return;
  // With a limit of 100, an insert at 40 is kept and one at 101 is ignored.
  for (ReusedRowids* each : static_cast<Connection*>(connection)->reusedNumbers_)
    if (rowid <= each->last_ && each->table_ == table && succeeded(each->status_))
      each->status_ = guard([&] { each->rowids_.insert(rowid); });
}

void ReusedRowids::requireSameNumbers() const {
  if (lastWriteAtStart_ && connection_.takenBackWrites().contains(*lastWriteAtStart_))
    throw Failure(error::CursorInvalidated);
  // This connection's own DDL also changes the schema version, so a difference counts only if
  // another connection has written too.
  if (schemaVersionAtStart_ && *schemaVersionAtStart_ != connection_.schemaMark().version) requireComplete();
}

void ReusedRowids::requireComplete() const {
  // data_version stays the same for this connection's own commits.
  if (dataVersionAtStart_ && *dataVersionAtStart_ != connection_.dataVersion()) throw Failure(error::CursorInvalidated);
}

bool ReusedRowids::contains(int64_t rowid) const {
  if (failed(status_)) throw Failure(error::CursorInvalidated);
  return rowids_.contains(rowid);
}

}  // namespace vorn::storage

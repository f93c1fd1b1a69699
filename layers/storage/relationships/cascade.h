// Carries the deletion of rows over to the rows that depend on them. include/vorn/relationships.h gives the rules.
//
//   Connection::Change change(connection);
//   table.currentSchema();        // only now can no other process create or delete a relationship class
//   Cascade cascade(table, ids);  // the rows must still exist, since it reads their keys
//   ... delete the rows ...
//   cascade.run();
//   change.commit();
//   cascade.fireEvents();
//
// It works on batches of rowids in a queue, so a chain of any depth needs no stack. A batch is deleted before the
// next one is looked at, so a cycle ends when it reaches rows that are gone. It opens no table, and reads only keys
// unless a sink needs the rows. All functions throw Failure.
#pragma once

#include <list>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "storage/relationships/cascade_rules.h"
#include "storage/rows/deletion_events.h"

namespace vorn::storage {

// Every function that takes a table needs its schema to be current.
class Cascade {
 public:
  // Whether other rows can depend on the table's rows. If not, a Cascade does nothing.
  static bool isNeeded(Table& table);
  // Whether a cascade can delete the table's rows. Such a row may be gone although its client has not deleted it.
  static bool canReach(Table& table);

  Cascade(Table& table, IdList ids);

  // For a row that leaves the table at the end of an edit session. A folder workspace has recorded the effects with the
  // deletion, so there are none left. After a session of a single table, other rows depend on the row only if it was in
  // the table before the session, and still had its stored key when the session deleted it. A new row that is taken
  // back leaves the rows that hold its key as they are: they may have held it before.
  static Cascade ofSession(Table& table, int64_t id);

  void run();
  // Notifies the sinks of the dependent rows' tables.
  void fireEvents() noexcept;

 private:
  struct Batch {
    std::shared_ptr<const TableSchema> table;
    std::vector<int64_t> ids;
    std::optional<KeyReference> parts;  // as in DeleteRule
  };

  void findDependents(int32_t classId, IdList ids);
  bool hasNewKey(const KeyColumn& key, int64_t id);
  std::vector<int64_t> withoutRecordedKey(const KeyReference& reference, IdList holders);
  void apply(const DeleteRule& rule, std::vector<int64_t> holders);
  std::vector<int64_t> holdersLeftBehind(const KeyReference& reference, IdList ids);
  void remove(const Batch& batch);
  void clear(const KeyColumn& holder, IdList ids);
  void clearStored(const KeyColumn& holder, IdList ids);
  std::vector<int64_t> existing(const TableSchema& table, IdList ids);
  std::vector<int64_t> selectIds(const std::string& sql, IdList ids);

  Workspace& workspace_;
  const SchemaMark mark_;
  std::list<Batch> toDelete_;  // unlike a deque, an empty list allocates nothing
  std::vector<std::pair<KeyColumn, std::vector<int64_t>>> toClear_;

  // The events to fire, by class id. Only a table that is open can have sinks.
  std::map<int32_t, DeletionEvents> deleted_;
  std::map<int32_t, std::set<int64_t>> changed_;
};

}  // namespace vorn::storage

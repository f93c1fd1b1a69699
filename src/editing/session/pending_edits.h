// The pending edits of one table: the delta table, and the operations that can be undone.
// The session and its open cursors share this object.
//
// Each method does everything or, if it throws, nothing.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <vorn/write_counts.h>

#include "core/tables/row_copy.h"
#include "core/tables/skipped_ids.h"
#include "core/tables/undone_rows.h"
#include "editing/session/changed_slots.h"
#include "editing/session/delta_table.h"
#include "editing/session/edit_history.h"

namespace vorn {

class PendingEdits {
 public:
  explicit PendingEdits(ITable& table);

  const EditedTable& table() const noexcept { return table_; }
  DeltaTable& delta() noexcept { return delta_; }
  const EditHistory& history() const noexcept { return history_; }
  // Grows with every change of a record or a stored row that the session notices, so that a cursor can tell whether the
  // rows that it has read are current.
  uint64_t version() const noexcept { return version_; }
  // The cursors of a generation are invalid once the next one begins: when edits are undone, redone, aborted, saved or
  // discarded, or when the session uses another object, because SetTable was called or the table's schema has changed.
  uint64_t generation() const noexcept { return generation_; }
  void onReplaced() noexcept { ++generation_; }
  // Whether a cursor of this generation can still write. Also notices a schema change before the session's next use.
  bool isCurrent(uint64_t generation) const { return generation == generation_ && table_.isCurrent(); }

  // --- Editing ---

  // Makes this session the one that may edit the table, until it ends. Creates the delta table if necessary, and throws
  // LockRefused if another session is editing the table.
  void startEditing();
  // Locks the delta table if an earlier session has left edits in it and no other session has locked it. Ignores
  // failures.
  void takeOverEarlierEdits() noexcept;

  // Inserts a row without values into the edited table, and records it as new. Throws NoPermission if the user may not
  // insert rows.
  Ref<IRow> createRow();
  // The same for a row that `stored`, an insert cursor over the stored rows, inserts. If that is null, the row gets new
  // ids. Returns the row's ObjectID. `delta` is an insert cursor for the record, or null.
  int64_t storeRow(IRowBuffer& row, Variant& oid, ICursor* stored, bool keepsGlobalId, ICursor* delta);
  // Matches the fields of a client's row to those of the table, as mapRowToTable does.
  const FieldMap& mapFields(IRowBuffer& row);
  // Returns the rows that have a record now. The delta table must be open. Reads the records only after a rollback,
  // unless another session may change them or the table does not count its rollbacks.
  SharedIds recorded();
  // Returns how many more rows the session has than the table stores; negative because of deleted rows. The delta table
  // must be open. Reads the records only if somebody else may have changed the table or the records.
  int64_t countAdded();
  // Like DeltaTable::find, but much faster for a row without a record.
  Ref<IRow> findRecord(int64_t id);
  // The same, but makes a record if there is only a stored row. `delta` is an insert cursor for it, or null.
  Ref<IRow> findOrMakeRecord(int64_t id, ICursor* delta = nullptr);
  // Makes records of the stored rows that match the filter, except for these ids.
  void copyStoredRows(IQueryFilter* filter, const IdSet& except, ICursor* delta = nullptr);
  // Takes the changed values of `row`, a row of the edited table, into the record. A value that is VT_EMPTY is taken
  // from `fallback`, which may be null.
  void update(IRow& record, IRowBuffer& row, IRowBuffer* fallback = nullptr);
  // The same for a stored row that has no record, and gets one. Returns false if there is no such row. `delta` is an
  // insert cursor for the record, or null.
  bool updateStored(int64_t id, IRowBuffer& row, IRowBuffer* fallback, ICursor* delta);
  void remove(IRow& record);
  // Throws FieldNotEditable if the shape of the row was changed and may not be.
  void requireShapeAccess(IRowBuffer& row) const;
  // Keeps the values of a record that a client is about to change in the delta table itself.
  void remember(IRow& record);

  // --- Operations ---

  void startOperation();
  void stopOperation() noexcept { history_.stop(); }
  // See IOwnedEditSession.
  void forgetOperations(size_t first) noexcept { history_.forgetImages(first); }
  // Returns false if there is no operation, or if it was empty.
  bool step(vornEditStep step);
  // Whether the step may change rows; see IOwnedEditSession.
  bool changesRows(vornEditStep step) noexcept;
  // The two parts of a step, for a caller that makes it part of a larger change. The first writes the records and, at
  // the end of the session, the table. The second changes this object, once it is known whether that was committed.
  void beginStep(vornEditStep step);
  void endStep(bool isCommitted) noexcept;

  // The rows that the last undo or redo changed; empty once an operation starts or the session ends.
  const std::optional<UndoneRows>& lastReport() const noexcept { return report_; }

  // Forgets the edits, after they were saved, discarded or dropped.
  void forget() noexcept;
  // Drops the delta table. Returns false if there is none.
  bool drop();
  // Takes over the operations of an object for the same table, whose fields may have changed since.
  void continueFrom(PendingEdits& earlier);

  // --- Other changes ---

  // Called when a row was written directly to the edited table, or deleted from it.
  void onStoredRowChanged(int64_t id);
  void onStoredRowDeleted(int64_t id);

  // Calls `visit` with each of these records and the values of its stored row. If it returns true, the values that it
  // has marked as changed are written to the stored row.
  struct Pair {
    int64_t id;
    std::span<RowValueSlot> record, stored;
    const ChangedFields& changed;
    ChangedSlots& changes;  // takes the fields of `stored` that the visitor replaces
  };
  using Visit = std::function<bool(const Pair& pair)>;
  void visitPairs(const IdSet& ids, const Visit& visit);

 private:
  struct Step {
    vornEditStep kind;
    EditHistory::Operation* operation;  // null if there is none, and at the end of the session
    DeltaImages previous;               // what the rows were like before the step
    UndoneRows report;
  };
  EditHistory::Operation* operationOf(vornEditStep step) noexcept;
  void onEdited(DeltaImages&& before);
  void stopSharingRecorded();
  void write(IRow& record, FieldValues&& values, bool isDeleted, const ChangedFields& changed);
  void addRecord(int64_t id, std::span<RowValueSlot> values, const DeltaTable::Kind& kind, ICursor* delta);
  void removeRecords(std::span<const int64_t> ids);
  // `waiting` are the fields that the stored row gets only when the session is saved.
  void insert(const std::function<int64_t(Ref<IRowBuffer>& row)>& insertStored, ICursor* delta,
              const ChangedFields& waiting = {});
  Ref<IRow> findStored(int64_t id) const;
  template <class T>
  DeltaImage imageOf(IRow* record, const std::map<int32_t, T>& fields);
  DeltaImages imagesBefore(int64_t id, IRow* record, const FieldValues& changes);
  // Notes in a client's row which shape it has stored. `values` are those of its record.
  void putChecksum(IRowBuffer& row, const ChangedFields& changes, std::span<const RowValueSlot> values);
  FieldValues newValuesOf(IRowBuffer& row, IRowBuffer* fallback, std::span<const RowValueSlot> values);
  bool restore(IRow& row, const DeltaImage& image);
  DeltaImages exchange(const DeltaImages& images, vornEditStep step, UndoneRows& report);
  void finish(bool save);
  void save();
  void deleteStoredRows(const IdSet& ids);

  const EditedTable table_;
  DeltaTable delta_;
  SlotAccess storedSlots_;
  EditHistory history_;
  std::optional<UndoneRows> report_;
  std::optional<Step> step_;  // between beginStep and endStep
  uint64_t version_ = 0;
  uint64_t generation_ = 0;

  // The rows that have a record, as long as the number of rollbacks is the same.
  std::shared_ptr<IdSet> recorded_ = std::make_shared<IdSet>();
  std::optional<uint64_t> recordedAt_;

  // What countAdded has found, as long as these numbers are the same: rollbacks, and writes of others to the table.
  // The session's own writes are subtracted: the table counts its inserts or, if its workspace edits it, all edits.
  IdSet deleted_;        // the rows whose records say so
  int64_t missing_ = 0;  // the number of recorded rows that are not stored any more
  std::optional<TableWriteCounts> countedAt_;
  uint64_t inserts_ = 0, edits_ = 0;
  bool areRecordsShared_ = false;  // whether a client may change records without this object

  Ref<IFields> mappedFields_;  // of the latest row that a client has inserted or changed
  FieldMap fieldMap_;          // from these to the table's
};

// Returns a set for IQueryFilterFIDSet.
Ref<IFIDSet> fidSetOf(const IdSet& ids);

}  // namespace vorn

// The delta table of an edited table, which holds its pending edits.
//
// It has one record for each row that the pending edits change, with the row's ObjectID, the values of all its fields,
// and these:
//
//   DELTA_ISNEW  DELTA_ISDELETED  the row was
//        0              0         updated, or read by an update cursor
//        0              1         deleted
//        1              0         inserted
//        1              1         inserted, and then deleted or undone; it leaves the table when the session ends
//
//   DELTA_CHANGED  a "1" at the index of each field that the session has changed since the row was stored, and "0" or
//                  nothing at the others. Null means all fields.
//
// Saving writes only the changed fields. What the record says is all that a session knows of its edits, so commits,
// rollbacks and the end of a process need no special care. Undoing the only change of a stored row removes its record.
//
// Methods throw on a failure.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>

#include <vorn/application_locks.h>
#include <vorn/errors.h>

#include "core/tables/id_set.h"
#include "core/tables/row_factory.h"
#include "editing/session/edited_table.h"
#include "editing/session/process_lock.h"
#include "framework/text/text.h"

namespace vorn {

// Values by their fields, in ascending order.
using FieldValues = std::map<int32_t, Variant>;

// The fields that DELTA_CHANGED names.
class ChangedFields {
 public:
  ChangedFields() = default;
  explicit ChangedFields(const VARIANT& stored) : isAll_(stored.vt != VT_BSTR) {
    if (!isAll_) marks_ = view(stored.bstrVal);
  }
  explicit ChangedFields(const FieldValues& values) {
    for (const auto& [field, value] : values) add(field);
  }
  static ChangedFields all() { return ChangedFields(VARIANT{}); }

  bool contains(size_t field) const noexcept { return isAll_ || (field < marks_.size() && marks_[field] == u'1'); }
  void add(size_t field) {
    if (marks_.size() <= field) marks_.resize(field + 1, u'0');
    marks_[field] = u'1';
  }
  bool empty() const noexcept { return !isAll_ && marks_.empty(); }
  Variant toStore() const { return isAll_ ? Variant::null() : Variant(marks_); }

 private:
  bool isAll_ = false;
  std::u16string marks_;
};

// A record's values, which belong to a row of the delta table.
struct DeltaRecord {
  std::span<RowValueSlot> values;  // by the edited table's field index
  bool isNew, isDeleted;
  const VARIANT& changed;  // for ChangedFields
};

class DeltaTable {
 public:
  explicit DeltaTable(const EditedTable& edited);
  ~DeltaTable() { close(); }
  DeltaTable(const DeltaTable&) = delete;
  DeltaTable& operator=(const DeltaTable&) = delete;

  // Returns false if there is no delta table. Throws TableExists for a table that merely has its name, and FieldError
  // if the edited table's fields have changed since the records were made.
  bool open();
  void openOrCreate();
  // Returns false if there is none. Also drops one that open refuses because the fields have changed.
  bool drop();
  void close() noexcept;

  // Makes this object the only one that may change the records, until unlock. Returns false if there is another.
  bool tryToLock();
  bool isLocked() const noexcept { return isLocked_; }
  void unlock() noexcept;
  // Closes the earlier object and takes over its lock, and what it knows of the fields if they are the same.
  void continueFrom(DeltaTable& earlier) noexcept;

  // Whether the table of this name in the same workspace has pending edits.
  bool isEdited(const std::u16string& table) const;

  // --- Records ---
  // These throw CursorInvalidated unless the table is open.

  // Returns a copy of the filter that selects records, with all of their fields. Field names in its clauses are those
  // of the edited table, but not in `condition`. A null filter selects all records.
  Ref<IQueryFilter> filterFor(IQueryFilter* filter, std::u16string_view condition) const;
  Ref<ICursor> search(IQueryFilter* filter) const;  // recycles
  // Fetches the next record of a search that leaves out deleted rows. A row may have been deleted since it was opened.
  // Returns false at the end.
  bool fetchShown(ICursor& records, Ref<IRow>& record);
  int64_t count(IQueryFilter* filter) const;
  IdSet findIds(std::u16string_view condition) const;
  Ref<IRow> find(int64_t id) const;  // null if there is no record

  DeltaRecord recordOf(IRow& row);
  bool isDeleted(IRow& row) { return recordOf(row).isDeleted; }
  // Changes these values, and those of the last two fields. If it throws, the row is as before.
  void write(IRow& row, FieldValues&& values, bool isDeleted, const ChangedFields& changed);
  // Adds a record. The values are unchanged afterwards. `cursor` may be null.
  struct Kind {
    bool isNew = false;
    ChangedFields changed;
  };
  void insert(std::span<RowValueSlot> values, const Kind& kind, ICursor* cursor);
  void remove(IFIDSet* ids) const;  // null: all
  // See TableWriteCounts. Returns nothing if the table does not count them.
  std::optional<uint64_t> rollbacks() const;

  IWorkspace* workspace() const noexcept { return workspace_; }

 private:
  void requireOpen() const;
  bool exists() const;
  Ref<ITable> openTable() const;
  bool isStillOpen() const;
  bool hasExpectedFields(ITable& table);
  IFields& expectedFields();
  void create();
  void copyIndexes(ITable& created);
  std::u16string_view withoutTable(std::u16string_view name) const;
  std::u16string translate(std::u16string_view clause) const;
  std::u16string inDialect(std::u16string_view condition) const;

  const EditedTable& edited_;
  IWorkspace* const workspace_;  // non-owning, like that of the edited table
  const BString name_;
  Ref<IFields> expected_;                                         // created on first use
  std::map<std::u16string, std::u16string, FoldCaseLess> names_;  // of the fields, by their names in the edited table

  Ref<ITable> table_;  // null unless the table is open
  Ref<IStoredClassImpl> rows_;
  Ref<IClassRowWrite> writing_;
  Ref<IFields> fields_;
  uint64_t openedAt_ = 0;       // the workspace's number of rollbacks
  Ref<ICursorImpl> inserting_;  // created on first use, like the buffer
  Ref<IRowBuffer> buffer_;
  std::span<RowValueSlot> bufferSlots_;
  RecycledSlotAccess recordSlots_;

  bool isLocked_ = false;
  // One of them is held while isLocked_ is set. Workspaces without application locks have the second.
  Ref<IApplockHolder> lock_;
  std::unique_ptr<ProcessLock> processLock_;
};

inline constexpr char16_t kIsNewRecord[] = u"DELTA_ISNEW = 1", kIsDeletedRecord[] = u"DELTA_ISDELETED = 1",
                          kIsUpdatedRecord[] =
                              u"DELTA_ISDELETED = 0 AND (DELTA_CHANGED IS NULL OR DELTA_CHANGED <> '')",
                          kIsShownRecord[] = u"DELTA_ISDELETED <> 1",
                          kIsShownInsert[] = u"DELTA_ISDELETED <> 1 AND DELTA_ISNEW = 1";

}  // namespace vorn

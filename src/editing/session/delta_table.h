// The delta table of an edited table, which holds its pending edits.
//
// It has one record for each row that a session has touched, with the row's ObjectID, the values of all its fields, and
// two flags:
//
//   DELTA_ISNEW  DELTA_ISDELETED  the row was
//        0              0         updated, or read by an update cursor
//        0              1         deleted
//        1              0         inserted
//        1              1         inserted, and then deleted or undone; it leaves the table when the session ends
//
// Methods throw on a failure.
#pragma once

#include <map>
#include <span>
#include <string>

#include <vorn/errors.h>

#include "core/tables/id_set.h"
#include "core/tables/row_factory.h"
#include "editing/session/edited_table.h"
#include "framework/text/text.h"

namespace vorn {

// A record's value slots, which belong to a row of the delta table.
struct DeltaRecord {
  std::span<RowValueSlot> values;  // by the edited table's field index
  RowValueSlot& isNew;
  RowValueSlot& isDeleted;
};

class DeltaTable {
 public:
  explicit DeltaTable(const EditedTable& edited);

  // Returns false if there is no delta table. Throws TableExists for a table that merely has its name, and FieldError
  // if the edited table's fields have changed since the records were made.
  bool open();
  void openOrCreate();
  // Returns false if there is none. Also drops one that open refuses because the fields have changed.
  bool drop();
  void close() noexcept;

  // --- Records ---
  // These throw CursorInvalidated unless the table is open.

  // Returns a copy of the filter that selects records, with all of their fields. Field names in its clauses are those
  // of the edited table, but not in `condition`. A null filter selects all records.
  Ref<IQueryFilter> filterFor(IQueryFilter* filter, std::u16string_view condition) const;
  Ref<ICursor> search(IQueryFilter* filter) const;  // recycles
  int64_t count(IQueryFilter* filter) const;
  // `among` may be null.
  IdSet findIds(std::u16string_view condition, IFIDSet* among = nullptr) const;
  Ref<IRow> find(int64_t id) const;  // null if there is no record

  DeltaRecord recordOf(IRow& row);
  bool isDeleted(IRow& row) { return recordOf(row).isDeleted.value.iVal != 0; }
  // Writes the values that are marked as changed. Does not throw.
  HRESULT write(IRow& row) const noexcept {
    return writing_ ? writing_->WriteRowUnnoticed(&row) : error::CursorInvalidated;
  }
  // Adds a record. The values are unchanged afterwards. `cursor` may be null.
  void insert(std::span<RowValueSlot> values, bool isNew, ICursor* cursor);
  void remove(IFIDSet* ids) const;  // null: all
  // See TableWriteCounts.
  uint64_t rollbacks() const { return writeCountsOf(*table_).rollbacks; }

  IWorkspace* workspace() const noexcept { return workspace_; }

 private:
  void requireOpen() const;
  bool exists() const;
  Ref<ITable> openTable() const;
  bool isStillOpen() const;
  bool hasExpectedFields(ITable& table);
  IFields& expectedFields();
  void create();
  std::u16string translate(std::u16string_view clause) const;

  const EditedTable& edited_;
  IWorkspace* const workspace_;  // non-owning, like that of the edited table
  const BString name_;
  Ref<IFields> expected_;                                         // created on first use
  std::map<std::u16string, std::u16string, FoldCaseLess> names_;  // of the fields, by their names in the edited table

  Ref<ITable> table_;  // null unless the table is open
  Ref<IStoredClassImpl> rows_;
  Ref<IClassRowWrite> writing_;
  Ref<IFields> fields_;
  Ref<ICursorImpl> inserting_;  // created on first use, like the buffer
  Ref<IRowBuffer> buffer_;
  std::span<RowValueSlot> bufferSlots_;
  RecycledSlotAccess recordSlots_;
};

inline constexpr char16_t kIsNewRecord[] = u"DELTA_ISNEW = 1", kIsDeletedRecord[] = u"DELTA_ISDELETED = 1",
                          kIsShownRecord[] = u"DELTA_ISDELETED <> 1",
                          kIsShownInsert[] = u"DELTA_ISDELETED <> 1 AND DELTA_ISNEW = 1";

}  // namespace vorn

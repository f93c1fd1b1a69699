// The rows that a record set owns, and the one way in which rows are added to them. Methods throw on a failure.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <vorn/workspace.h>

#include "core/tables/row_pump.h"
#include "records/memory_table/mem_table.h"
#include "records/set/arrival_order.h"

namespace vorn {

// When the rows leave memory, and where they go.
struct ScratchSettings {
  int32_t memoryLimit = 2000;
  Ref<IWorkspace> workspace;  // null: the default scratch workspace
  std::u16string tableName = u"ScratchRecordSet";
};

// The rows are either all in a memory table or all in a stored table, which gets the same fields in the same order. In
// both places they have been through the transformers exactly once. Clients can change the fields of the stored table.
//
// Open cursors share the object with the record set, so that the table lasts until the last of them is released.
class OwnRows {
 public:
  // Copies the fields and their domains: a workspace may alter its domains later, perhaps in another thread.
  explicit OwnRows(IFields& fields);
  // Deletes the stored table, unless it was published and is not in a scratch workspace.
  ~OwnRows();
  OwnRows(const OwnRows&) = delete;
  OwnRows& operator=(const OwnRows&) = delete;

  // Call this once all rows are loaded. Otherwise the destructor deletes their table in any workspace.
  void publish() noexcept { isPublished_ = true; }
  // Call this when the record set gets other rows of its own. From now on, clients cannot store or delete these, even
  // if an open cursor still returns them. A table that outlives the record set can still be changed.
  void refuseChanges() noexcept;
  // They are applied to the rows that are inserted from now on.
  void setTransformers(const Transformers& transformers) noexcept;
  const Transformers& transformers() const noexcept { return transformers_; }

  // The present fields, with the names and domains that they had before the rows moved to a stored table.
  const Ref<IFields>& fields();
  const Ref<ITable>& table() const noexcept { return table_; }  // the memory table or the stored one
  MemTable* memory() const noexcept { return memory_; }         // null once the rows have moved

  // Moves the rows out of memory, unless they have moved already. A failure changes nothing.
  void moveToTable(const ScratchSettings& settings);
  // Call this before the rows are read. Inserts into the stored table are buffered, and callers need not flush. This
  // commits them, and throws once if any were lost without a failure being returned to the caller.
  void commitInserts();
  // Opens a cursor over the rows in the order of insertion.
  Ref<ICursor> search(bool recycling) const;

 private:
  friend class RowInserter;
  struct AdaptedField {
    std::u16string column;  // its name in the stored table
    Ref<IField> field;
  };
  bool isTableTemporary() const;
  static Ref<IFields> describe(const Ref<IFields>& columns, const std::vector<AdaptedField>& adapted);
  void flushOrCountLoss(ICursor& cursor) noexcept;
  // Throws if there was a loss since the previous call with this counter.
  void requireNoLossSince(uint32_t& knownLosses) const;

  Ref<ITable> table_;
  MemTable* memory_;  // non-owning; the object behind table_
  Ref<IFields> fields_;
  Transformers transformers_;
  // Of the stored table:
  Ref<IFields> columns_;  // the present ones, from which fields_ was made
  std::vector<AdaptedField> adapted_;
  ArrivalOrder order_;
  bool keepsIds_ = true;  // false after the rows were renumbered by the move
  bool isPublished_ = false;
  std::vector<ICursor*> insertCursors_;  // non-owning; those of the inserters
  uint32_t losses_ = 0, reportedLosses_ = 0;
};

// Inserts rows, and moves all rows to a table when one more arrives than memory may hold.
class RowInserter {
 public:
  // `source` describes the rows that are given as values, and is matched by name. The memory limit is read now, and the
  // other settings when the rows move; they must outlive the inserter.
  RowInserter(std::shared_ptr<OwnRows> rows, IFields& source, const ScratchSettings& settings);
  ~RowInserter();

  // Both return the row's ObjectID, or -1 if it has none. A stored table replaces an id that is missing or taken. A
  // buffer may belong to any table. Throws error::FieldNotFound if they have no field in common.
  int64_t insert(IRowBuffer& values, RowId id);
  int64_t insert(std::span<const Variant> values, RowId id);
  // Call this after the last row.
  void flush();

 private:
  void matchFields(IRowBuffer& row);
  template <class Values>
  int64_t insertValues(Values& values, RowId id);
  RowPump& pumpFor(RowId id);

  const std::shared_ptr<OwnRows> rows_;
  const ScratchSettings& settings_;
  const size_t memoryLimit_;
  const Ref<IFields> fields_;  // of the rows when the inserter was made
  Ref<IFields> source_;        // of the latest row
  FieldMap map_;               // from source_ to fields_
  FieldPlan intoMemory_;
  uint32_t knownLosses_;
  // For the stored table; made on first use.
  Ref<ICursor> cursor_;
  std::optional<RowPump> keeping_, renumbering_;
};

}  // namespace vorn

// Where a record set gets its rows and fields from. Methods throw on a failure.
#pragma once

#include <memory>

#include <vorn/query.h>
#include <vorn/record_sets.h>

#include "records/set/own_rows.h"

namespace vorn {

// A search reads the first of these that is set: a caller's table, own rows, a query, a cursor. Each setter releases
// the other sources, except that setEnumerator leaves rows that are in memory in place.
class RecordSource {
 public:
  ~RecordSource() { clearMemory(); }

  void setTable(Ref<ITable> table, Ref<IQueryFilter> filter);
  void setQuery(Ref<IQueryDefinition> query, bool fieldsLater);
  void setCursor(Ref<ICursor> cursor, Ref<IFields> fields, Ref<IQueryFilter> filter) noexcept;
  void setEnumerator(Ref<IEnumIdsAndRows> enumerator, Ref<IFields> fields) noexcept;
  void setOwnRows(std::shared_ptr<OwnRows> rows) noexcept;

  // The present fields of a table, those of a query at its latest search, or those that came with a cursor or
  // enumerator. Null if there are none, or if the query has not been evaluated yet.
  Ref<IFields> knownFields() const;
  // Evaluates the query if necessary. Null if there are none.
  Ref<IFields> fields();
  FieldRoles roles() const {
    const Ref<IFields> known = knownFields();
    return known ? FieldRoles(*known) : FieldRoles();
  }

  // Each is null unless it is set.
  const Ref<IQueryFilter>& filter() const noexcept { return filter_; }
  const Ref<ICursor>& cursor() const noexcept { return cursor_; }
  const Ref<IEnumIdsAndRows>& enumerator() const noexcept { return enumerator_; }
  const std::shared_ptr<OwnRows>& ownRows() const noexcept { return own_; }
  // Returns the caller's table or the record set's stored table, but never the memory table.
  Ref<ITable> storedTable() const noexcept { return own_ && !own_->memory() ? own_->table() : table_; }
  // Returns the stored table or else the memory table.
  Ref<ITable> anyTable() const noexcept { return own_ ? own_->table() : table_; }

  // Returns the own rows for inserting; throws E_FAIL if the record set reads a caller's source.
  const std::shared_ptr<OwnRows>& writableRows() const;
  // Whether these are still the rows for inserting. Other rows or a caller's source may have replaced them.
  bool isWritable(const OwnRows& rows) const noexcept { return acceptsRows_ && own_.get() == &rows; }
  void moveOwnRowsToTable(const ScratchSettings& settings);
  // Gives up the own rows without clearing them, and returns their memory table or stored table.
  Ref<ITable> releaseOwnTable() noexcept {
    acceptsRows_ = false;
    return std::exchange(own_, nullptr)->table();
  }

  // Makes the filter fetch the ObjectID, so that copies and documents have it. Returns whether the filter changed. Call
  // this before `open`.
  bool addObjectIdToSubfields() const;
  // Opens the source's own cursor, without limit or transformers.
  Ref<ICursor> open(bool recycling);
  // Whether a search has to apply the transformers to the rows of `open`.
  bool isTransformedOnReading() const noexcept { return table_ || query_; }

 private:
  void clearMemory() noexcept;
  void releaseCallerSources() noexcept;
  void retireOwnTable() noexcept;

  Ref<ITable> table_;
  Ref<IQueryFilter> filter_;
  Ref<IQueryDefinition> query_;
  Ref<ICursor> cursor_;
  Ref<IEnumIdsAndRows> enumerator_;
  Ref<IFields> fields_;  // of a caller's source, except for a table
  std::shared_ptr<OwnRows> own_;
  bool acceptsRows_ = false;  // own_ is set, and no caller's source was set after it
  // Own rows that a caller's source replaced. That source may be reading them, so they are not deleted yet.
  std::shared_ptr<OwnRows> retired_;
};

}  // namespace vorn

// Writes or deletes a set of rows atomically. Events are fired after all rows have been written.
#pragma once

#include <vorn/feature_edits.h>
#include <vorn/tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableSetWrite : public TableEntry<TableSetWrite, ITableWrite2> {
 public:
  HRESULT WriteSet(ISet* set) noexcept override;
  HRESULT DeleteSet(ISet* set) noexcept override;
  HRESULT MoveSet(ISet* set, IUnknown* vector) noexcept override;
  HRESULT RotateSet(ISet* set, IUnknown* origin, double angle) noexcept override;
  HRESULT HandOverSet(ISet* set) noexcept override;
  HRESULT DeleteAllRows() noexcept override;

 private:
  // `notify` takes a RelatedNotifier and the rows that were updated.
  template <class Notify>
  HRESULT write(ISet* set, Notify&& notify) noexcept;
};

class TableTransformWrite : public TableEntry<TableTransformWrite, ITableTransformWrite> {
 public:
  HRESULT TransformSet(ISet* set, IUnknown* transformation) noexcept override;
};

}  // namespace vorn::storage

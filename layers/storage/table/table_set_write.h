// Writes or deletes a set of rows atomically. Events are fired after all rows have been written.
#pragma once

#include <vorn/tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableSetWrite : public TableEntry<TableSetWrite, ITableWrite2> {
 public:
  HRESULT WriteSet(ISet* set) noexcept override;
  HRESULT DeleteSet(ISet* set) noexcept override;
  HRESULT MoveSet(ISet* set, IUnknown*) noexcept override;
  HRESULT RotateSet(ISet* set, IUnknown*, double) noexcept override;
  HRESULT HandOverSet(ISet* set) noexcept override;
  HRESULT DeleteAllRows() noexcept override;
};

}  // namespace vorn::storage

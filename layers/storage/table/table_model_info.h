// The name that a class has in the data model. Tables report it but cannot change it.
#pragma once

#include <vorn/schema.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableModelInfo : public TableEntry<TableModelInfo, IModelInfo> {
 public:
  HRESULT get_ModelName(BSTR* name) noexcept override;  // empty if the class has none
  HRESULT put_ModelName(BSTR) noexcept override;
};

}  // namespace vorn::storage

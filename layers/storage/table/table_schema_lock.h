// The exclusive lock that keeps other clients from changing a table's schema.
#pragma once

#include <vorn/tables.h>

#include "storage/schema/schema_lock.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableSchemaLock : public TableEntry<TableSchemaLock, ISchemaLock> {
 public:
  HRESULT ChangeSchemaLock(vornSchemaLock lock) noexcept override;
  HRESULT GetCurrentSchemaLocks(IUnknown** locks) noexcept override;

  const SchemaLock& schemaLock() const noexcept { return lock_; }

 private:
  // Held from a request for the exclusive lock until any other lock is requested or the table object is destroyed.
  SchemaLock lock_;
};

}  // namespace vorn::storage

#include "storage/table/table_schema_lock.h"

#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableSchemaLock::ChangeSchemaLock(vornSchemaLock lock) noexcept {
  return attempt<ISchemaLock>([&] {
    if (lock != vornExclusiveSchemaLock) return lock_.release();
    Connection::Change change(connection());  // ensures that no other client is in the middle of a schema change
    table().refresh();
    if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
    if (!lock_.acquire(connection().path(), schema()->id)) throw Failure(error::LockRefused, schema()->name);
    change.commit();
  });
}

HRESULT TableSchemaLock::GetCurrentSchemaLocks(IUnknown** locks) noexcept {
  return refuse<ISchemaLock>(locks, E_NOTIMPL);
}

}  // namespace vorn::storage

#include "storage/table/table_schema_lock.h"

#include <vorn/enumerators.h>

#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableSchemaLock::ChangeSchemaLock(vornSchemaLock lock) noexcept {
  return attempt<ISchemaLock>([&] {
    if (lock != vornExclusiveSchemaLock) return lock_.release();
    Connection::Change change(connection());  // ensures that no other client is in the middle of a schema change
    table().refresh();
    if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
    SchemaLock taken;
    if (!lock_.isHeld() && !taken.acquire(connection().path(), schema()->id))
      throw Failure(error::LockRefused, schema()->name);
    change.commit();
    if (!lock_.isHeld()) lock_ = std::move(taken);
  });
}

// Lists this object's own lock, which is shared unless it holds the exclusive one, and then the exclusive lock of
// another client. The shared locks of others are not recorded. A file has no users, so the user names are empty.
HRESULT TableSchemaLock::GetCurrentSchemaLocks(IUnknown** locks) noexcept {
  return produce<ISchemaLock>(locks, [&] {
    table().refresh();
    Ref<IEnumSchemaLockInfoImpl> list;
    check(create(CLSID_SchemaLockEnumImpl, list));
    const auto add = [&](vornSchemaLock lock) {
      check(list->AddLockInfo(lock, BString(schema()->name), BString(u"")));
    };
    add(lock_.isHeld() ? vornExclusiveSchemaLock : vornSharedSchemaLock);
    if (lock_.isHeldElsewhere(connection().path(), schema()->id)) add(vornExclusiveSchemaLock);
    return query<IEnumSchemaLockInfo>(list);
  });
}

}  // namespace vorn::storage

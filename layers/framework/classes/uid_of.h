// Converts between class ids and UID objects.
#pragma once

#include <vorn/collections.h>
#include <vorn/ref.h>

#include "platform/or_throw.h"

namespace vorn {

// Throws on a failure.
inline Ref<IUID> uidOf(const Guid& id) {
  Ref<IUIDGuid> uid;
  check(create(CLSID_UID, uid));
  check(uid->SetGuid(id, 0));
  return query<IUID>(uid);
}

// Throws `missing` if the object is null or has no class id.
inline Guid guidOf(IUnknown* uid, HRESULT missing = E_NOINTERFACE) {
  Guid id;
  int32_t subtype = 0;
  check(queryOrThrow<IUIDGuid>(uid, missing)->GetGuid(&id, &subtype));
  return id;
}

}  // namespace vorn

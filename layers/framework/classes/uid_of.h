// Wraps a class id in a UID object.
#pragma once

#include <vorn/collections.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Throws on a failure.
inline Ref<IUID> uidOf(const Guid& id) {
  Ref<IUIDGuid> uid;
  check(create(CLSID_UID, uid));
  check(uid->SetGuid(id, 0));
  return query<IUID>(uid);
}

}  // namespace vorn

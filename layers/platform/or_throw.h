// Forms of create and query for code that fails by throwing.
#pragma once

#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

template <class I>
Ref<I> createOrThrow(const Guid& clsid) {
  Ref<I> object;
  check(create(clsid, object));
  return object;
}

// Like query, but throws `missing` if the object is null or does not implement I.
template <class I, class Pointer>
Ref<I> queryOrThrow(const Pointer& object, HRESULT missing = E_NOINTERFACE) {
  Ref<I> found = query<I>(object);
  if (!found) throw Failure(missing);
  return found;
}

}  // namespace vorn

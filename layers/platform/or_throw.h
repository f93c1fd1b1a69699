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

// Like query, but throws `missing` if the object is null or does not implement I, and E_OUTOFMEMORY if the object could
// not create the part of itself that implements I.
template <class I, class Pointer>
Ref<I> queryOrThrow(const Pointer& object, HRESULT missing = E_NOINTERFACE) {
  void* found = nullptr;
  if (!object || !hasValue(object->QueryInterface(I::iid, &found)) || !found) throw Failure(missing);
  return Ref<I>::adopt(static_cast<I*>(found));
}

}  // namespace vorn

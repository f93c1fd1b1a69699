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

// Returns the name of I without its namespace. The compiler gives it in __PRETTY_FUNCTION__: "I = vorn::IRow; ...]".
template <class I>
consteval std::string_view interfaceName() {
  const std::string_view text = __PRETTY_FUNCTION__, from = text.substr(text.find("I = ") + 4),
                         name = from.substr(0, from.find_first_of(";]"));
  return name.substr(name.rfind(':') + 1);
}

// Throws `missing`. E_NOINTERFACE names the interface, because whoever writes a back end must know what it lacks.
[[noreturn]] void throwMissingInterface(HRESULT missing, std::string_view name);

// Like query, but throws `missing` if the object is null or does not implement I, and E_OUTOFMEMORY if the object could
// not create the part of itself that implements I.
template <class I, class Pointer>
Ref<I> queryOrThrow(const Pointer& object, HRESULT missing = E_NOINTERFACE) {
  void* found = nullptr;
  if (!object || !hasValue(object->QueryInterface(I::iid, &found)) || !found)
    throwMissingInterface(missing, interfaceName<I>());
  return Ref<I>::adopt(static_cast<I*>(found));
}

}  // namespace vorn

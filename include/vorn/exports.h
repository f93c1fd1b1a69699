// What libduzizidudod.so exports. A host that links it needs only QxCreateInstance (unknown.h);
// one that loads it at run time looks these up by name.
#pragma once

#include <vorn/unknown.h>

namespace vorn {
extern "C" {

// The factory of a class.
HRESULT DllGetClassObject(const Guid& clsid, const Guid& iid, void** out) noexcept;
// S_OK when no object of the library lives and nobody holds a lock on it.
HRESULT DllCanUnloadNow() noexcept;
HRESULT DllRegisterServer() noexcept;
HRESULT DllUnregisterServer() noexcept;
// Write the library's classes into the registry, and remove them.
HRESULT vornDllRegisterServer() noexcept;
HRESULT vornDllUnregisterServer() noexcept;

}  // extern "C"
}  // namespace vorn

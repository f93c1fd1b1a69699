// The exports of libduzizidudod.so. A host that links the library needs only QxCreateInstance (unknown.h). A host
// that loads it at run time looks these functions up by name.
#pragma once

#include <vorn/unknown.h>

namespace vorn {
extern "C" {

// Returns the factory of a class.
HRESULT DllGetClassObject(const Guid& clsid, const Guid& iid, void** out) noexcept;
// Returns S_OK if no object of the library exists and no server lock is held.
HRESULT DllCanUnloadNow() noexcept;
HRESULT DllRegisterServer() noexcept;
HRESULT DllUnregisterServer() noexcept;
// These add the library's classes to the registry, and remove them from it.
HRESULT vornDllRegisterServer() noexcept;
HRESULT vornDllUnregisterServer() noexcept;

}  // extern "C"
}  // namespace vorn

// The library's six exports.
#include <vorn/exports.h>

#include "module/class_table.h"
#include "module/registration.h"

namespace vorn {
extern "C" {

HRESULT DllGetClassObject(const Guid& clsid, const Guid& iid, void** out) noexcept {
  return out ? objectMap().getClassObject(clsid, iid, out) : E_POINTER;
}

HRESULT DllCanUnloadNow() noexcept { return objectMap().canUnload() ? S_OK : S_FALSE; }

// Installers call the vorn-prefixed functions. These two do nothing; they exist for tools that register every
// library they find.
HRESULT DllRegisterServer() noexcept { return S_OK; }
HRESULT DllUnregisterServer() noexcept { return S_OK; }

HRESULT vornDllRegisterServer() noexcept { return registerObjectMap(); }
HRESULT vornDllUnregisterServer() noexcept { return unregisterObjectMap(); }

}  // extern "C"
}  // namespace vorn

#include "module/registration.h"

namespace vorn {

HRESULT registerObjectMap() noexcept { return E_NOTIMPL; }
HRESULT unregisterObjectMap() noexcept { return E_NOTIMPL; }

}  // namespace vorn

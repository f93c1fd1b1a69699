/*
 * Answers a ProgID lookup with a null result and "not registered".
 */
#include "platform/registry.h"

namespace vorn {

HRESULT ProgIDFromCLSID(const Guid&, char16_t** progId) noexcept {
  *progId = nullptr;
  return REGDB_E_CLASSNOTREG;
}

}  // namespace vorn

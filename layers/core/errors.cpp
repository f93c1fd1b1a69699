#include "core/errors.h"

#include "interfaces/error_manager.h"

namespace vorn {

HRESULT FdaCoreUtil::ChainError(HRESULT result, const Guid& iid, std::u16string_view text) noexcept {
  if (const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager))
    return manager->ChainError(result, iid, BString(text));
  return result;
}

}  // namespace vorn

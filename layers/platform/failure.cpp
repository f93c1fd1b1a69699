#include "platform/failure.h"

#include <new>

#include <vorn/error_manager.h>
#include <vorn/ref.h>

namespace vorn {

HRESULT refuse(HRESULT result, const Guid& iid, std::u16string_view detail) noexcept {
  const BString text(detail);  // copied first: the old error information may own the characters
  static_cast<void>(SetErrorInfo(0, nullptr));
  if (const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager)) manager->ChainError(result, iid, text);
  return result;
}

void throwCalleeFailure(HRESULT result) {
  Failure failure(result);
  failure.isFromCallee = true;
  throw failure;
}

HRESULT failure::guardedResult() noexcept {
  try {
    throw;
  } catch (const Failure& failure) {
    return failure.message.empty() ? failure.result : refuse(failure.result, Guid{}, failure.message);
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_FAIL;
  }
}

HRESULT failure::describedResult(const Guid& iid, uint32_t serialAtStart) noexcept {
  try {
    throw;
  } catch (const Failure& failure) {
    const bool isDescribed = failure.isFromCallee && errorInfoSerial() != serialAtStart;
    return isDescribed ? failure.result : refuse(failure.result, iid, failure.message);
  } catch (...) {
    return refuse(guardedResult(), iid);
  }
}

}  // namespace vorn

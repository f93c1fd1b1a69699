#include "platform/failure.h"

#include <filesystem>
#include <new>

#include <vorn/error_manager.h>
#include <vorn/ref.h>

#include "platform/or_throw.h"

namespace vorn {
namespace {

// Discards the thread's error information and returns the error manager, or null if it cannot be created.
Ref<IFDOErrorManager> startChain() noexcept {
  static_cast<void>(SetErrorInfo(0, nullptr));
  return create<IFDOErrorManager>(CLSID_FdoErrorManager);
}

// Returns the system's reason and the path, or nothing if memory runs out or the path is not valid UTF-8.
BString messageOf(const std::filesystem::filesystem_error& failure) noexcept {
  try {
    const std::filesystem::path message = failure.code().message() + ": " + failure.path1().native();
    return BString(message.u16string());
  } catch (...) {
    return {};
  }
}

}  // namespace

HRESULT refuse(HRESULT result, const Guid& iid, std::u16string_view detail) noexcept {
  // Copied first: the old error information may own the characters. Without enough memory, only the code is reported.
  const BString text = BString::tryCopy(detail);
  if (const auto manager = startChain()) manager->ChainError(result, iid, text);
  return result;
}

HRESULT refuseVerbatim(HRESULT result, const Guid& iid, std::u16string_view description) noexcept {
  const BString text = BString::tryCopy(description);
  if (const auto manager = startChain()) manager->ChainErrorEx(result, nullptr, nullptr, iid, text);
  return result;
}

void throwCalleeFailure(HRESULT result) {
  Failure failure(result);
  failure.isFromCallee = true;
  throw failure;
}

void throwMissingInterface(HRESULT missing, std::string_view name) {
  if (missing != E_NOINTERFACE && missing != E_FAIL) throw Failure(missing);  // the code says more than the name
  throw Failure(missing, std::u16string(name.begin(), name.end()));
}

HRESULT failure::guardedResult() noexcept {
  try {
    throw;
  } catch (const Failure& failure) {
    return failure.message.empty() ? failure.result : refuse(failure.result, Guid{}, failure.message);
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (const NullReference&) {
    return E_POINTER;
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
  } catch (const std::filesystem::filesystem_error& failure) {
    return refuse(E_FAIL, iid, messageOf(failure).view());
  } catch (...) {
    return refuse(guardedResult(), iid);
  }
}

}  // namespace vorn

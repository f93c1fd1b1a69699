// The database's error codes, and chains of several failures. See platform/failure.h for how methods fail.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/errors.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

namespace FdaCoreUtil {
// Adds the failure to the calling thread's error chain and returns its code. The text, if any, follows the code's
// own message in square brackets.
HRESULT ChainError(HRESULT result, const Guid& iid, std::u16string_view text = {}) noexcept;
}  // namespace FdaCoreUtil

// Returns a message suffix that names the class and, if an ObjectID is given, the row.
std::u16string rowText(std::u16string_view className, std::optional<int64_t> oid);
[[noreturn]] void throwRowNotFound(std::u16string_view className, int64_t oid);

// Whether a host's object, such as the table of a back end, does not support what was asked.
constexpr bool isUnsupported(HRESULT result) noexcept { return result == E_NOTIMPL || result == error::NotSupported; }
// Returns false for such a result, and throws on any other failure.
inline bool isSupported(HRESULT result) {
  if (isUnsupported(result)) return false;
  check(result);
  return true;
}

template <HRESULT expected>
constexpr bool isCode(HRESULT result) noexcept {
  return result == expected;
}

// Like check, but ignores this one failure, and clears its description.
//
//   checkExcept<error::ItemNotFound>(catalog->GetItem(uuid, item.out()));  // `item` may be null then
template <HRESULT expected>
void checkExcept(HRESULT result) {
  check(result == expected ? SetErrorInfo(0, nullptr) : result);
}

// Adds context to a failure that a callee has just reported. A failure that starts here uses refuse.
template <class I>
HRESULT chainError(HRESULT result, std::u16string_view detail = {}) noexcept {
  return FdaCoreUtil::ChainError(result, I::iid, detail);
}

// Runs a call that returns a result and does not throw, and leaves the thread's error information as it was before.
// Otherwise the description of a failure that is ignored would seem to describe a later one, which has none.
//
// If only some failures are ignored, pass a function that accepts their codes, such as isCode<error::RowNotFound>. Any
// other failure keeps its description.
template <class Call, class IsIgnored>
HRESULT keepingErrorInfo(Call&& call, IsIgnored&& isIgnored) noexcept {
  const uint32_t serial = failure::errorInfoSerial();
  Ref<IErrorInfo> cause;
  static_cast<void>(GetErrorInfo(0, cause.out()));
  const HRESULT result = call();
  if (succeeded(result) || isIgnored(result)) failure::restoreErrorInfo(cause.get(), serial);
  return result;
}
template <class Call>
HRESULT keepingErrorInfo(Call&& call) noexcept {
  return keepingErrorInfo(call, [](HRESULT) { return true; });
}

}  // namespace vorn

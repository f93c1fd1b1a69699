// The one call with which an operation reports that it failed.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/errors.h>
#include <vorn/ref.h>

#include "platform/guard.h"

namespace vorn {

namespace FdaCoreUtil {
// Adds the failure to the chain that is the calling thread's error information and returns it.
// A text stands behind the code's own message, in square brackets.
HRESULT ChainError(HRESULT result, const Guid& iid, std::u16string_view text = {}) noexcept;
}  // namespace FdaCoreUtil

// The text that says which row of which class it was; without an id, only the class.
std::u16string rowText(std::u16string_view className, std::optional<int64_t> oid);

//   if (name.empty()) return fail<IFieldEdit>(error::InvalidFieldName, name);
template <class I>
HRESULT fail(HRESULT result, std::u16string_view text = {}) noexcept {
  return FdaCoreUtil::ChainError(result, I::iid, text);
}

// As guard, and a Failure's text reaches the caller:
//
//   return attempt<IWorkspaceOpen>([&] { ... });
template <class I, class Action>
[[nodiscard]] HRESULT attempt(Action&& action) noexcept {
  return guard([&] {
    try {
      return action();
    } catch (const Failure& failure) {
      throw Failure(fail<I>(failure.result, failure.message));
    }
  });
}

}  // namespace vorn

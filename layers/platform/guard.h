// The edge between code that may throw and operations that answer a result.
#pragma once

#include <exception>
#include <new>
#include <string>
#include <type_traits>

#include <vorn/results.h>

// Leaves the function with the result when it is a failure.
#define RETURN_IF_FAILED(expression)                                               \
  do {                                                                             \
    if (const ::vorn::HRESULT result_ = (expression); result_ < 0) return result_; \
  } while (false)

namespace vorn {

// Thrown by code below the interfaces; becomes the operation's result.
struct Failure : std::exception {
  explicit Failure(HRESULT result, std::u16string message = {}) : result(result), message(std::move(message)) {}
  const char* what() const noexcept override { return "failure"; }
  HRESULT result;
  std::u16string message;
};
inline void check(HRESULT result) {
  if (failed(result)) throw Failure(result);
}

// Runs what may throw: no exception leaves an operation.
template <class Action>
[[nodiscard]] HRESULT guard(Action&& action) noexcept {
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Action>>) {
      action();
      return S_OK;
    } else {
      return action();
    }
  } catch (const Failure& failure) {
    return failure.result;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_FAIL;
  }
}

}  // namespace vorn

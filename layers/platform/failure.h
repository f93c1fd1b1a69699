// How methods fail. A method returns an HRESULT and never throws; the thread's error information
// describes the failure. A method is written in one of two styles:
//
//   HRESULT Thing::put_Name(BSTR name) noexcept {         // short: it returns results
//     if (isLocked_) return refuse<IThing>(error::LockRefused, name_);
//     return keep(name_, name);
//   }
//   HRESULT Thing::Rebuild() noexcept {                   // longer: one attempt around code that throws
//     return attempt<IThing>([&] {
//       if (!source_) throw Failure(E_UNEXPECTED, u"The source is not set.");
//       check(source_->Reset());
//     });
//   }
#pragma once

#include <exception>
#include <string>
#include <string_view>
#include <type_traits>

#include <vorn/guid.h>
#include <vorn/results.h>

// Returns from the calling function if the expression yields a failure.
#define RETURN_IF_FAILED(expression)                                               \
  do {                                                                             \
    if (const ::vorn::HRESULT result_ = (expression); result_ < 0) return result_; \
  } while (false)

namespace vorn {

struct IErrorInfo;

// Reports a failure that starts here, and returns its code. The thread's error information is replaced
// by a new chain. Its description is the code's message, followed by the detail in square brackets.
HRESULT refuse(HRESULT result, const Guid& iid, std::u16string_view detail = {}) noexcept;
template <class I>
HRESULT refuse(HRESULT result, std::u16string_view detail = {}) noexcept {
  return refuse(result, I::iid, detail);
}

// Like refuse, but `description` is the whole description: the code's message is not put in front of it.
HRESULT refuseVerbatim(HRESULT result, const Guid& iid, std::u16string_view description) noexcept;

// Throw this where a failure starts. The enclosing attempt or guard turns it into the method's result.
struct Failure : std::exception {
  explicit Failure(HRESULT result, std::u16string message = {}) : result(result), message(std::move(message)) {}
  const char* what() const noexcept override { return "failure"; }

  HRESULT result;
  std::u16string message;
  bool isFromCallee = false;  // a called method failed, and may have set the error information already
};

[[noreturn]] void throwCalleeFailure(HRESULT result);

// Throws if a called method failed. The callee's error information is kept.
inline void check(HRESULT result) {
  if (failed(result)) throwCalleeFailure(result);
}

// The condition of a loop over an enumerator: true for an item, false at the end. Throws on a
// failure, so that a failure is never mistaken for the end.
//
//   for (Ref<IName> name; fetched(names->Next(name.out()));) ...
[[nodiscard]] inline bool fetched(HRESULT result) {
  check(result);
  return result == S_OK;
}
// The same for a cursor. That of a back end may end with S_OK and no row.
//
//   for (Ref<IRow> row; fetchRow(*cursor, row);) ...
template <class Cursor, class Row>
[[nodiscard]] bool fetchRow(Cursor& cursor, Row& row) {
  return fetched(cursor.NextRow(row.out())) && row;
}

// Whether a getter returned an optional value, which it may also refuse. Throws if memory ran out, so that a lack of
// memory is never mistaken for a missing value.
//
//   if (hasValue(properties->GetProperty(name, value.out()))) ...
[[nodiscard]] inline bool hasValue(HRESULT result) {
  if (result == E_OUTOFMEMORY) throwCalleeFailure(result);
  return succeeded(result);
}

// The result of a method that does not report why it failed: S_OK, or E_FAIL. Only a lack of memory keeps its code.
[[nodiscard]] constexpr HRESULT withoutReason(HRESULT result) noexcept {
  if (result == E_OUTOFMEMORY) return result;
  return succeeded(result) ? S_OK : E_FAIL;
}

// Ignores the failure of an optional step. Throws if memory ran out.
inline void tolerate(HRESULT result) { static_cast<void>(hasValue(result)); }

namespace failure {

// Changes whenever the calling thread's error information is set.
uint32_t errorInfoSerial() noexcept;
// Restores error information together with the serial that it had.
void restoreErrorInfo(IErrorInfo* info, uint32_t serial) noexcept;
// Each converts the exception that is being handled; see guard and attempt.
HRESULT guardedResult() noexcept;
HRESULT describedResult(const Guid& iid, uint32_t serialAtStart) noexcept;

template <class Action>
HRESULT run(Action& action) {
  if constexpr (std::is_void_v<std::invoke_result_t<Action&>>) {
    action();
    return S_OK;
  } else {
    return action();
  }
}

}  // namespace failure

// Runs code that may throw, and returns its result: the action's own HRESULT, S_OK if it returns void,
// or the code of its exception. Every exception is described in the error information as a failure of
// interface I, unless a callee has described it already.
template <class I, class Action>
[[nodiscard]] HRESULT attempt(Action&& action) noexcept {
  const uint32_t serial = failure::errorInfoSerial();
  try {
    return failure::run(action);
  } catch (...) {
    return failure::describedResult(I::iid, serial);
  }
}

// Like attempt, for methods that return bare codes: only a Failure with a message sets error information.
template <class Action>
[[nodiscard]] HRESULT guard(Action&& action) noexcept {
  try {
    return failure::run(action);
  } catch (...) {
    return failure::guardedResult();
  }
}

}  // namespace vorn

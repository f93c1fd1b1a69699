// How this back end implements interfaces, and how its methods fail.
#pragma once

#include <atomic>
#include <filesystem>
#include <string>

#include <vorn/errors.h>
#include <vorn/ref.h>

namespace postgres {

using namespace vorn;

inline std::string utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }
inline std::u16string utf16(std::string_view text) { return std::filesystem::path(text).u16string(); }

// --- Failures ------------------------------------------------------------------------------------

// Thrown where a failure starts. `attempt` turns it into the method's result and the thread's error information.
struct Failure {
  HRESULT result;
  std::string description;  // empty if a callee has described the failure
};

inline void check(HRESULT result) {
  if (failed(result)) throw Failure{result, {}};
}
// The condition of a loop over an enumerator: false at the end.
inline bool fetched(HRESULT result) {
  check(result);
  return result == S_OK;
}

void describe(const Failure& failure) noexcept;

// Runs code that may throw. Every method of an interface that does more than return a value consists of one attempt.
template <class Action>
HRESULT attempt(Action&& action) noexcept {
  try {
    action();
    return S_OK;
  } catch (const Failure& failure) {
    describe(failure);
    return failure.result;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_FAIL;
  }
}

inline constexpr uint32_t kAnyLocale = 0x7F;  // for VariantChangeTypeEx: the text form is the same for all users

// --- Interfaces ----------------------------------------------------------------------------------

template <class I>
Ref<I> make(const Guid& clsid) {
  Ref<I> object;
  check(create(clsid, object));
  return object;
}

// Stores a value in an out parameter.
template <class T, class U>
HRESULT answer(T* out, const U& value) noexcept {
  if (!out) return E_POINTER;
  *out = static_cast<T>(value);
  return S_OK;
}
template <class I, class J>
HRESULT answer(I** out, const Ref<J>& object) noexcept {
  return out ? answer(out, Ref<I>(object).detach()) : E_POINTER;
}
// Stores another interface of the object that the call returns, as a feature class does with the rows of its table.
template <class I, class J, class Call>
HRESULT answerAs(J** out, Call&& call) noexcept {
  Ref<I> object;
  const HRESULT result = call(object.out());
  const HRESULT answered = failed(result) ? result : answer(out, query<J>(object));
  return failed(answered) ? answered : result;
}
inline HRESULT answerText(BSTR* out, std::u16string_view text) noexcept {
  return out ? attempt([&] { *out = BString(text).detach(); }) : E_POINTER;
}

// An object that implements these interfaces. It is deleted with its last reference.
template <class First, class... Others>
class Object : public First, public Others... {
 public:
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (iid == First::iid || iid == IUnknown::iid) *out = static_cast<First*>(this);
    static_cast<void>(((iid == Others::iid && (*out = static_cast<Others*>(this))) || ...));
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() noexcept override { return ++references_; }
  uint32_t Release() noexcept override {
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~Object() = default;

 private:
  std::atomic<uint32_t> references_{0};
};

}  // namespace postgres

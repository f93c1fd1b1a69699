// Helpers for the parameters of interface methods.
//
//   answer(out, value)     stores a value in an out parameter
//   produce(out, make)     the same for a value whose computation may throw
//   clearOut(outs...)      checks and clears out parameters at the start of a longer method
//   refuse<I>(out, code)   clears an out parameter and fails
//   store(member, value)   assigns a parameter to a member
//   keep(member, string)   copies a string parameter into a member
//   ask(object, getter)    calls another object's getter and returns the value
//
// The first four return E_POINTER for a null out pointer. They overwrite the old value without releasing it,
// and the caller owns what they store.
#pragma once

#include <concepts>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

// Stores a number, enum or Guid. A bool becomes VARIANT_TRUE or VARIANT_FALSE.
template <class T, class U>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, Guid>) [[nodiscard]] HRESULT
    answer(T* out, const U& value) noexcept {
  if (!out) return E_POINTER;
  if constexpr (std::is_same_v<U, bool> && std::is_same_v<T, VARIANT_BOOL>)
    *out = flag(value);
  else
    *out = static_cast<T>(value);
  return S_OK;
}
// Stores a newly allocated copy of the string. An empty string gives an empty BSTR, not null.
[[nodiscard]] inline HRESULT answer(BSTR* out, std::u16string_view text) noexcept {
  if (!out) return E_POINTER;
  *out = BString::tryCopy(text).detach();
  return *out ? S_OK : E_OUTOFMEMORY;
}
// Stores a copy of the string. A null BString stays null, because some callers distinguish null from empty.
template <std::same_as<BString> T>
[[nodiscard]] HRESULT answer(BSTR* out, const T& text) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  return text ? answer(out, text.view()) : S_OK;
}
// Stores a copy of the value. Strings and arrays are duplicated; objects are shared.
[[nodiscard]] inline HRESULT answer(VARIANT* out, const VARIANT& value) noexcept {
  if (!out) return E_POINTER;
  VariantInit(out);
  return VariantCopy(out, &value);
}
// Stores the interface pointer and calls AddRef for the caller. A null object gives null and S_OK.
template <class I, class J>
requires std::is_convertible_v<J*, I*>
[[nodiscard]] HRESULT answer(I** out, J* object) noexcept {
  if (!out) return E_POINTER;
  *out = object;
  if (object) object->AddRef();
  return S_OK;
}
template <class I, class J>
[[nodiscard]] HRESULT answer(I** out, const Ref<J>& object) noexcept {
  return answer(out, object.get());
}

// Checks that no out pointer is null and clears the values, so that they are defined after a failure.
template <class... T>
[[nodiscard]] HRESULT clearOut(T*... outs) noexcept {
  if ((!outs || ...)) return E_POINTER;
  ((*outs = T{}), ...);
  return S_OK;
}

namespace producing {

template <class T, class Value>
HRESULT fill(T* out, Value&& value) noexcept {
  if constexpr (requires { value.has_value(); }) {
    return value ? fill(out, *std::move(value)) : S_FALSE;
  } else if constexpr (requires { *out = std::move(value).detach(); } && !std::is_lvalue_reference_v<Value>) {
    *out = value.detach();  // an owning temporary is moved, not copied
    return S_OK;
  } else {
    return answer(out, value);
  }
}

}  // namespace producing

// The whole body of a method with one out value: checks and clears `out`, then stores what `make`
// returns. An empty std::optional gives S_FALSE. `make` may throw; with an interface I it runs under
// attempt<I>, without one under guard.
//
//   HRESULT get_Extent(IEnvelope** extent) noexcept override {
//     return produce<IGeoDataset>(extent, [&] { return computeExtent(); });
//   }
template <class I = void, class T, class Make>
[[nodiscard]] HRESULT produce(T* out, Make&& make) noexcept {
  RETURN_IF_FAILED(clearOut(out));
  const auto action = [&] { return producing::fill(out, make()); };
  if constexpr (std::is_void_v<I>)
    return guard(action);
  else
    return attempt<I>(action);
}

// The whole body of a method that is not supported and has an out value: clears it and refuses.
template <class I, class T>
HRESULT refuse(T* out, HRESULT result) noexcept {
  RETURN_IF_FAILED(clearOut(out));
  return refuse<I>(result);
}

// Calls a getter and returns its value in an owning type (BString, Variant, Ref) or as a plain value. Throws if
// the getter fails.
//
//   const BString name = ask(*field, &IField::get_Name);
template <class C, std::derived_from<C> I, class T>
auto ask(I& object, HRESULT (C::*getter)(T*) noexcept) {
  if constexpr (std::is_same_v<T, BSTR>) {
    BString text;
    check((object.*getter)(text.out()));
    return text;
  } else if constexpr (std::is_same_v<T, VARIANT>) {
    Variant value;
    check((object.*getter)(value.out()));
    return value;
  } else if constexpr (std::is_pointer_v<T>) {
    Ref<std::remove_pointer_t<T>> held;
    check((object.*getter)(held.out()));
    return held;
  } else {
    T value{};
    check((object.*getter)(&value));
    return value;
  }
}

// The same for a getter that returns a buffer and its size. Throws also if the size comes without a buffer.
//
//   const std::span<const char> bytes = ask(*raster, &IRasterValue::GetBytes);
template <class I, class C, class T>
auto ask(I& object, HRESULT (C::*getter)(T** data, uint32_t* size) noexcept) {
  using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
  T* data = nullptr;
  uint32_t size = 0;
  check((object.*getter)(&data, &size));
  if (!data && size) throw Failure(E_POINTER);
  return std::span(static_cast<Byte*>(data), size);
}

// The whole body of a setter that only assigns its value. Copying a string may throw: use keep for that.
template <class T, class U>
requires std::is_nothrow_assignable_v<T&, const U&>
[[nodiscard]] HRESULT store(T& member, const U& value) noexcept {
  member = value;
  return S_OK;
}

// Copies a string parameter into `target`. Null becomes the empty string.
[[nodiscard]] inline HRESULT keep(std::u16string& target, BSTR text) noexcept {
  return guard([&] { target = view(text); });
}

// Copies a string parameter into `target`. Null stays null.
[[nodiscard]] inline HRESULT keep(BString& target, BSTR text) noexcept {
  BString copy = text ? BString::tryCopy(view(text)) : BString();
  if (text && !copy) return E_OUTOFMEMORY;
  target = std::move(copy);
  return S_OK;
}

}  // namespace vorn

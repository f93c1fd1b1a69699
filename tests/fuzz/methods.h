// Every method of the public headers, each with a function that calls it with odd arguments.
#pragma once

#include <array>
#include <span>
#include <string_view>
#include <tuple>
#include <type_traits>

#include <vorn/ref.h>

namespace vorn {

// Chooses arguments, and keeps what the methods return: a later call may get it as an argument.
class OddValues {
 public:
  virtual int64_t number() = 0;
  virtual double real() = 0;
  virtual BString text() = 0;
  virtual Guid id() = 0;
  virtual Variant value() = 0;
  virtual bool isNull() = 0;  // whether to pass a null pointer
  virtual Ref<IUnknown> object(const Guid& iid) = 0;
  virtual void keep(Ref<IUnknown> object) = 0;
  virtual void keep(BString text) = 0;

 protected:
  ~OddValues() = default;
};

struct Method {
  const char* name;
  const Guid& iid;
  void (*call)(void* object, OddValues& values);  // `object` is what QueryInterface returned for the iid
};
std::span<const Method> methods();

// --- Arguments, by the type of the parameter ---------------------------------------------------------

template <class T>
concept Interface = requires {
  T::iid;
}
&&std::is_base_of_v<IUnknown, T>;

// Numbers, enums and plain structs.
template <class T>
struct OddArgument {
  explicit OddArgument(OddValues& values) {
    if constexpr (std::is_floating_point_v<T>)
      value = static_cast<T>(values.real());
    else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>)
      value = static_cast<T>(values.number());
  }
  T& get() { return value; }
  std::remove_const_t<T> value{};
};
template <class T>
struct OddArgument<const T&> : OddArgument<T> {
  using OddArgument<T>::OddArgument;
};
template <>
struct OddArgument<Guid> {
  explicit OddArgument(OddValues& values) : value(values.id()) {}
  const Guid& get() { return value; }
  const Guid value;
};
template <>
struct OddArgument<BSTR> {
  explicit OddArgument(OddValues& values) : value(values.text()) {}
  BSTR get() { return value; }
  const BString value;
};
template <>
struct OddArgument<const char16_t*> : OddArgument<BSTR> {
  using OddArgument<BSTR>::OddArgument;
};
template <>
struct OddArgument<std::u16string_view> : OddArgument<BSTR> {
  using OddArgument<BSTR>::OddArgument;
  std::u16string_view get() { return value.view(); }
};
template <>
struct OddArgument<VARIANT> {
  explicit OddArgument(OddValues& values) : value(values.value()) {}
  const VARIANT& get() { return value; }
  Variant value;
};
template <>
struct OddArgument<const VARIANT*> {
  explicit OddArgument(OddValues& values) : value(values.value()), isNull(values.isNull()) {}
  const VARIANT* get() { return isNull ? nullptr : &value; }
  const Variant value;
  const bool isNull;
};
template <>
struct OddArgument<SAFEARRAY*> : OddArgument<VARIANT> {
  using OddArgument<VARIANT>::OddArgument;
  SAFEARRAY* get() { return value.vt & VT_ARRAY ? value.parray : nullptr; }
};
// Null for an interface without an id, which only hosts implement.
template <Interface I>
struct OddArgument<I*> {
  explicit OddArgument(OddValues& values) {
    if constexpr (HasOwnId<I>) value = query<I>(values.object(I::iid));
  }
  I* get() { return value.get(); }
  Ref<I> value;
};

// Out values. Some methods fill an array of them.
template <class T>
concept CanBeOut = !std::is_const_v<T> && !std::is_void_v<T> && requires {
  T{};
};
template <CanBeOut T>
struct OddArgument<T*> {
  explicit OddArgument(OddValues& values) : values_(values), isNull(values.isNull()) {}
  ~OddArgument() {
    for (T& each : returned) {
      if constexpr (std::is_same_v<T, BSTR>) {
        if (each) values_.keep(BString::adopt(each));
      } else if constexpr (std::is_same_v<T, VARIANT>) {
        Variant value;
        *value.out() = each;
        if (value.vt == VT_UNKNOWN) values_.keep(Ref<IUnknown>(value.punkVal));
      } else if constexpr (std::is_pointer_v<T>) {
        if constexpr (Interface<std::remove_pointer_t<T>>)
          if (each) values_.keep(Ref<IUnknown>::adopt(each));
      }
    }
  }
  T* get() { return isNull ? nullptr : returned.data(); }

  OddValues& values_;
  std::array<T, 64> returned{};
  const bool isNull;
};

// Other pointers, such as those to an array whose size is another argument, are always null.
template <class T>
requires(!Interface<T> && !CanBeOut<T>) struct OddArgument<T*> {
  explicit OddArgument(OddValues&) {}
  T* get() { return nullptr; }
};

template <class... T>
void callOddly(IUnknown& object, HRESULT (IUnknown::*method)(T...), OddValues& values) {
  std::tuple<OddArgument<T>...> arguments{OddArgument<T>(values)...};
  std::apply([&](auto&... each) { static_cast<void>((object.*method)(each.get()...)); }, arguments);
}

template <class I, auto pointer>
constexpr Method method(const char* name) {
  return {name, I::iid, [](void* object, OddValues& values) {
            // Methods with the same parameters share one instance of callOddly.
            [&]<class C, class... T>(HRESULT (C::*of)(T...)) {
              callOddly(*static_cast<I*>(object), static_cast<HRESULT (IUnknown::*)(T...)>(of), values);
            }(pointer);
          }};
}

}  // namespace vorn

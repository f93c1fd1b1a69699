// What the code that carries variants has to know of their types, and arrays in variants.
#pragma once

#include <new>
#include <optional>
#include <span>

#include <vorn/ref.h>

namespace vorn {

// Bytes of one value in an array; 0 when arrays can't hold the type.
uint32_t elementSize(VARTYPE type) noexcept;

// Whether the bytes are the value: no text, no object, nothing that is owned.
constexpr bool isPlain(VARTYPE type) {
  return type != VT_BSTR && type != VT_UNKNOWN && type != VT_DISPATCH && type != VT_VARIANT && !(type & VT_ARRAY);
}

// Gives a VARIANT that holds the bytes of another one's value a value of its own, or none.
[[nodiscard]] HRESULT ownValue(VARIANT& copy) noexcept;

constexpr bool isWhole(VARTYPE type) { return type == VT_I2 || type == VT_I4 || type == VT_I8; }
// Of the types that fields of whole numbers and ObjectIDs have.
constexpr std::optional<int64_t> wholeNumberOf(const VARIANT& value) noexcept {
  switch (value.vt) {
    case VT_I2:
      return value.iVal;
    case VT_I4:
      return value.lVal;
    case VT_I8:
      return value.llVal;
    default:
      return std::nullopt;
  }
}

// Copies into a VARIANT that holds nothing yet; most values are only bytes and need no call for it.
[[nodiscard]] inline HRESULT copyToNew(VARIANT* target, const VARIANT& value) noexcept {
  *target = value;
  return isPlain(value.vt) ? S_OK : ownValue(*target);
}

// A new array of zeroes, or of empty texts and values.
inline Variant makeArray(VARTYPE type, size_t count) {
  Variant result;
  result.parray = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(count));
  if (!result.parray) throw std::bad_alloc();
  result.vt = VT_ARRAY | type;
  return result;
}

// The elements where they lie: BSTR for VT_BSTR, VARIANT for VT_VARIANT, numbers for the rest.
template <class T>
std::span<T> elementsOf(const VARIANT& array) noexcept {
  if (!(array.vt & VT_ARRAY) || !array.parray || array.parray->elementSize != sizeof(T)) return {};
  return {static_cast<T*>(array.parray->data), array.parray->count};
}

}  // namespace vorn

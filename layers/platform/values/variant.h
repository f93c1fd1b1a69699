// Helpers for the types of a VARIANT and for arrays inside one.
#pragma once

#include <new>
#include <optional>
#include <span>
#include <utility>

#include <vorn/ref.h>

namespace vorn {

// Returns the size in bytes of an array element, or 0 if arrays cannot hold the type.
uint32_t elementSize(VARTYPE type) noexcept;

constexpr bool isObjectType(VARTYPE type) { return type == VT_UNKNOWN || type == VT_DISPATCH; }
// Returns null if the value is not an object or does not implement I.
template <class I>
Ref<I> objectIn(const VARIANT& value) noexcept {
  return isObjectType(value.vt) ? query<I>(value.punkVal) : nullptr;
}

// Returns whether values of the type own nothing and can be copied bytewise.
constexpr bool isPlain(VARTYPE type) {
  return type != VT_BSTR && !isObjectType(type) && type != VT_VARIANT && !(type & VT_ARRAY);
}

// Turns a bytewise copy of a VARIANT into an owning copy. After a failure the copy is VT_EMPTY.
[[nodiscard]] HRESULT ownValue(VARIANT& copy) noexcept;

// Calls `action` with the member that holds values of the type. Returns false if the type is not a number or a date.
template <class AnyVariant, class Action>
bool withNumberOrDate(AnyVariant& value, VARTYPE type, Action&& action) {
  switch (type) {
    case VT_I1:
      return action(value.cVal), true;
    case VT_UI1:
      return action(value.bVal), true;
    case VT_I2:
      return action(value.iVal), true;
    case VT_UI2:
      return action(value.uiVal), true;
    case VT_I4:
    case VT_INT:
      return action(value.lVal), true;
    case VT_UI4:
    case VT_UINT:
      return action(value.ulVal), true;
    case VT_I8:
      return action(value.llVal), true;
    case VT_UI8:
      return action(value.ullVal), true;
    case VT_R4:
      return action(value.fltVal), true;
    case VT_R8:
      return action(value.dblVal), true;
    case VT_DATE:
      return action(value.date), true;
    default:
      return false;
  }
}

// Converts a value that a program, a file or a document has supplied, or that one of them is to read. For texts that
// people read, use VariantToDisplayText.
[[nodiscard]] inline HRESULT convertValue(VARIANT* target, const VARIANT* source, VARTYPE type) noexcept {
  constexpr uint32_t kUserLocale = 0x400;
  return VariantChangeTypeEx(target, source, kUserLocale, 0, type);
}

constexpr bool isWhole(VARTYPE type) { return type == VT_I2 || type == VT_I4 || type == VT_I8; }
// Returns the value if it has one of the types that integer fields and ObjectIDs use.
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

// Returns an ObjectID as VT_I4 or, if it is too large, VT_I8.
inline Variant variantOfId(int64_t id) noexcept {
  return std::in_range<int32_t>(id) ? Variant(static_cast<int32_t>(id)) : Variant(id);
}

// Copies into an uninitialized VARIANT. For plain values this is faster than VariantCopy.
[[nodiscard]] inline HRESULT copyToNew(VARIANT* target, const VARIANT& value) noexcept {
  *target = value;
  return isPlain(value.vt) ? S_OK : ownValue(*target);
}

// Returns a new array of zeros, null strings or empty values. Throws if allocation fails.
inline Variant makeArray(VARTYPE type, size_t count) {
  Variant result;
  if (!std::in_range<uint32_t>(count)) throw std::bad_alloc();
  result.parray = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(count));
  if (!result.parray) throw std::bad_alloc();
  result.vt = VT_ARRAY | type;
  return result;
}

// Returns a view of an array's elements. T is BSTR for VT_BSTR, VARIANT for VT_VARIANT, otherwise the number
// type. The view is empty if the value is not an array or its elements have another size.
template <class T>
std::span<T> elementsOf(const VARIANT& array) noexcept {
  if (!(array.vt & VT_ARRAY) || !array.parray || array.parray->elementSize != sizeof(T)) return {};
  return {static_cast<T*>(array.parray->data), array.parray->count};
}

}  // namespace vorn

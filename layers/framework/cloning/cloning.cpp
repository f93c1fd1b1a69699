/*
 * Copies and compares objects of unknown class through IClone, with byte streams as the fallback.
 * Values build on this: ownCopy uses cloneObject, and equalValues reaches compareObjects through
 * equalObjects. Since a class's own IClone methods may come back here for the objects it holds,
 * both entry points check the nesting depth first.
 */
#include "framework/cloning/cloning.h"

#include <cstring>

#include <vorn/geometry.h>
#include <vorn/streams.h>

#include "framework/streams/stream_bytes.h"
#include "platform/nesting.h"
#include "platform/system/locale.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

bool equalBytes(IUnknown* a, IUnknown* b) noexcept {
  const auto first = query<IByteBufferStream>(a), second = query<IByteBufferStream>(b);
  void *data = nullptr, *otherData = nullptr;
  uint32_t size = 0, otherSize = 0;
  // Two empty streams are equal whatever their buffer pointers are; a failed read makes the
  // streams unequal.
  return first && second && succeeded(first->GetBuffer(&data, &size)) &&
         succeeded(second->GetBuffer(&otherData, &otherSize)) && size == otherSize &&
         (size == 0 || (data && otherData && std::memcmp(data, otherData, size) == 0));
}

}  // namespace

Ref<IUnknown> cloneObject(IUnknown* object) {
  const Nesting nesting;
  check(nesting.check());
  if (const auto cloneable = query<IClone>(object)) return ask(*cloneable, &IClone::Clone);
  const auto bytes = query<IByteBufferStream>(object);
  if (!bytes) return nullptr;
  const std::span<const char> data = ask(*bytes, &IByteBufferStream::GetBuffer);
  return memoryStreamOf({data.data(), data.size()});
}

Variant ownCopy(const VARIANT& value) {
  const Ref<IUnknown> copy = value.vt == VT_UNKNOWN ? cloneObject(value.punkVal) : nullptr;
  // No copy means that the value holds no such object, or one that can't be copied.
  if (!copy) return Variant(value);
  const auto shape = query<IGeometry>(copy);  // a row's slot points to this interface of a shape
  return shape ? Variant(shape) : Variant(copy);
}

HRESULT compareObjects(IUnknown* a, IUnknown* b, bool& equal) noexcept {
  // Settles the null cases: two nulls are equal, and a null and an object are not.
  equal = a == b;
  if (!a || !b) return S_OK;
  const Nesting nesting;
  RETURN_IF_FAILED(nesting.check());
  const auto first = query<IClone>(a), second = query<IClone>(b);
  VARIANT_BOOL same = VARIANT_FALSE;
  if (first && second) RETURN_IF_FAILED(first->IsEqual(second.get(), &same));
  // If only the first object has IClone, same is still false and the two are unequal. Identity and
  // bytes count only when the first has no IClone.
  equal = first ? same == VARIANT_TRUE : sameObject(a, b) || equalBytes(a, b);
  return S_OK;
}

bool equalObjects(IUnknown* a, IUnknown* b) noexcept {
  bool equal = false;
  return succeeded(compareObjects(a, b, equal)) && equal;
}

bool equalValues(const VARIANT& a, const VARIANT& b) noexcept {
  // Nothing is converted, so an integer 1 and a double 1.0 are unequal.
  if (a.vt != b.vt) return false;
  // Must come before VarCmp, which doesn't report two nulls as equal.
  if (a.vt == VT_EMPTY || a.vt == VT_NULL) return true;
  if (a.vt == VT_BSTR) return view(a.bstrVal) == view(b.bstrVal);
  if (isObjectType(a.vt)) return a.punkVal == b.punkVal || equalObjects(a.punkVal, b.punkVal);
  if (a.vt == (VT_ARRAY | VT_UI1)) {
    const uint32_t sizes[] = {a.parray ? a.parray->count : 0, b.parray ? b.parray->count : 0};
    return sizes[0] == sizes[1] && (sizes[0] == 0 || std::memcmp(a.parray->data, b.parray->data, sizes[0]) == 0);
  }
  constexpr HRESULT kEqual = 1;
  // VarCmp returns 0 for less and 1 for equal, so a plain test for success would be wrong here.
  return VarCmp(&a, &b, LOCALE_USER_DEFAULT, 0) == kEqual;
}

}  // namespace vorn

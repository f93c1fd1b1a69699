/*
 * Clears and copies VARIANTs together with the strings, objects and arrays they own. A copy starts
 * bytewise in copyToNew, and ownValue then replaces or references what the bytes share with the
 * source. Values with VT_BYREF own nothing, so they are neither released nor duplicated.
 */
#include "platform/values/variant.h"

namespace vorn {
namespace {

bool ownsArray(const VARIANT& value) { return (value.vt & VT_ARRAY) && !(value.vt & VT_BYREF); }

HRESULT release(VARIANT& value) noexcept {
  if (value.vt == VT_BSTR) SysFreeString(value.bstrVal);
  if (isObjectType(value.vt) && value.punkVal) value.punkVal->Release();
  return ownsArray(value) ? SafeArrayDestroy(value.parray) : S_OK;
}

}  // namespace

void VariantInit(VARIANT* value) noexcept { *value = VARIANT{}; }

// If an owned array is locked, this fails and the value keeps its type and array.
HRESULT VariantClear(VARIANT* value) noexcept {
  if (!value) return E_INVALIDARG;
  if (!isPlain(value->vt))
    if (const HRESULT released = release(*value); failed(released)) return released;
  value->vt = VT_EMPTY;
  return S_OK;
}

HRESULT ownValue(VARIANT& copy) noexcept {
  HRESULT result = S_OK;
  if (copy.vt == VT_BSTR && copy.bstrVal) {
    copy.bstrVal = SysAllocStringLen(copy.bstrVal, SysStringLen(copy.bstrVal));
    if (!copy.bstrVal) result = E_OUTOFMEMORY;
  } else if (isObjectType(copy.vt)) {
    if (copy.punkVal) copy.punkVal->AddRef();
  } else if (ownsArray(copy)) {
    result = SafeArrayCopy(copy.parray, &copy.parray);
  }
  // The value is reset without a release, because its pointer may still belong to the source.
  if (failed(result)) VariantInit(&copy);
  return result;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) noexcept {
  if (!target || !source) return E_INVALIDARG;
  if (target == source) return S_OK;
  VARIANT copy;
  // Copying first keeps the target intact on failure, and the source may lie inside something the
  // target owns.
  if (const HRESULT copied = copyToNew(&copy, *source); failed(copied)) return copied;
  if (const HRESULT cleared = VariantClear(target); failed(cleared)) {
    static_cast<void>(VariantClear(&copy));
    return cleared;
  }
  *target = copy;
  return S_OK;
}

}  // namespace vorn

/*
 * Initializes, clears and copies VARIANTs, branching on the type to find what a value owns: a
 * string, an object reference or an array. VariantCopy builds a complete copy before it clears the
 * target through VariantClear.
 */
#include "interfaces/ref.h"

namespace vorn {

void VariantInit(VARIANT* value) noexcept { *value = VARIANT{}; }

HRESULT VariantClear(VARIANT* value) noexcept {
  if (!value) return E_INVALIDARG;
  if (value->vt == VT_BSTR)
    SysFreeString(value->bstrVal);
  else if (value->vt == VT_UNKNOWN || value->vt == VT_DISPATCH) {
    if (value->punkVal) value->punkVal->Release();
  } else if ((value->vt & VT_ARRAY) && !(value->vt & VT_BYREF)) {
    // A locked array cannot be destroyed, so the value keeps its type and still owns it.
    if (const HRESULT destroyed = SafeArrayDestroy(value->parray); failed(destroyed)) return destroyed;
  }
  value->vt = VT_EMPTY;
  return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) noexcept {
  if (!target || !source) return E_INVALIDARG;
  if (target == source) return S_OK;
  VARIANT copy = *source;  // all that isn't owned is copied so
  if (source->vt == VT_BSTR) {
    // A null string is left null and does not count as a failed allocation.
    if (source->bstrVal && !(copy.bstrVal = SysAllocStringLen(source->bstrVal, SysStringLen(source->bstrVal))))
      return E_OUTOFMEMORY;
  } else if (source->vt == VT_UNKNOWN || source->vt == VT_DISPATCH) {
    if (copy.punkVal) copy.punkVal->AddRef();
  } else if ((source->vt & VT_ARRAY) && !(source->vt & VT_BYREF)) {
    if (const HRESULT copied = SafeArrayCopy(source->parray, &copy.parray); failed(copied)) return copied;
  }
  if (const HRESULT cleared = VariantClear(target); failed(cleared)) {
    // The target could not be cleared, so the finished copy has no owner and is released here.
    static_cast<void>(VariantClear(&copy));
    return cleared;
  }
  *target = copy;
  return S_OK;
}

}  // namespace vorn

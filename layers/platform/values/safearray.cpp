/*
 * One-dimensional arrays that start at index 0 and hold elements of one type in a single zeroed
 * block. copyElement and clearElement carry the ownership rules for strings, objects and nested
 * VARIANTs, and the functions that copy, store or destroy elements rely on them, with plain types
 * copied bytewise. SafeArrayAccessData exposes the block and raises a lock count, which
 * SafeArrayUnaccessData must lower again before SafeArrayDestroy succeeds.
 */
#include <cstring>
#include <new>

#include <vorn/ref.h>

#include "platform/values/variant.h"

namespace vorn {

uint32_t elementSize(VARTYPE type) noexcept {
  switch (type) {
    case VT_I1:
    case VT_UI1:
      return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return 2;
    case VT_I4:
    case VT_UI4:
    case VT_R4:
    case VT_INT:
    case VT_UINT:
    case VT_ERROR:
      return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_DATE:
    case VT_CY:
    // Strings and objects are stored as pointers, so their size assumes a 64-bit platform.
    case VT_BSTR:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return 8;
    case VT_VARIANT:
      return sizeof(VARIANT);
    // SafeArrayCreateVector refuses types of size 0.
    default:
      return 0;
  }
}

namespace {

// Treats the target as uninitialized: what it held before is overwritten and not released.
HRESULT copyElement(VARTYPE type, void* target, const void* source, uint32_t size) {
  switch (type) {
    case VT_BSTR: {
      const BSTR text = *static_cast<const BSTR*>(source);
      // The stored length is used, so text after an embedded null character is kept. A null string
      // stays null.
      const BSTR copy = text ? SysAllocStringLen(text, SysStringLen(text)) : nullptr;
      if (text && !copy) return E_OUTOFMEMORY;
      *static_cast<BSTR*>(target) = copy;
      return S_OK;
    }
    case VT_UNKNOWN:
    case VT_DISPATCH: {
      IUnknown* object = *static_cast<IUnknown* const*>(source);
      if (object) object->AddRef();
      *static_cast<IUnknown**>(target) = object;
      return S_OK;
    }
    case VT_VARIANT:
      // VariantCopy clears its target first, which would release garbage if the target were not
      // initialized.
      VariantInit(static_cast<VARIANT*>(target));
      return VariantCopy(static_cast<VARIANT*>(target), static_cast<const VARIANT*>(source));
    default:
      std::memcpy(target, source, size);
      return S_OK;
  }
}

// The element keeps its stale bytes, so the caller must overwrite it or free the block.
void clearElement(VARTYPE type, void* element) {
  if (type == VT_BSTR) SysFreeString(*static_cast<BSTR*>(element));
  if (isObjectType(type))
    if (IUnknown* object = *static_cast<IUnknown**>(element)) object->Release();
  if (type == VT_VARIANT) static_cast<void>(VariantClear(static_cast<VARIANT*>(element)));
}

// The offset is computed in size_t because index 600,000,000 with 8-byte elements is already at
// byte 4,800,000,000, beyond 32 bits.
char* at(const SAFEARRAY* array, uint32_t index) {
  return static_cast<char*>(array->data) + size_t{index} * array->elementSize;
}

}  // namespace

// Null stands for an unsupported type, a lower bound other than 0 or a failed allocation.
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lowerBound, uint32_t count) noexcept {
  const uint32_t size = elementSize(type);
  if (!size || lowerBound != 0) return nullptr;
  // Zeroed memory makes each element a null pointer, a zero or a VT_EMPTY, so clearElement can run
  // on elements that were never set.
  void* data = count ? std::calloc(count, size) : nullptr;
  if (count && !data) return nullptr;
  SAFEARRAY* array = new (std::nothrow) SAFEARRAY{type, true, 0, size, count, data};
  if (!array) std::free(data);
  return array;
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) noexcept {
  if (!array) return S_OK;
  // This is tested before anything is released, so a locked array stays intact.
  if (array->lockCount > 0) return static_cast<HRESULT>(0x8002000D);  // locked
  // If the array does not own its data, its elements are not released either.
  if (array->ownsData) {
    for (uint32_t i = 0; i < array->count && !isPlain(array->type); ++i) clearElement(array->type, at(array, i));
    std::free(array->data);
  }
  delete array;
  return S_OK;
}

// The copy owns its data and starts unlocked, whatever the state of the source. A null source
// gives a null copy and succeeds.
HRESULT SafeArrayCopy(const SAFEARRAY* array, SAFEARRAY** copy) noexcept {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  if (!array) return S_OK;
  SAFEARRAY* result = SafeArrayCreateVector(array->type, 0, array->count);
  if (!result) return E_OUTOFMEMORY;
  // An empty array has null data, which memcpy must not receive even for zero bytes.
  if (isPlain(array->type) && array->count)
    std::memcpy(result->data, array->data, size_t{array->count} * array->elementSize);
  for (uint32_t i = 0; i < array->count && !isPlain(array->type); ++i)
    if (const HRESULT copied = copyElement(array->type, at(result, i), at(array, i), array->elementSize);
        failed(copied)) {
      // Elements not yet reached are still zeroed. If the third of five strings fails, two are
      // freed and three are null.
      static_cast<void>(SafeArrayDestroy(result));
      return copied;
    }
  *copy = result;
  return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) noexcept {
  if (!array || !data) return E_INVALIDARG;
  ++array->lockCount;
  *data = array->data;
  return S_OK;
}

HRESULT SafeArrayUnaccessData(SAFEARRAY* array) noexcept {
  if (!array) return E_INVALIDARG;
  if (array->lockCount <= 0) return E_UNEXPECTED;
  --array->lockCount;
  return S_OK;
}

HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int32_t* bound) noexcept {
  if (!array || !bound) return E_INVALIDARG;
  if (dimension != 1) return DISP_E_BADINDEX;
  *bound = 0;
  return S_OK;
}

// An empty array gives -1, so a loop from the lower to the upper bound does not run. Three
// elements give 2.
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int32_t* bound) noexcept {
  if (!array || !bound) return E_INVALIDARG;
  if (dimension != 1) return DISP_E_BADINDEX;
  *bound = static_cast<int32_t>(array->count) - 1;
  return S_OK;
}

HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type) noexcept {
  if (!array || !type) return E_INVALIDARG;
  *type = array->type;
  return S_OK;
}

// The caller receives its own copy and must release it.
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* index, void* element) noexcept {
  if (!array || !index || !element) return E_INVALIDARG;
  if (*index < 0 || static_cast<uint32_t>(*index) >= array->count) return DISP_E_BADINDEX;
  return copyElement(array->type, element, at(array, *index), array->elementSize);
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* index, const void* element) noexcept {
  if (!array || !index || !element) return E_INVALIDARG;
  if (*index < 0 || static_cast<uint32_t>(*index) >= array->count) return DISP_E_BADINDEX;
  // Strings and objects are passed as the pointer itself, all other types by address.
  const bool byPointer = array->type == VT_BSTR || isObjectType(array->type);
  // The new value is copied before the old one is cleared. A failure thus leaves the array
  // unchanged, and an element can be replaced by itself.
  alignas(VARIANT) char copy[sizeof(VARIANT)];
  if (const HRESULT copied = copyElement(array->type, copy, byPointer ? &element : element, array->elementSize);
      failed(copied))
    return copied;
  clearElement(array->type, at(array, *index));
  // Moves ownership from the buffer to the array, so the buffer must not be cleared.
  std::memcpy(at(array, *index), copy, array->elementSize);
  return S_OK;
}

}  // namespace vorn

// The value types of all interfaces: results, strings, variants and arrays.
//
// Their layout is fixed, because hosts and libraries exchange them. A BSTR points just past its 32-bit length in
// bytes, a VARIANT has 24 bytes, and an HRESULT has 32 bits.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vorn {

struct IUnknown;

using HRESULT = int32_t;
using BSTR = char16_t*;  // null counts as empty
using VARIANT_BOOL = int16_t;
using VARTYPE = uint16_t;

inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

constexpr bool failed(HRESULT result) { return result < 0; }
constexpr bool succeeded(HRESULT result) { return result >= 0; }
constexpr VARIANT_BOOL flag(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

enum : VARTYPE {
  VT_EMPTY = 0,
  VT_NULL = 1,
  VT_I2 = 2,
  VT_I4 = 3,
  VT_R4 = 4,
  VT_R8 = 5,
  VT_CY = 6,
  VT_DATE = 7,
  VT_BSTR = 8,
  VT_DISPATCH = 9,
  VT_ERROR = 10,
  VT_BOOL = 11,
  VT_VARIANT = 12,
  VT_UNKNOWN = 13,
  VT_DECIMAL = 14,
  VT_I1 = 16,
  VT_UI1 = 17,
  VT_UI2 = 18,
  VT_UI4 = 19,
  VT_I8 = 20,
  VT_UI8 = 21,
  VT_INT = 22,
  VT_UINT = 23,
  VT_ARRAY = 0x2000,
  VT_BYREF = 0x4000,
  VT_TYPEMASK = 0x0FFF,
};

// A one-dimensional array whose indexes start at 0.
struct SAFEARRAY {
  VARTYPE type;
  bool ownsData;  // false if it wraps a caller's buffer
  int32_t lockCount;
  uint32_t elementSize;
  uint32_t count;
  void* data;
};

struct VARIANT {
  VARTYPE vt;
  uint16_t reserved[3];
  union {
    int64_t llVal;
    int32_t lVal;
    int16_t iVal;
    int8_t cVal;
    uint8_t bVal;
    uint16_t uiVal;
    uint32_t ulVal;
    uint64_t ullVal;
    float fltVal;
    double dblVal;
    double date;  // days since 30 December 1899; the fraction is always the time of day: -1.25 is the 29th, 6:00
    VARIANT_BOOL boolVal;
    HRESULT scode;
    BSTR bstrVal;
    IUnknown* punkVal;
    SAFEARRAY* parray;
    VARIANT* pvarVal;
    void* byref;
    void* pair[2];
  };
};
static_assert(sizeof(VARIANT) == 24);

// These functions have C linkage, so that any language can load them by name.
extern "C" {

// Strings.
BSTR SysAllocString(const char16_t* text) noexcept;                      // null for null
BSTR SysAllocStringLen(const char16_t* text, uint32_t length) noexcept;  // uninitialized if `text` is null
void SysFreeString(BSTR text) noexcept;
uint32_t SysStringLen(const char16_t* text) noexcept;  // in code units

// Variants.
void VariantInit(VARIANT* value) noexcept;
HRESULT VariantClear(VARIANT* value) noexcept;
HRESULT VariantCopy(VARIANT* target, const VARIANT* source) noexcept;
// Strings have one form everywhere, which IRowBuffer::put_Value describes. `locale` is a numeric locale id, such as
// 0x400 for the user's locale. It matters only for a string without a decimal point, which may have that locale's
// decimal separator.
HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, uint32_t locale, uint16_t flags,
                            VARTYPE type) noexcept;
// Returns 0 if `left` is less, 1 if the values are equal, 2 if `left` is greater, and 3 if either is null.
HRESULT VarCmp(const VARIANT* left, const VARIANT* right, uint32_t locale, uint32_t flags) noexcept;

// Arrays.
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lowerBound, uint32_t count) noexcept;
HRESULT SafeArrayDestroy(SAFEARRAY* array) noexcept;
HRESULT SafeArrayCopy(const SAFEARRAY* array, SAFEARRAY** copy) noexcept;
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) noexcept;
HRESULT SafeArrayUnaccessData(SAFEARRAY* array) noexcept;
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int32_t* bound) noexcept;
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int32_t* bound) noexcept;
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type) noexcept;
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* index, void* element) noexcept;
HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* index, const void* element) noexcept;

// Memory that one side allocates and the other frees.
void* CoTaskMemAlloc(size_t size) noexcept;
void CoTaskMemFree(void* memory) noexcept;

}  // extern "C"

}  // namespace vorn

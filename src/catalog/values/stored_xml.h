// XML as the catalog's tables store it: UTF-8 in an array of bytes (VT_ARRAY | VT_UI1). Functions that are not noexcept
// throw on a failure.
#pragma once

#include <initializer_list>

#include <vorn/ref.h>

namespace vorn::catalog {

// Writes the object as an element that is named after its type. `flags` are set meanwhile; see
// IXMLSerializeData::GetFlag.
Variant storedObject(IUnknown& object, std::initializer_list<const char16_t*> flags = {});
Ref<IUnknown> readStoredObject(const VARIANT& bytes);

Variant storedText(BSTR xml);
BString readStoredText(const VARIANT& bytes);

// The whole body of a getter that lends its VARIANT: the caller must not clear it.
inline HRESULT lend(VARIANT* out, const VARIANT& value) noexcept {
  if (!out) return E_POINTER;
  *out = value;
  return S_OK;
}

}  // namespace vorn::catalog

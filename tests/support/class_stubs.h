// The methods of IClass, for test classes that need few or none of them.
#pragma once

#include <vorn/tables.h>

#include "platform/component.h"

namespace vorn {

// An entry of an interface list. I derives from IClass, whose methods return E_NOTIMPL unless the class overrides them.
template <class I>
struct ClassStubs {
  using Interface = I;
  template <class Self>
  struct Body : Face<Self, I> {
    HRESULT FindField(BSTR, int32_t*) noexcept override { return E_NOTIMPL; }
    HRESULT get_Fields(IFields**) noexcept override { return E_NOTIMPL; }
    HRESULT get_Indexes(IIndexes**) noexcept override { return E_NOTIMPL; }
    HRESULT AddField(IField*) noexcept override { return E_NOTIMPL; }
    HRESULT DeleteField(IField*) noexcept override { return E_NOTIMPL; }
    HRESULT AddIndex(IIndex*) noexcept override { return E_NOTIMPL; }
    HRESULT DeleteIndex(IIndex*) noexcept override { return E_NOTIMPL; }
    HRESULT get_HasOID(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
    HRESULT get_OIDFieldName(BSTR*) noexcept override { return E_NOTIMPL; }
    HRESULT get_CLSID(IUID**) noexcept override { return E_NOTIMPL; }
    HRESULT get_EXTCLSID(IUID**) noexcept override { return E_NOTIMPL; }
    HRESULT get_Extension(IUnknown**) noexcept override { return E_NOTIMPL; }
    HRESULT get_ExtensionProperties(IPropertySet**) noexcept override { return E_NOTIMPL; }
  };
};

}  // namespace vorn

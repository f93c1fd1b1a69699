// The methods of IClass and ITable, for test classes that need few or none of them.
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

// The same for all methods of ITable.
struct TableStubs {
  using Interface = ITable;
  template <class Self>
  struct Body : ClassStubs<ITable>::Body<Self> {
    HRESULT CreateRow(IRow**) noexcept override { return E_NOTIMPL; }
    HRESULT GetRow(int64_t, IRow**) noexcept override { return E_NOTIMPL; }
    HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
    HRESULT CreateRowBuffer(IRowBuffer**) noexcept override { return E_NOTIMPL; }
    HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return E_NOTIMPL; }
    HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return E_NOTIMPL; }
    HRESULT RowCount(IQueryFilter*, int64_t*) noexcept override { return E_NOTIMPL; }
    HRESULT Search(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
    HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
    HRESULT Insert(VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
    HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                   ISelectionSet**) noexcept override {
      return E_NOTIMPL;
    }
  };
};

}  // namespace vorn

// The methods of ITable that a read-only table refuses.
#pragma once

#include <vorn/errors.h>
#include <vorn/tables.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// The results in which read-only tables differ.
struct ReadOnlyResults {
  HRESULT schemaChange = error::NotSupported;  // of adding or deleting a field or an index
  HRESULT edit = error::NotSupported;          // of creating, inserting, updating or deleting rows
};

// An entry of an interface list. The class supplies the methods that read its schema and its rows. Unless it
// overrides those getters too, it has no class extension.
//
//   class View final : public Implements<View, Also<IClass, ITable>,
//                                        ReadOnlyTable<ReadOnlyResults{.edit = E_NOTIMPL}>> {
template <ReadOnlyResults kResults = ReadOnlyResults{}>
struct ReadOnlyTable {
  using Interface = ITable;
  template <class Self>
  struct Body : Face<Self, ITable> {
    HRESULT AddField(IField* field) noexcept override { return refuseSchemaChange(field); }
    HRESULT DeleteField(IField* field) noexcept override { return refuseSchemaChange(field); }
    HRESULT AddIndex(IIndex* index) noexcept override { return refuseSchemaChange(index); }
    HRESULT DeleteIndex(IIndex* index) noexcept override { return refuseSchemaChange(index); }
    HRESULT get_EXTCLSID(IUID** clsid) noexcept override { return clearOut(clsid); }
    HRESULT get_Extension(IUnknown** extension) noexcept override { return clearOut(extension); }
    HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override { return clearOut(properties); }

    HRESULT CreateRow(IRow** row) noexcept override { return refuse<ITable>(row, kResults.edit); }
    HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override { return refuse<ITable>(buffer, kResults.edit); }
    HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return refuse<ITable>(kResults.edit); }
    HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return refuse<ITable>(kResults.edit); }
    HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor** cursor) noexcept override {
      return refuse<ITable>(cursor, kResults.edit);
    }
    HRESULT Insert(VARIANT_BOOL, ICursor** cursor) noexcept override { return refuse<ITable>(cursor, kResults.edit); }

   private:
    static HRESULT refuseSchemaChange(const void* argument) noexcept {
      return argument ? refuse<IClass>(kResults.schemaChange) : E_POINTER;
    }
  };
};

}  // namespace vorn

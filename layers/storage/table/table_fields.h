// The fields, indexes and class ids of a table.
#pragma once

#include <vorn/tables.h>

#include "storage/schema/indexes.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// Returns a new UID object, or null for the zero id.
Ref<IUID> uidOrNull(const Guid& id);

// Implements the IClass part of ITable. TableCursors and TableRows derive from it and add the rest.
class TableFields : public TableEntry<TableFields, ITable> {
 public:
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override;
  HRESULT get_OIDFieldName(BSTR* name) noexcept override;
  HRESULT AddField(IField* field) noexcept override;
  HRESULT DeleteField(IField* field) noexcept override;
  HRESULT get_Indexes(IIndexes** indexes) noexcept override;
  HRESULT AddIndex(IIndex* index) noexcept override;
  HRESULT DeleteIndex(IIndex* index) noexcept override;
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT get_EXTCLSID(IUID** clsid) noexcept override;
  HRESULT get_Extension(IUnknown** extension) noexcept override;
  HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override;

 private:
  Ref<IUnknown> extension_;  // created on first use
  std::vector<IndexSchema> indexes_;
  SchemaMark indexesReadAt_;
};

}  // namespace vorn::storage

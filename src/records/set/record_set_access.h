// The entries through which clients and writers read a record set.
#pragma once

#include "records/set/record_set_entry.h"

namespace vorn {

// The methods hold no state of their own and work on the record set's. SaveAsTable is defined in
// record_set_copies.cpp, with the other code that copies rows.
class RecordSetAccess : public RecordSetEntry<RecordSetAccess, IRecordSet2> {
 public:
  HRESULT get_Fields(IFields** fields) noexcept override;
  // With recycling, a fetched row may be reused for the next one, so callers must not hold on to
  // it.
  HRESULT Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT get_HasShape(VARIANT_BOOL* has) noexcept override;
  HRESULT get_Table(ITable** table) noexcept override;
  HRESULT SaveAsTable(IWorkspace* workspace, BSTR name, ITable** table) noexcept override;
  HRESULT Detach() noexcept override;
};

class RecordSetTransfer : public RecordSetEntry<RecordSetTransfer, IRecordsetImpl2> {
 public:
  // Same as DetachEx, for callers that do not need the row count.
  HRESULT DetachWithOptions(IGeometryResultOptions* options, IPropertySet** nameMap) noexcept override {
    return DetachEx(options, nameMap, nullptr);
  }
  HRESULT putref_FieldNameMap(IPropertySet* map) noexcept override;
  HRESULT putref_FieldAliasMap(IPropertySet* map) noexcept override;
  HRESULT get_FieldNameMap(IPropertySet** map) noexcept override;
  HRESULT get_FieldAliasMap(IPropertySet** map) noexcept override;
  // Null is refused and leaves the former text in place.
  HRESULT put_Text(BSTR text) noexcept override { return text ? keep(text_, text) : E_POINTER; }
  HRESULT get_Text(BSTR* text) noexcept override { return answer(text, text_); }
  HRESULT GetOutputFields(int32_t, ICursor** cursor, IFields** fields, SAFEARRAY** indexes,
                          VARIANT_BOOL* subfieldsChanged) noexcept override;
  // Defined in records/forms/record_set_stream.cpp, because it shares the rules of loading.
  HRESULT DetachEx(IGeometryResultOptions* options, IPropertySet** nameMap, int32_t* count) noexcept override;
  // Discards the present rows and may rename fields in the collection that is passed in.
  HRESULT InitFromFields(IFields* fields, IPropertySet** nameMap) noexcept override;
  HRESULT SearchFinished() noexcept override;
  // The integer is ignored; the number of rows comes from the array. Null records add nothing and
  // are not an error.
  HRESULT AddRecords(IFields* fields, int32_t, IRecordArray* records) noexcept override;

 private:
  BString text_;
};

}  // namespace vorn

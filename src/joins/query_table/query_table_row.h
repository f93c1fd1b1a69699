// The rows of a query table.
#pragma once

#include "core/tables/wrapping_row.h"

namespace vorn {

// The cursor fills a row through this interface, and QueryTableRow::IsEqual uses it to recognise
// another such row. Init is called once for a wrapper. For each row of the result, SetInnerRow
// follows and then, with generated ObjectIDs, put_OID.
struct IQueryTableRowImpl : IUnknown {
  static constexpr Guid iid{"3C1B51FF-3BCF-4716-B2D8-E5865EDF1888"};
  // If `hasGeneratedOid` is set, field 0 is the ObjectID that put_OID sets, and the inner row's fields follow it.
  virtual HRESULT Init(IFields* fields, ITable* table, VARIANT_BOOL hasGeneratedOid) noexcept = 0;
  // Replaces the inner row of the wrapper, and refuses null with E_POINTER. The generated ObjectID
  // is not reset, so put_OID must follow before the row is read, or the new values would appear
  // under the previous row's number.
  virtual HRESULT SetInnerRow(IRow* row) noexcept = 0;
  // Gives the row of the query's result, without the generated field. IsEqual uses it to compare
  // two result rows directly.
  virtual HRESULT get_InnerRow(IRow** row) noexcept = 0;
  // Stores the number in any case, but get_OID and readValue use it only if Init was told that the
  // ObjectID is generated. Until the first call it is -1.
  virtual HRESULT put_OID(int64_t oid) noexcept = 0;
};

// Reads values from the inner row and adds only the generated ObjectID, so it holds no copy of the
// data. A recycling cursor puts one result row after another into the same object, so a caller
// that wants to keep values must copy them before it fetches the next row. Without a generated
// ObjectID, get_OID reads the value of the table's ObjectID field.
class QueryTableRow final : public WrappingRow<QueryTableRow, WrappingRowResults{.edit = E_FAIL}, IRowCompare,
                                               IRowSubtypes, Also<IRowEdit, IFeatureEdit>, IRowEvents, IRowChanges,
                                               IValidate, When<IFeatureEdit>, IQueryTableRowImpl> {
 public:
  static constexpr ClassInfo about{.name = u"QueryTableRow", .errorSource = u"\"vorn.QueryTableRow\""};

  HRESULT Init(IFields* fields, ITable* table, VARIANT_BOOL hasGeneratedOid) noexcept override;
  HRESULT SetInnerRow(IRow* row) noexcept override;
  HRESULT get_InnerRow(IRow** row) noexcept override { return answer(row, innerRow()); }
  HRESULT put_OID(int64_t oid) noexcept override { return store(generatedOid_, oid); }

  HRESULT readValue(int32_t index, VARIANT* value) noexcept;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return table()->get_HasOID(has); }
  HRESULT get_OID(int64_t* oid) noexcept override;
  HRESULT putref_RedrawArea(IRedrawArea* area) noexcept override;
  // Rows are equal if their inner rows and their ObjectIDs are.
  HRESULT IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override;

  // The row cannot be changed, and has no subtypes, rules or events.
  HRESULT get_SubtypeCode(int32_t*) noexcept override { return E_NOTIMPL; }
  HRESULT put_SubtypeCode(int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT InitDefaultValues() noexcept override { return E_NOTIMPL; }
  HRESULT OnChanged() noexcept override { return E_NOTIMPL; }
  HRESULT OnDelete() noexcept override { return E_NOTIMPL; }
  HRESULT OnInitialize() noexcept override { return E_NOTIMPL; }
  HRESULT OnNew() noexcept override { return E_NOTIMPL; }
  HRESULT OnValidate() noexcept override { return E_NOTIMPL; }
  HRESULT get_ValueChanged(int32_t, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_OriginalValue(int32_t, VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT Validate(IFields**) noexcept override { return E_NOTIMPL; }
  HRESULT GetBrokenRules(IEnumRule**) noexcept override { return E_NOTIMPL; }
  HRESULT GetBrokenRulesForField(BSTR, IEnumRule**) noexcept override { return E_NOTIMPL; }
  HRESULT ValidateWithMessage(BSTR*, VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRowSet(ISet*) noexcept override { return E_NOTIMPL; }
  HRESULT DelegateQuery(IRowQueryDelegate*, double, IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT MoveRowSet(ISet*, IUnknown*) noexcept override { return E_NOTIMPL; }
  HRESULT RotateRowSet(ISet*, IUnknown*, double) noexcept override { return E_NOTIMPL; }
  HRESULT Split(IGeometry*, ISet**) noexcept override { return E_NOTIMPL; }

 private:
  bool hasGeneratedOid_ = false;
  int64_t generatedOid_ = -1;
  int32_t fieldCount_ = 0;
  int32_t oidField_ = -1;  // found when it is first needed
};

}  // namespace vorn

// Rules that rows have to keep.
#pragma once

#include "interfaces/unknown.h"

namespace vorn {

// One object keeps the rules of a table and tests rows against them. Init names the workspace, the
// table and the class id that it works for, although it stands in the middle of the method order.
// Rules can then be added, replaced, removed and listed, and rows tested whole or by field.
struct IAttributeRule;
struct IEnumRule;
struct IRow;
struct ITable;
struct IWorkspace;

// For the table that the rules belong to and for its rows.
struct IValidationImpl : IUnknown {
  static constexpr Guid iid{"4E07F5CA-475B-11D2-9932-0000F80372B4"};
  virtual HRESULT ReplaceFieldRule(IAttributeRule* rule) noexcept = 0;
  virtual HRESULT RemoveFieldRule(BSTR fieldName) noexcept = 0;
  virtual HRESULT get_ClassRules(IEnumRule** rules) noexcept = 0;
  // The unnamed parameters still count: this method holds a vtable slot, and dropping it would
  // shift all those after it.
  virtual HRESULT ReservedCheck(int32_t, int32_t, int32_t, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT DeleteSubtypeRules(int32_t subtypeCode) noexcept = 0;
  virtual HRESULT GetBrokenRules(IRow* row, IEnumRule** rules) noexcept = 0;
  virtual HRESULT GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept = 0;
  virtual HRESULT Init(IWorkspace* workspace, ITable* table, int32_t classId) noexcept = 0;
  // The verdict is in valid, apart from the HRESULT, so a caller has to look at both.
  virtual HRESULT ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT ResetLog() noexcept = 0;
  virtual HRESULT AddAttributeRule(IAttributeRule* rule) noexcept = 0;
  virtual HRESULT Refresh() noexcept = 0;
};

}  // namespace vorn

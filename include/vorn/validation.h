// Validation rules for rows.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IQueryFilter;
struct IRow;
struct ISelectionSet;
struct ISet;
struct ITable;
struct IWorkspace;

struct IRule : IUnknown {
  static constexpr Guid iid{"236F4DE4-4761-11D2-9932-0000F80372B4"};
  virtual HRESULT get_Category(int32_t* category) noexcept = 0;
  virtual HRESULT put_Category(int32_t category) noexcept = 0;
  virtual HRESULT get_HelpString(BSTR* text) noexcept = 0;
  virtual HRESULT put_HelpString(BSTR text) noexcept = 0;
  virtual HRESULT get_ID(int32_t* id) noexcept = 0;
  virtual HRESULT put_ID(int32_t id) noexcept = 0;
  virtual HRESULT get_Type(int32_t* type) noexcept = 0;  // 1: attribute rule
};

struct IEnumRule : IUnknown {
  static constexpr Guid iid{"76F9849E-84C3-11D2-AB61-000000000000"};
  virtual HRESULT Next(IRule** rule) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// Requires the values of one field, in the rows of one subtype, to belong to a domain.
struct IAttributeRule : IRule {
  static constexpr Guid iid{"9ED62772-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_SubtypeCode(int32_t code) noexcept = 0;
};
struct IAttributeRuleImpl : IAttributeRule {
  static constexpr Guid iid{"4ED6272F-0BF1-4606-9A29-E2B119A92FCF"};
  virtual HRESULT Validate(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;  // S_FALSE if invalid
  virtual HRESULT get_Flag(VARIANT_BOOL* flag) noexcept = 0;
  virtual HRESULT put_Flag(VARIANT_BOOL flag) noexcept = 0;
};

// Manages the rules of a class, and finds the rows that break them.
struct IValidation : IUnknown {
  static constexpr Guid iid{"D410A9BA-475A-11D2-9932-0000F80372B4"};
  virtual HRESULT get_Rules(IEnumRule** rules) noexcept = 0;
  virtual HRESULT get_RulesByField(BSTR fieldName, IEnumRule** rules) noexcept = 0;
  virtual HRESULT get_RulesBySubtypeCode(int32_t code, IEnumRule** rules) noexcept = 0;
  virtual HRESULT AddRule(IRule* rule) noexcept = 0;
  virtual HRESULT DeleteRule(IRule* rule) noexcept = 0;
  virtual HRESULT Validate(IQueryFilter* filter, IWorkspace* container, ISelectionSet** invalid) noexcept = 0;
  virtual HRESULT ValidateSelection(ISelectionSet* selection, IWorkspace* container,
                                    ISelectionSet** invalid) noexcept = 0;
  virtual HRESULT ValidateSet(ISet* rows, ISet** invalid) noexcept = 0;
};
struct IValidation2 : IValidation {
  static constexpr Guid iid{"48469230-851C-11D4-A0C9-00C04F6BDD84"};
  virtual HRESULT AlterRule(IRule* rule) noexcept = 0;
};

// The internal interface that a table and its rows use to evaluate the table's rules.
struct IValidationImpl : IUnknown {
  static constexpr Guid iid{"4E07F5CA-475B-11D2-9932-0000F80372B4"};
  virtual HRESULT ReplaceFieldRule(IAttributeRule* rule) noexcept = 0;
  virtual HRESULT RemoveFieldRule(BSTR fieldName) noexcept = 0;
  virtual HRESULT get_ClassRules(IEnumRule** rules) noexcept = 0;
  virtual HRESULT ReservedCheck(int32_t, int32_t, int32_t, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT DeleteSubtypeRules(int32_t subtypeCode) noexcept = 0;
  virtual HRESULT GetBrokenRules(IRow* row, IEnumRule** rules) noexcept = 0;
  virtual HRESULT GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept = 0;
  virtual HRESULT Init(IWorkspace* workspace, ITable* table, int32_t classId) noexcept = 0;
  virtual HRESULT ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT ResetLog() noexcept = 0;
  virtual HRESULT AddAttributeRule(IAttributeRule* rule) noexcept = 0;
  virtual HRESULT Refresh() noexcept = 0;
};

}  // namespace vorn

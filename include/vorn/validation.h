// Validation rules for rows. Rules are not enforced when a row is stored; IValidation finds the rows that break them.
// It does not check shapes: ISimplicityReason (geometry_editing.h) says whether one is sound.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IQueryFilter;
struct IRow;
struct ISelectionSet;
struct ISet;
struct ITable;
struct IWorkspace;

enum vornRuleType : int32_t {
  vornRTAttribute = 1,
  vornRTEdgeConnectivity = 2,  // see connectivity_rules.h
  vornRTJunctionConnectivity = 3,
  vornRTRelationship = 5,  // see relationship_rule.h
};

// The rules of a topology cannot be changed: their setters fail with error::NotSupported.
struct IRule : IUnknown {
  static constexpr Guid iid{"236F4DE4-4761-11D2-9932-0000F80372B4"};
  // The category and the help string are stored for the client, and do not affect validation.
  virtual HRESULT get_Category(int32_t* category) noexcept = 0;
  virtual HRESULT put_Category(int32_t category) noexcept = 0;
  virtual HRESULT get_HelpString(BSTR* text) noexcept = 0;
  virtual HRESULT put_HelpString(BSTR text) noexcept = 0;
  virtual HRESULT get_ID(int32_t* id) noexcept = 0;  // -1 unless the rule has a row in the rule tables
  virtual HRESULT put_ID(int32_t id) noexcept = 0;
  virtual HRESULT get_Type(int32_t* type) noexcept = 0;  // a vornRuleType
};

struct IEnumRule : IUnknown {
  static constexpr Guid iid{"76F9849E-84C3-11D2-AB61-000000000000"};
  virtual HRESULT Next(IRule** rule) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// Requires the values of one field, in the rows of one subtype, to belong to a domain (CLSID_AttributeRule).
struct IAttributeRule : IRule {
  static constexpr Guid iid{"9ED62772-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  // The code is -1 until it is set. The rows of a class without subtypes have the code 0.
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_SubtypeCode(int32_t code) noexcept = 0;
};
struct IAttributeRuleImpl : IAttributeRule {
  static constexpr Guid iid{"4ED6272F-0BF1-4606-9A29-E2B119A92FCF"};
  // Tests the field against the domain that the row's class has for the row's subtype, whatever the rule's own domain
  // name. Returns S_FALSE for an invalid row, and error::DefaultDomainNotFound if there is no domain. `message` may be
  // null, and is written only for an invalid row.
  virtual HRESULT Validate(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  // A flag that the rule keeps for its owner. It starts cleared.
  virtual HRESULT get_Flag(VARIANT_BOOL* flag) noexcept = 0;
  virtual HRESULT put_Flag(VARIANT_BOOL flag) noexcept = 0;
};

// Manages the rules of a class, and finds the rows that break them. Stored tables implement it.
//
// A back end's table must implement IClassSubtypes for that, and supplies its attribute rules through
// IValidationImpl::get_ClassRules: one for each subtype and field that has a domain. They are stored elsewhere only if
// its workspace has a catalog or, with IWorkspaceTableNaming, the system tables "GDB_ValidationRules" and
// "GDB_AttributeRules", unless IClassSubtypes::get_Subtypes returns S_FALSE and null.
//
// A class has at most one attribute rule for each subtype and field. IClassSubtypes::putref_Domain sets the same rule.
// A field's own domain appears as a rule with the id -1 in every subtype that has no stored rule for that field.
// A workspace with a catalog stores no ids, categories and help strings of attribute rules.
// The queries return the rule objects that the class uses: do not change them.
//
// A ROW IS CHECKED in this order, and the first check that finds it invalid supplies the message:
//
//   1. Its subtype code must be one of the class's. A null code is a failure: error::SubtypeCodeNull.
//   2. The attribute rules of its subtype, by field name.
//   3. The geometric network, if the class belongs to one.
//   4. The class extension, if it implements IClassExtensionValidation.
//   5. The relationship rules; see relationship_rule.h.
//
// THE LOG is ValidateFeatures.txt in the temporary directory. Each call that validates many rows appends a header, one
// line for each invalid row, and the counts. The log is skipped if it is not a regular file of the user's own.
struct IValidation : IUnknown {
  static constexpr Guid iid{"D410A9BA-475A-11D2-9932-0000F80372B4"};
  // Lists the attribute rules by subtype and field name, then the relationship rules, then the connectivity rules.
  virtual HRESULT get_Rules(IEnumRule** rules) noexcept = 0;
  // Lists the field's attribute rules. The name may be qualified. An unknown or empty name gives an empty list.
  virtual HRESULT get_RulesByField(BSTR fieldName, IEnumRule** rules) noexcept = 0;
  // Like get_Rules, for the rules that name this subtype of the class.
  virtual HRESULT get_RulesBySubtypeCode(int32_t code, IEnumRule** rules) noexcept = 0;
  // Stores a copy of an attribute rule in place of any other for its subtype and field. Sets the id of `rule` too,
  // unless that object belongs to another class. In a stored table this is a schema change (see IClass); the field must
  // exist (error::FieldNotFound), and so must the domain (error::DatasetNotFound). A connectivity rule goes to the
  // class's network; E_FAIL if there is none. Any other type gives E_INVALIDARG: relationship rules are added through
  // their relationship class.
  virtual HRESULT AddRule(IRule* rule) noexcept = 0;
  // Deletes the attribute rule with this rule's id, subtype and field. A rule without a field is found by its id alone.
  // E_FAIL if there is none, or if the field is missing or has a fixed domain. A field keeps its own domain, so that
  // rule returns when the rules are next loaded. A workspace with a catalog always goes by the subtype and field, and
  // returns S_OK even if there is no such rule. Other types of rules are treated as in AddRule.
  virtual HRESULT DeleteRule(IRule* rule) noexcept = 0;
  // Both return a new selection of the invalid rows. `filter` and `container` may be null. All fields are checked,
  // whatever the filter's sub-fields. If a row cannot be read or checked, the call fails, but still returns the
  // selection with the rows found so far, and the caller must release it.
  virtual HRESULT Validate(IQueryFilter* filter, IWorkspace* container, ISelectionSet** invalid) noexcept = 0;
  virtual HRESULT ValidateSelection(ISelectionSet* selection, IWorkspace* container,
                                    ISelectionSet** invalid) noexcept = 0;
  // Returns a new set of the invalid rows, or null after a failure. The rows are checked as they are, stored or not.
  // E_NOINTERFACE if a member is not a row.
  virtual HRESULT ValidateSet(ISet* rows, ISet** invalid) noexcept = 0;
};
struct IValidation2 : IValidation {
  static constexpr Guid iid{"48469230-851C-11D4-A0C9-00C04F6BDD84"};
  // Passes a changed connectivity rule to the class's network. Fails with error::RuleNotAlterable for any other type
  // of rule, and with error::NoConnectivityRules for a class outside a network.
  virtual HRESULT AlterRule(IRule* rule) noexcept = 0;
};

// The internal interface that a table and its rows use to evaluate the table's rules. A table creates one
// CLSID_ObjectClassValidator, and forwards IValidation2 and this interface to it.
//
// Every `message` may be null. Otherwise it receives the reason why the row is invalid, or null for a valid row.
struct IValidationImpl : IUnknown {
  static constexpr Guid iid{"4E07F5CA-475B-11D2-9932-0000F80372B4"};
  // Removes the field's rule of subtype 0, then calls AddAttributeRule. Nothing is stored.
  virtual HRESULT ReplaceFieldRule(IAttributeRule* rule) noexcept = 0;
  // Removes the field's rule of subtype 0, if any. Nothing is stored. E_INVALIDARG for an empty name.
  virtual HRESULT RemoveFieldRule(BSTR fieldName) noexcept = 0;
  // Lists the rules that the table supplies itself; for a stored table, those of its fields' own domains. The validator
  // asks its table, so a table must not forward this method.
  virtual HRESULT get_ClassRules(IEnumRule** rules) noexcept = 0;
  virtual HRESULT ReservedCheck(int32_t, int32_t, int32_t, VARIANT_BOOL* result) noexcept = 0;  // E_NOTIMPL
  // Deletes the subtype's stored attribute rules, and then its connectivity rules.
  virtual HRESULT DeleteSubtypeRules(int32_t subtypeCode) noexcept = 0;
  // Lists the attribute and relationship rules that the row breaks. A row can be invalid without breaking any, for
  // example if no rule allows one of its related objects.
  virtual HRESULT GetBrokenRules(IRow* row, IEnumRule** rules) noexcept = 0;
  // Lists the attribute rules that the row breaks in any field. The name must not be empty, but is otherwise ignored.
  virtual HRESULT GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept = 0;
  // Binds the validator to a table and loads its rules. If that fails, the validator is as before. It owns neither the
  // table nor the workspace, and must not outlive them. A stored table returns error::NotSupported.
  virtual HRESULT Init(IWorkspace* workspace, ITable* table, int32_t classId) noexcept = 0;
  // Returns S_OK for an invalid row too. A failure leaves `valid` unchanged.
  virtual HRESULT ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  // Checks the subtype code and the field's attribute rule, returning S_FALSE if either is invalid, and then asks the
  // class extension. The name must not be qualified. E_INVALIDARG if it is empty.
  virtual HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT ResetLog() noexcept = 0;  // empties the log, which all classes share
  // Uses the rule, in place of any other for its subtype and field, until the rules are next loaded. Nothing is stored.
  virtual HRESULT AddAttributeRule(IAttributeRule* rule) noexcept = 0;
  // Loads the rules again, and keeps the earlier ones if that fails. A stored table does this by itself when its schema
  // or the rule tables have changed.
  virtual HRESULT Refresh() noexcept = 0;
};

// Implemented by CLSID_ObjectClassValidator.
struct IAttributeRuleLookup : IUnknown {
  static constexpr Guid iid{"D7702043-A0C6-492F-9403-76D22506D0FA"};
  // Returns S_FALSE and null if there is no such rule. The name may be qualified. E_INVALIDARG if it is empty.
  virtual HRESULT GetAttributeRule(int32_t subtypeCode, BSTR fieldName, IAttributeRule** rule) noexcept = 0;
};

// The checks of a class extension (IClass::get_Extension). A non-empty message makes the row or the field invalid.
// The row may be recycled after the call.
struct IClassExtensionValidation : IUnknown {
  static constexpr Guid iid{"7FDEED24-6CD0-40A6-A329-67D2364B1ED5"};
  virtual HRESULT ValidateRow(IRow* row, BSTR* message) noexcept = 0;
  virtual HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message) noexcept = 0;
};

}  // namespace vorn

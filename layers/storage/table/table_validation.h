// The validation interfaces of a table. Both forward to one validator, which does not own the table.
#pragma once

#include <optional>
#include <vector>

#include <vorn/validation.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableValidation : public TableEntry<TableValidation, IValidation2> {
 public:
  HRESULT get_Rules(IEnumRule** rules) noexcept override;
  HRESULT get_RulesByField(BSTR fieldName, IEnumRule** rules) noexcept override;
  HRESULT get_RulesBySubtypeCode(int32_t code, IEnumRule** rules) noexcept override;
  HRESULT AddRule(IRule* rule) noexcept override;
  HRESULT DeleteRule(IRule* rule) noexcept override;
  HRESULT Validate(IQueryFilter* filter, IWorkspace* container, ISelectionSet** invalid) noexcept override;
  HRESULT ValidateSelection(ISelectionSet* selection, IWorkspace* container, ISelectionSet** invalid) noexcept override;
  HRESULT ValidateSet(ISet* rows, ISet** invalid) noexcept override;
  HRESULT AlterRule(IRule* rule) noexcept override;

 private:
  friend class TableRowValidation;

  // What the validator's rules were loaded from. Clients and other processes can write the rule tables too.
  struct RuleSources {
    std::shared_ptr<const TableSchema> schema;
    int32_t validationRules = 0, attributeRules = 0;  // the timestamps of the two tables
    friend bool operator==(const RuleSources&, const RuleSources&) = default;
  };
  RuleSources readRuleSources();

  // Creates the validator, or reloads its rules if they are out of date.
  Ref<IValidationImpl> currentValidator();
  // Calls a method of the current validator.
  template <class I, class... Parameters, class... Arguments>
  HRESULT forward(HRESULT (I::*method)(Parameters...) noexcept, Arguments... arguments) noexcept;
  // Runs `action` as a schema change.
  template <class Action>
  HRESULT changeRules(const Action& action) noexcept;
  // Returns a rule for each subtype and each field that has a domain of its own. These rules are not stored.
  std::vector<Ref<IRule>> makeFieldRules();
  void requireFieldAndDomain(IAttributeRule& rule);

  Ref<IValidationImpl> validator_;
  std::optional<RuleSources> loadedFrom_;  // empty while the rules need to be loaded
  std::optional<ContentMark> checkedAt_;   // loadedFrom_ is current until this changes
};

class TableRowValidation : public TableEntry<TableRowValidation, IValidationImpl> {
 public:
  HRESULT ReplaceFieldRule(IAttributeRule* rule) noexcept override;
  HRESULT RemoveFieldRule(BSTR fieldName) noexcept override;
  HRESULT get_ClassRules(IEnumRule** rules) noexcept override;
  HRESULT ReservedCheck(int32_t first, int32_t second, int32_t third, VARIANT_BOOL* result) noexcept override;
  HRESULT DeleteSubtypeRules(int32_t subtypeCode) noexcept override;
  HRESULT GetBrokenRules(IRow* row, IEnumRule** rules) noexcept override;
  HRESULT GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept override;
  HRESULT Init(IWorkspace* workspace, ITable* table, int32_t classId) noexcept override;
  HRESULT ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept override;
  HRESULT ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept override;
  HRESULT ResetLog() noexcept override;
  HRESULT AddAttributeRule(IAttributeRule* rule) noexcept override;
  HRESULT Refresh() noexcept override;

 private:
  TableValidation& validation() noexcept;
};

}  // namespace vorn::storage

#include "storage/table/table_validation.h"

#include "framework/collections/enumerators.h"
#include "storage/schema/fields.h"
#include "storage/table/table.h"

namespace vorn::storage {

TableValidation::RuleSources TableValidation::readRuleSources() {
  table().refresh();
  RuleSources sources{schema()};
  check(table().workspace().GetTimestamp(vornSCValidationRules, &sources.validationRules));
  check(table().workspace().GetTimestamp(vornSCAttributeRules, &sources.attributeRules));
  return sources;
}

std::vector<Ref<IRule>> TableValidation::makeFieldRules() {
  std::vector<int32_t> codes;
  if (schema()->subtype < 0) codes.push_back(0);
  for (const Subtype& subtype : schema()->subtypes) codes.push_back(subtype.code);
  std::vector<Ref<IRule>> rules;
  for (const int32_t code : codes) {
    for (const FieldSchema& field : schema()->fields) {
      if (field.domain.empty()) continue;
      Ref<IAttributeRule> rule;
      check(create(CLSID_AttributeRule, rule));
      check(rule->put_SubtypeCode(code));
      check(rule->put_FieldName(BString(field.name)));
      check(rule->put_DomainName(BString(field.domain)));
      rules.push_back(rule);
    }
  }
  return rules;
}

// The mark and the sources are read before the rules, so that a commit in between is noticed by the next call.
Ref<IValidationImpl> TableValidation::currentValidator() {
  const auto mark = connection().history().readContentMark();
  if (loadedFrom_ && mark && mark == checkedAt_ && loadedFrom_->schema == schema()) return validator_;
  if (const RuleSources sources = readRuleSources(); sources != loadedFrom_) {
    loadedFrom_.reset();
    if (!validator_) check(create(CLSID_ObjectClassValidator, validator_));
    check(validator_->Init(&table().workspace(), &table(), schema()->id));
    const auto lookup = query<IAttributeRuleLookup>(validator_);
    for (const auto& each : makeFieldRules()) {
      const auto rule = query<IAttributeRule>(each);
      Ref<IAttributeRule> stored;
      check(lookup->GetAttributeRule(ask(*rule, &IAttributeRule::get_SubtypeCode),
                                     ask(*rule, &IAttributeRule::get_FieldName), stored.out()));
      if (!stored) check(validator_->AddAttributeRule(rule.get()));
    }
    loadedFrom_ = sources;
  }
  checkedAt_ = mark;
  return validator_;
}

template <class I, class... Parameters, class... Arguments>
HRESULT TableValidation::forward(HRESULT (I::*method)(Parameters...) noexcept, Arguments... arguments) noexcept {
  return attempt<IValidation>([&] { return (query<I>(currentValidator()).get()->*method)(arguments...); });
}

// The table's schema version stays the same, so its open cursors stay valid.
template <class Action>
HRESULT TableValidation::changeRules(const Action& action) noexcept {
  return attempt<IValidation>([&] {
    table().changeSchema(ClassChange::Settings, [&] {
      if (schema()->id < 0) throw Failure(error::ClassNotRegistered, schema()->name);
      action();
    });
  });
}

// A stored rule without its field or its domain would make every validation of the subtype fail.
void TableValidation::requireFieldAndDomain(IAttributeRule& rule) {
  const int field = table().requireField(ask(rule, &IAttributeRule::get_FieldName).view());
  const BString name = ask(rule, &IAttributeRule::get_DomainName);
  const auto domain = table().workspace().domains().find(name.view());
  if (!domain) throw Failure(error::DatasetNotFound, name.str());
  requireFittingDomain(*domain, schema()->fields[field]);
}

HRESULT TableValidation::AddRule(IRule* rule) noexcept {
  return changeRules([&] {
    if (const auto attributeRule = query<IAttributeRule>(rule)) requireFieldAndDomain(*attributeRule);
    check(forward(&IValidation::AddRule, rule));
    loadedFrom_ = readRuleSources();  // the validator is up to date
  });
}

HRESULT TableValidation::DeleteRule(IRule* rule) noexcept {
  return changeRules([&] { check(forward(&IValidation::DeleteRule, rule)); });
}

HRESULT TableValidation::AlterRule(IRule* rule) noexcept { return forward(&IValidation2::AlterRule, rule); }
HRESULT TableValidation::get_Rules(IEnumRule** rules) noexcept {
  RETURN_IF_FAILED(clearOut(rules));
  return forward(&IValidation::get_Rules, rules);
}
HRESULT TableValidation::get_RulesByField(BSTR fieldName, IEnumRule** rules) noexcept {
  RETURN_IF_FAILED(clearOut(rules));
  return forward(&IValidation::get_RulesByField, fieldName, rules);
}
HRESULT TableValidation::get_RulesBySubtypeCode(int32_t code, IEnumRule** rules) noexcept {
  RETURN_IF_FAILED(clearOut(rules));
  return forward(&IValidation::get_RulesBySubtypeCode, code, rules);
}
HRESULT TableValidation::Validate(IQueryFilter* filter, IWorkspace* container, ISelectionSet** invalid) noexcept {
  RETURN_IF_FAILED(clearOut(invalid));
  return forward(&IValidation::Validate, filter, container, invalid);
}
HRESULT TableValidation::ValidateSelection(ISelectionSet* selection, IWorkspace* container,
                                           ISelectionSet** invalid) noexcept {
  RETURN_IF_FAILED(clearOut(invalid));
  return forward(&IValidation::ValidateSelection, selection, container, invalid);
}
HRESULT TableValidation::ValidateSet(ISet* rows, ISet** invalid) noexcept {
  RETURN_IF_FAILED(clearOut(invalid));
  return forward(&IValidation::ValidateSet, rows, invalid);
}

// --- TableRowValidation --------------------------------------------------------------------------

TableValidation& TableRowValidation::validation() noexcept { return table(); }

HRESULT TableRowValidation::get_ClassRules(IEnumRule** rules) noexcept {
  return produce<IValidation>(rules, [&] {
    table().refresh();
    return make<SimpleEnumerator2<IEnumRule>, IEnumRule>(validation().makeFieldRules());
  });
}

HRESULT TableRowValidation::Init(IWorkspace*, ITable*, int32_t) noexcept {
  return refuse<IValidation>(error::NotSupported, u"A stored table initializes its validator itself.");
}

HRESULT TableRowValidation::Refresh() noexcept {
  validation().loadedFrom_.reset();
  return attempt<IValidation>([&] { validation().currentValidator(); });
}

HRESULT TableRowValidation::DeleteSubtypeRules(int32_t subtypeCode) noexcept {
  return validation().changeRules(
      [&] { check(validation().forward(&IValidationImpl::DeleteSubtypeRules, subtypeCode)); });
}

HRESULT TableRowValidation::ReplaceFieldRule(IAttributeRule* rule) noexcept {
  return validation().forward(&IValidationImpl::ReplaceFieldRule, rule);
}
HRESULT TableRowValidation::RemoveFieldRule(BSTR fieldName) noexcept {
  return validation().forward(&IValidationImpl::RemoveFieldRule, fieldName);
}
HRESULT TableRowValidation::AddAttributeRule(IAttributeRule* rule) noexcept {
  return validation().forward(&IValidationImpl::AddAttributeRule, rule);
}
HRESULT TableRowValidation::ReservedCheck(int32_t first, int32_t second, int32_t third, VARIANT_BOOL* result) noexcept {
  return validation().forward(&IValidationImpl::ReservedCheck, first, second, third, result);
}
HRESULT TableRowValidation::GetBrokenRules(IRow* row, IEnumRule** rules) noexcept {
  RETURN_IF_FAILED(clearOut(rules));
  return validation().forward(&IValidationImpl::GetBrokenRules, row, rules);
}
HRESULT TableRowValidation::GetBrokenFieldRules(IRow* row, BSTR fieldName, IEnumRule** rules) noexcept {
  RETURN_IF_FAILED(clearOut(rules));
  return validation().forward(&IValidationImpl::GetBrokenFieldRules, row, fieldName, rules);
}
HRESULT TableRowValidation::ValidateRow(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept {
  if (message) *message = nullptr;
  return validation().forward(&IValidationImpl::ValidateRow, row, message, valid);
}
HRESULT TableRowValidation::ValidateField(IRow* row, BSTR fieldName, BSTR* message, VARIANT_BOOL* valid) noexcept {
  if (message) *message = nullptr;
  return validation().forward(&IValidationImpl::ValidateField, row, fieldName, message, valid);
}
HRESULT TableRowValidation::ResetLog() noexcept { return validation().forward(&IValidationImpl::ResetLog); }

}  // namespace vorn::storage

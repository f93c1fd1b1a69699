#include "rows/validation/row_check.h"

#include <algorithm>

#include "core/schema/field_in_row.h"
#include "rows/validation/network_rules.h"
#include "schema/domains/attribute_rule.h"

namespace vorn::validation {
namespace {

// Returns the sorted codes, or nothing if the table has no enumeration of its subtypes.
std::optional<std::vector<int32_t>> readSubtypeCodes(const ValidatedClass& owner) {
  const auto subtypes = ask(*owner.tableAs<IClassSubtypes>(), &IClassSubtypes::get_Subtypes);
  if (!subtypes) return std::nullopt;
  const auto enumerator = queryOrThrow<IEnumSubtype>(subtypes);
  check(enumerator->Reset());
  std::vector<int32_t> codes;
  BString name;
  for (int32_t code = 0; fetched(enumerator->Next(&code, name.out()));) codes.push_back(code);
  std::ranges::sort(codes);
  return codes;
}

// Returns nothing if the row's code is not among `codes`. A row without IRowSubtypes passes, with the code 0. Sets
// `subtypes` to null if the row's class has no subtypes, so that the row object need not be asked again.
std::optional<int32_t> validSubtypeOf(Ref<IRowSubtypes>& subtypes, const std::optional<std::vector<int32_t>>& codes) {
  if (!subtypes) return 0;
  int32_t code = 0;
  const HRESULT found = subtypes->get_SubtypeCode(&code);
  check(found);
  if (codes && !std::ranges::binary_search(*codes, code)) return std::nullopt;
  if (found == S_FALSE) subtypes = nullptr;
  return code;
}

Verdict invalidSubtype() { return {false, BString(u"Invalid subtype code.")}; }

Ref<INetworkRuleSupport> networkCheckOf(const ValidatedClass& owner) {
  if (!query<INetworkFeatureClass>(owner.table)) return nullptr;
  if (ask(*owner.tableAs<IFeatureClass>(), &IFeatureClass::get_FeatureType) == kSimpleFeatureType) return nullptr;
  return query<INetworkRuleSupport>(networkOf(owner));
}

Ref<IClassExtensionValidation> extensionCheckOf(const ValidatedClass& owner) {
  return query<IClassExtensionValidation>(ask(*owner.table, &IClass::get_Extension));
}

// Returns the rule's own result.
HRESULT applyRule(IAttributeRule& rule, IRow& row, Verdict& verdict) {
  VARIANT_BOOL valid = VARIANT_TRUE;
  const HRESULT result = queryOrThrow<IAttributeRuleImpl>(&rule)->Validate(&row, verdict.message.out(), &valid);
  check(result);
  verdict.isValid = valid;
  return result;
}

// A failure counts as false. The rule then repeats the test, and reports the failure.
bool holdsMemberOf(IRow& row, int32_t field, IDomain& domain) noexcept {
  Variant value;
  VARIANT_BOOL isMember = VARIANT_FALSE;
  return succeeded(row.get_Value(field, &value)) && succeeded(domain.MemberOf(&value, &isMember)) && isMember;
}

}  // namespace

RowCheck::RowCheck(const ValidatedClass& owner, const RuleSet& rules)
    : owner_(owner),
      fields_(ask(*owner.table, &IClass::get_Fields)),
      rules_(rules),
      subtypeCodes_(readSubtypeCodes(owner)),
      network_(networkCheckOf(owner)),
      extension_(extensionCheckOf(owner)) {}

// Looks up the domain only for our own AttributeRule, because a host's rule may reject a member of the domain.
RowCheck::PreparedRule RowCheck::prepare(IAttributeRule& rule, int32_t subtype) const {
  PreparedRule prepared{queryOrThrow<IAttributeRuleImpl>(&rule)};
  if (!implementationOf<AttributeRule>(&rule)) return prepared;
  const BString name = ask(rule, &IAttributeRule::get_FieldName);
  prepared.field = fieldIndexOf(*fields_, name.view());
  if (prepared.field >= 0) check(owner_.tableAs<IClassSubtypes>()->get_Domain(subtype, name, prepared.domain.out()));
  return prepared;
}

const std::vector<RowCheck::PreparedRule>& RowCheck::preparedRules(int32_t subtype) {
  if (const auto known = prepared_.find(subtype); known != prepared_.end()) return known->second;
  std::vector<PreparedRule> rules;
  for (const auto& [field, rule] : rules_.rulesOf(subtype)) rules.push_back(prepare(*rule, subtype));
  return prepared_[subtype] = std::move(rules);
}

Verdict RowCheck::evaluateAttributes(IRow& row, int32_t subtype) {
  // A row of another table has other domains.
  const bool isOwnRow = ask(row, &IRow::get_Table).get() == owner_.table;
  for (const auto& [rule, field, domain] : preparedRules(subtype)) {
    if (isOwnRow && domain && holdsMemberOf(row, indexInRow(row, *fields_, field), *domain)) continue;
    Verdict verdict;
    applyRule(*rule, row, verdict);
    if (!verdict.isValid) return verdict;
  }
  return {};
}

Verdict RowCheck::evaluate(IRow& row) {
  if (last_.get() != &row) {
    last_ = &row;
    lastSubtypes_ = query<IRowSubtypes>(&row);
  }
  const std::optional<int32_t> subtype = validSubtypeOf(lastSubtypes_, subtypeCodes_);
  if (!subtype) return invalidSubtype();
  if (Verdict verdict = evaluateAttributes(row, *subtype); !verdict.isValid) return verdict;
  if (network_) {
    BString message;
    VARIANT_BOOL valid = VARIANT_TRUE;
    check(network_->ValidateFeature(queryOrThrow<IFeature>(&row).get(), message.out(), &valid));
    if (!valid) return {false, std::move(message)};
  }
  if (extension_) {
    BString message;
    check(extension_->ValidateRow(&row, message.out()));
    if (!message.empty()) return {false, std::move(message)};
  }
  if (!relationships_) relationships_.emplace(owner_);
  if (const auto message = relationships_->findViolation(row, *subtype)) return {false, BString(*message)};
  return {};
}

HRESULT evaluateField(const ValidatedClass& owner, const RuleSet& rules, IRow& row, BSTR field, Verdict& verdict) {
  auto subtypes = query<IRowSubtypes>(&row);
  const std::optional<int32_t> subtype = validSubtypeOf(subtypes, readSubtypeCodes(owner));
  if (!subtype) {
    verdict = invalidSubtype();
    return S_FALSE;
  }
  HRESULT result = S_OK;
  if (const auto rule = rules.find(*subtype, view(field))) result = applyRule(*rule, row, verdict);
  if (!verdict.isValid) return result;
  if (const auto extension = extensionCheckOf(owner)) {
    result = extension->ValidateField(&row, field, verdict.message.out());
    check(result);
    verdict.isValid = verdict.message.empty();
  }
  return result;
}

RuleList brokenAttributeRules(const RuleSet& rules, IRow& row, int32_t subtype) {
  RuleList broken;
  const FieldRuleMap held = rules.rulesOf(subtype);  // a copy, because a host's rule may call the validator
  for (const auto& [field, rule] : held) {
    Verdict verdict;
    applyRule(*rule, row, verdict);
    if (!verdict.isValid) broken.push_back(rule);
  }
  return broken;
}

}  // namespace vorn::validation

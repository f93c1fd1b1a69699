/*
 * Creates, reads and copies attribute rules, and keeps a class's rules in a map from subtype to
 * field to rule. A rule is filed under the place that placeOf reads from it when it is added, so
 * changing its subtype or field later does not move it; find and remove go by the stored place.
 */
#include "rows/validation/rule_set.h"

#include <vorn/class_ids.h>

#include "platform/answer.h"

namespace vorn::validation {

RuleList listRules(const Ref<IEnumRule>& rules) {
  RuleList list;
  for (Ref<IRule> rule; rules && fetched(rules->Next(rule.out()));) list.push_back(rule);
  return list;
}

RulePlace placeOf(IAttributeRule& rule) {
  return {ask(rule, &IAttributeRule::get_SubtypeCode), ask(rule, &IAttributeRule::get_FieldName).str()};
}

Ref<IAttributeRule> newAttributeRule(int32_t subtype, BSTR field, BSTR domain) {
  Ref<IAttributeRule> rule;
  check(create(CLSID_AttributeRule, rule));
  check(rule->put_SubtypeCode(subtype));
  check(rule->put_FieldName(field));
  check(rule->put_DomainName(domain));
  return rule;
}

Ref<IAttributeRule> copyOfRule(IAttributeRule& rule) {
  auto copy = newAttributeRule(ask(rule, &IAttributeRule::get_SubtypeCode), ask(rule, &IAttributeRule::get_FieldName),
                               ask(rule, &IAttributeRule::get_DomainName));
  check(copy->put_Category(ask(rule, &IRule::get_Category)));
  check(copy->put_HelpString(ask(rule, &IRule::get_HelpString)));
  return copy;
}

const FieldRuleMap& RuleSet::rulesOf(int32_t subtype) const noexcept {
  static const FieldRuleMap none;
  const auto found = subtypes_.find(subtype);
  return found == subtypes_.end() ? none : found->second;
}

Ref<IAttributeRule> RuleSet::find(int32_t subtype, std::u16string_view field) const {
  const FieldRuleMap& rules = rulesOf(subtype);
  const auto found = rules.find(field);
  return found == rules.end() ? nullptr : found->second;
}

void RuleSet::add(IAttributeRule& rule) {
  RulePlace place = placeOf(rule);
  setRuleOwner(rule, owner_);
  // A rule already held for this subtype and field is replaced, but the map keeps the earlier
  // spelling of the field name as its key.
  subtypes_[place.subtype].insert_or_assign(std::move(place.field), Ref<IAttributeRule>(&rule));
}

void RuleSet::remove(const RulePlace& place) {
  // Leaves the subtype in place even when its last field rule goes, so subtypes() may list one
  // with an empty map.
  if (const auto found = subtypes_.find(place.subtype); found != subtypes_.end()) found->second.erase(place.field);
}

}  // namespace vorn::validation

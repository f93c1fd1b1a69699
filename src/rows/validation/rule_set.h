// The attribute rules of a class, in memory.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/validation.h>

#include "core/schema/owned_rule.h"
#include "framework/text/text.h"

namespace vorn::validation {

using RuleList = std::vector<Ref<IRule>>;
// Reads an enumerator to its end. A null enumerator has no rules.
RuleList listRules(const Ref<IEnumRule>& rules);

// Where an attribute rule applies.
struct RulePlace {
  int32_t subtype = 0;
  std::u16string field;
};
RulePlace placeOf(IAttributeRule& rule);

// Creates a rule whose id, category and help string are not set.
Ref<IAttributeRule> newAttributeRule(int32_t subtype, BSTR field, BSTR domain);

using FieldRuleMap = std::map<std::u16string, Ref<IAttributeRule>, FoldCaseLess>;

// Copies a rule, but not its id.
Ref<IAttributeRule> copyOfRule(IAttributeRule& rule);

// Holds at most one rule for each subtype and field. Clients get the rule objects from the class's queries, and may
// pass them to other classes, so each knows its owner.
class RuleSet {
 public:
  explicit RuleSet(const RuleOwner& owner = {}) : owner_(owner) {}

  const std::map<int32_t, FieldRuleMap>& subtypes() const noexcept { return subtypes_; }
  // Returns an empty map for an unknown subtype.
  const FieldRuleMap& rulesOf(int32_t subtype) const noexcept;
  // Returns null if there is no such rule.
  Ref<IAttributeRule> find(int32_t subtype, std::u16string_view field) const;

  void add(IAttributeRule& rule);
  void remove(const RulePlace& place);
  void removeSubtype(int32_t subtype) { subtypes_.erase(subtype); }

 private:
  RuleOwner owner_;
  std::map<int32_t, FieldRuleMap> subtypes_;
};

}  // namespace vorn::validation

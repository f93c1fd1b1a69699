// Attribute rules in a workspace with a catalog. A rule is a field info with a domain name in the class's description,
// and has no id. The catalog also relates the class to each domain that it uses. All functions throw on a failure.
#pragma once

#include "rows/validation/rule_set.h"
#include "rows/validation/validated_class.h"

namespace vorn::validation {

void loadDescribedRules(const ValidatedClass& owner, RuleSet& rules);
// These change the description and the class's relationships to domains, all or nothing.
void addDescribedRule(const ValidatedClass& owner, IAttributeRule& rule);
void deleteDescribedRule(const ValidatedClass& owner, IAttributeRule& rule);
void deleteDescribedRules(const ValidatedClass& owner, int32_t subtypeCode);

}  // namespace vorn::validation

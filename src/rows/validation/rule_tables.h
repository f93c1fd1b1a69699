// Attribute rules in a workspace without a catalog. A rule is one row of c_tnValidationRules, whose ObjectID is the
// rule's id, and one row of c_tnAttributeRules. All functions throw on a failure.
#pragma once

#include <span>

#include "rows/validation/rule_set.h"
#include "rows/validation/validated_class.h"

namespace vorn::validation {

void loadRulesBySql(const ValidatedClass& owner, RuleSet& rules);
// Returns false, and loads nothing, unless the workspace has the schema caches of both tables.
bool loadCachedRules(const ValidatedClass& owner, RuleSet& rules);

// Stores the rule in place of any other for its subtype and field, and sets its id. All or nothing.
void storeRuleRows(const ValidatedClass& owner, IAttributeRule& rule);
// Deletes the rules with these ids. All or nothing.
void deleteRuleRows(const ValidatedClass& owner, std::span<const int32_t> ids);

}  // namespace vorn::validation

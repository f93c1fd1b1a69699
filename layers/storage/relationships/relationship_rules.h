// The rules of a relationship class. Each is a row of vorn_ValidationRules and a row of vorn_RelationshipRules.
#pragma once

#include <vorn/ref.h>
#include <vorn/relationship_rule.h>

#include "storage/relationships/relation.h"

namespace vorn::storage {

// Creates new rule objects, in the order in which the rules were added.
Ref<IEnumRule> loadRelationshipRules(Relation& relation);
// Returns the new rule's id. Throws E_INVALIDARG if the rule names another class than the ends of the relation.
int32_t addRelationshipRule(Relation& relation, IRelationshipRule& rule);
// Throws E_INVALIDARG unless the relationship class has a rule with this id.
void deleteRelationshipRule(Relation& relation, int32_t ruleId);

}  // namespace vorn::storage

// The rules of a relationship class. Each is a row of vorn_ValidationRules and a row of vorn_RelationshipRules.
#pragma once

#include <vorn/ref.h>
#include <vorn/relationship_rule.h>

#include "storage/relationships/relation.h"

namespace vorn::storage {

// Creates new rule objects, in the order in which the rules were added.
Ref<IEnumRule> loadRelationshipRules(Relation& relation);
// Sets the rule's id, unless another relationship class has returned the object. Throws E_INVALIDARG if the rule names
// another class than the ends of the relation.
void addRelationshipRule(Relation& relation, IRelationshipRule& rule);
// Deletes the stored rule that has this rule's id. Throws E_INVALIDARG if there is none, or if the rule belongs to
// another relationship class.
void deleteRelationshipRule(Relation& relation, IRule& rule);

}  // namespace vorn::storage

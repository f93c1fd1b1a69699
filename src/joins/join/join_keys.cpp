#include "joins/join/join_keys.h"

#include <utility>

#include "platform/answer.h"

namespace vorn::joins {

JoinKeys joinKeysOf(IRelationshipClass& relationshipClass, bool isForward) {
  JoinKeys keys;
  keys.source = ask(relationshipClass, &IRelationshipClass::get_OriginPrimaryKey).str();
  // A class with a relationship table has a key in the destination too.
  keys.destination = ask(relationshipClass, &IRelationshipClass::get_DestinationPrimaryKey).str();
  keys.areEqual = keys.destination.empty();
  if (keys.areEqual) keys.destination = ask(relationshipClass, &IRelationshipClass::get_OriginForeignKey).str();
  if (!isForward) std::swap(keys.source, keys.destination);
  return keys;
}

bool relatesToMany(IRelationshipClass& relationshipClass, bool isForward) {
  const int32_t cardinality = ask(relationshipClass, &IRelationshipClass::get_Cardinality);
  if (cardinality == vornRelCardinalityOneToMany) return isForward;
  return cardinality != vornRelCardinalityOneToOne;
}

}  // namespace vorn::joins

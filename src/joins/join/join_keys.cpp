/*
 * Reads from a relationship class which fields relate two tables and how many rows may match, both
 * seen from the joined table's source, and tells whether a key can be searched without a full
 * read.
 */
#include "joins/join/join_keys.h"

#include <algorithm>
#include <utility>

#include "core/schema/field_lookup.h"
#include "core/schema/table_indexes.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn::joins {

JoinKeys joinKeysOf(IRelationshipClass& relationshipClass, bool isForward) {
  JoinKeys keys;
  keys.source = ask(relationshipClass, &IRelationshipClass::get_OriginPrimaryKey).str();
  // A class with a relationship table has a key in the destination too.
  keys.destination = ask(relationshipClass, &IRelationshipClass::get_DestinationPrimaryKey).str();
  keys.areEqual = keys.destination.empty();
  if (keys.areEqual) keys.destination = ask(relationshipClass, &IRelationshipClass::get_OriginForeignKey).str();
  // Joined backward, the source is the relationship's destination class, so the keys change
  // places.
  if (!isForward) std::swap(keys.source, keys.destination);
  return keys;
}

bool relatesToMany(IRelationshipClass& relationshipClass, bool isForward) {
  const int32_t cardinality = ask(relationshipClass, &IRelationshipClass::get_Cardinality);
  // The many side is the destination class, so a backward join finds one row at most. Many-to-many
  // is many either way.
  if (cardinality == vornRelCardinalityOneToMany) return isForward;
  return cardinality != vornRelCardinalityOneToOne;
}

bool isIndexed(const KeyField& key) {
  if (key.needsAllRows()) return false;
  ITable& table = key.table();
  if (ask(table, &ITable::get_HasOID) && FoldCaseEqual()(ask(table, &ITable::get_OIDFieldName).view(), key.name()))
    return true;
  return std::ranges::any_of(indexesOf(table), [&](const Ref<IIndex>& index) {
    const Ref<IFields> fields = ask(*index, &IIndex::get_Fields);
    // The key must be the index's first field: one on (Owner, Key) yields 1 for Key and does not
    // count.
    return fields && fieldIndexOf(*fields, key.name()) == 0;
  });
}

}  // namespace vorn::joins

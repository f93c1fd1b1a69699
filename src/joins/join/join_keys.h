// How a relationship class relates the rows of a joined table. Functions throw Failure.
#pragma once

#include <string>

#include <vorn/relationships.h>

#include "core/relationships/relation_key.h"

namespace vorn::joins {

// The names of the key fields in the two tables.
struct JoinKeys {
  std::u16string source, destination;
  // Whether the keys are equal for related rows. Otherwise a relationship table relates them.
  bool areEqual = true;
};
JoinKeys joinKeysOf(IRelationshipClass& relationshipClass, bool isForward);

// Whether several destination rows may be related to a source row.
bool relatesToMany(IRelationshipClass& relationshipClass, bool isForward);

// Whether the table finds the rows with a key without reading all rows.
bool isIndexed(const KeyField& key);

}  // namespace vorn::joins

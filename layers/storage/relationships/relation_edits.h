// Creates, finds and removes single relationships. All functions throw Failure; a failed edit changes nothing.
#pragma once

#include "storage/relationships/relation.h"

namespace vorn::storage {

// Throws InvalidForeignKey if a key is null, or if the foreign key cannot hold it exactly.
Ref<IRelationship> createRelationship(Relation& relation, IObject& origin, IObject& destination);
// Returns null if the objects are not related.
Ref<IRelationship> findRelationship(Relation& relation, IObject& origin, IObject& destination);
// Returns false if the objects are not related.
bool deleteRelationship(Relation& relation, IObject& origin, IObject& destination);
void deleteRelationships(Relation& relation, const EndRows& objects);

}  // namespace vorn::storage

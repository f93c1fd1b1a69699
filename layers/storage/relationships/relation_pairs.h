// Pairs the rows at one end of a relationship class with the rows that are related to them.
#pragma once

#include "storage/relationships/relation.h"

namespace vorn::storage {

// The arguments are those of IRelationshipClass::EnumRelatedPairsEx. Throws E_FAIL if there are no sources.
Ref<IRelClassEnumRowPairs> relatedPairs(Relation& relation, const EndRows& sources, IQueryFilter* filter,
                                        VARIANT_BOOL allRelated);

}  // namespace vorn::storage

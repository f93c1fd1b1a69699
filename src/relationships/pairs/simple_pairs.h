// The pairs of a simple relationship class for one group of sources.
#pragma once

#include <vector>

#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>

namespace vorn {

struct PairRequest {
  Ref<IRelationshipClass> relationshipClass;
  int32_t originKey = -1, destinationKey = -1;  // field indexes
  bool allRelated = true;                       // false: only the first related row of each key
  Ref<IQueryFilter> filter;                     // may be null; gains the key field in its sub-fields
};

// Searches the related rows at once. The first source decides the direction. Throws Failure.
Ref<IRelClassEnumRowPairs> searchPairs(const PairRequest& request, std::vector<Ref<IUnknown>> sources);

}  // namespace vorn

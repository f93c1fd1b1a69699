// The pairs of a simple relationship class for one group of sources.
#pragma once

#include <string>
#include <vector>

#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/relationships.h>
#include <vorn/schema.h>

namespace vorn {

// Pairs with the same related row have the same row object, whose blobs an earlier reader may have left at their end.
// This moves them to their start, before the object is returned again. Throws on a failure.
class RelatedBlobs {
 public:
  void rewind(IRow& related);

 private:
  Ref<IFields> fields_;  // of the latest row
  std::vector<int32_t> blobs_;
};

struct PairRequest {
  Ref<IRelationshipClass> relationshipClass;
  std::u16string originKey, destinationKey;  // names, since deleting a field changes the indexes
  bool allRelated = true;                    // false: only the first related row of each key
  Ref<IQueryFilter> filter;                  // may be null; gains the key field in its sub-fields
};

// Takes the keys as field indexes. Throws E_INVALIDARG for a null class, and E_FAIL for an index out of range.
PairRequest requestPairs(IRelationshipClass* relationshipClass, int32_t originKey, int32_t destinationKey,
                         VARIANT_BOOL allRelated, IQueryFilter* filter);

// Adds the key field to the caller's filter, and replaces it in the request by a copy, because the caller may change
// its own before a later batch is searched. The first source decides the direction.
void keepFilter(PairRequest& request, IUnknown* firstSource);

// Searches the related rows at once. The first source decides the direction. Throws Failure.
Ref<IRelClassEnumRowPairs> searchPairs(const PairRequest& request, std::vector<Ref<IUnknown>> sources);

}  // namespace vorn

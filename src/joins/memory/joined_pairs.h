// Finds the rows that a join in memory pairs.
#pragma once

#include <functional>
#include <memory>

#include <vorn/virtual_tables.h>

#include "joins/memory/search_plan.h"

namespace vorn::joins {

struct JoinedPair {
  IRow* source = nullptr;       // null at the end
  IRow* destination = nullptr;  // null if no row is related
};

class JoinedPairs {
 public:
  virtual ~JoinedPairs() = default;
  // The rows are valid until the next call. After a failure, which is thrown, this must not be called again.
  virtual JoinedPair next() = 0;
};

// Opens the search of the source rows.
using OpenSource = std::function<Ref<ICursor>(VARIANT_BOOL recycling)>;

// Opens the search. The pairs are in the order of the source rows. The destination rows come from the join's map if the
// plan uses it, and otherwise from searches. The settings and the plan must outlive the result.
std::unique_ptr<JoinedPairs> openPairs(const JoinSettings& join, const SearchPlan& plan, const OpenSource& openSource,
                                       VARIANT_BOOL recycling);

// Finds the destination row of a source row in the relationship map of a join.
class MappedDestination {
 public:
  // Throws E_UNEXPECTED if the join has no map, or its map cannot be used; see isUsable.
  MappedDestination(const JoinSettings& join, VARIANT_BOOL recycling);
  // A random map only gives the ObjectIDs of destination rows, so their table must be able to look them up.
  static bool isUsable(IRelationshipMap* map, ITable& destination);

  // Returns null if no row is related.
  Ref<IRow> find(int64_t sourceId) const;

 private:
  Ref<ICachedRelationshipMap> cached_;
  Ref<IRandomRelationshipMap> random_;
  Ref<IRowLookup> lookup_;
};

}  // namespace vorn::joins

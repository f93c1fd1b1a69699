// Translates a filter into SQL.
#pragma once

#include <vorn/geometry.h>
#include <vorn/schema.h>

#include "connection.h"

namespace postgres {

struct Condition {
  std::string where = "TRUE", order;  // SQL, with $1, $2 and so on for the parameters
  Parameters parameters;
  Ref<ISpatialTest> area;            // each shape must pass it; null: anywhere
  Ref<ISpatialReference> reference;  // to which shapes are projected; null: as stored
};

// Applies what a filter contains, or throws. Only its sub-fields are ignored: every field is fetched. Null matches
// every row. `fields` are those of the table. `stored` is the coordinate system of its shapes, and may be null.
Condition readFilter(IQueryFilter* filter, IFields& fields, const Ref<ISpatialReference>& stored);

}  // namespace postgres

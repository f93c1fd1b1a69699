// A search in a spatial cache.
#pragma once

#include <vorn/query.h>
#include <vorn/tables.h>

#include "records/cache/feature_index.h"

namespace vorn {

enum class WhereClause { Applied, Ignored };

// Returns a cursor on the cached features that pass the filter. `window` is the bounds of the filter's geometry in the
// class's spatial reference. The cursor does not depend on the cache afterwards. Throws on a failure.
Ref<ICursor> searchCache(const FeatureIndex& features, IFeatureClass& featureClass, ISpatialFilter& filter,
                         const WKSEnvelope& window, WhereClause whereClause);

}  // namespace vorn

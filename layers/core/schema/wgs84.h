#pragma once

#include <vorn/spatial_reference.h>

#include "platform/or_throw.h"

namespace vorn {

// Creates a reference to the system of longitudes and latitudes that GPS receivers use.
inline Ref<ISpatialReference> newWgs84() {
  constexpr int32_t kWgs84 = 4326;
  Ref<ISpatialReference> reference;
  check(createOrThrow<ISpatialReferenceFactory2>(CLSID_SpatialReferenceFactory)
            ->CreateGeographicCoordinateSystemEx(kWgs84, reference.out()));
  return reference;
}

}  // namespace vorn

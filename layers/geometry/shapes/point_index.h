// Finds points by their place.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "geometry/shapes/geos.h"

namespace vorn::geometry {

class PointIndex {
 public:
  explicit PointIndex(std::span<const WKSPoint> points);
  // Returns the indexes of the points in the bounds of a geometry. They are valid until the next call.
  std::span<const size_t> within(const GEOSGeometry* area);
  const GEOSGeometry* at(size_t point) const { return points_[point].get(); }

 private:
  struct Deleter {
    void operator()(GEOSSTRtree* tree) const noexcept { GEOSSTRtree_destroy_r(geos(), tree); }
  };
  std::vector<GeosGeometry> points_;
  std::vector<size_t> found_;
  std::unique_ptr<GEOSSTRtree, Deleter> tree_;
};

}  // namespace vorn::geometry

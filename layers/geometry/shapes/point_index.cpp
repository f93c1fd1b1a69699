/*
 * Wraps a GEOS STR tree that maps an area's bounds to positions in the given span. The tree refers
 * to elements of `points_`, so that vector keeps its size after construction.
 */
#include "geometry/shapes/point_index.h"

namespace vorn::geometry {

PointIndex::PointIndex(std::span<const WKSPoint> points)
    : points_(points.size()), tree_(GEOSSTRtree_create_r(geos(), 10)) {
  if (!tree_) throwGeosFailure();
  found_.reserve(points.size());  // the callback of `within` must not throw
  for (size_t i = 0; i < points.size(); ++i) {
    points_[i] = own(GEOSGeom_createPointFromXY_r(geos(), points[i].X, points[i].Y));
    run(GEOSSTRtree_insert_r, tree_.get(), points_[i].get(), &points_[i]);
  }
}

std::span<const size_t> PointIndex::within(const GEOSGeometry* area) {
  found_.clear();
  const auto add = [](void* point, void* index) {
    auto& self = *static_cast<PointIndex*>(index);
    // The stored item is an element's address, so subtracting the start of the vector gives its
    // index.
    self.found_.push_back(static_cast<const GeosGeometry*>(point) - self.points_.data());
  };
  run(GEOSSTRtree_query_r, tree_.get(), area, add, this);
  return found_;
}

}  // namespace vorn::geometry

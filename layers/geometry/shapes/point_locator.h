// Locates points in polygons without building a GEOS geometry.
//
// The polygon need not be valid. A point is inside if an outer ring winds around it and none of that ring's holes
// does, which is the area that `repaired` keeps. A point on any ring is reported as on the border, although the
// repair may remove that piece of the ring.
#pragma once

#include "geometry/formats/blob.h"

namespace vorn::geometry {

enum class Location { Outside, Border, Inside };

// Reads every segment once. Use it for a few points.
Location locate(const PlanarShape& polygon, WKSPoint point);

// Indexes the segments by horizontal strips. Use it for many points. The polygon must outlive this object.
class PointLocator {
 public:
  explicit PointLocator(const PlanarShape& polygon);
  Location locate(WKSPoint point) const;

 private:
  struct Segment {
    uint32_t end;  // the index of its second point
    uint32_t ring;
  };
  size_t stripOf(double y) const noexcept;

  const PlanarShape& polygon_;
  size_t stripCount_ = 1;
  double stripsPerUnit_ = 0;
  std::vector<size_t> starts_;     // where each strip begins in segments_, followed by the end of the last
  std::vector<Segment> segments_;  // in ring order within each strip
};

}  // namespace vorn::geometry

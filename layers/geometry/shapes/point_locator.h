// Locates points in polygons and on lines without building a GEOS geometry. A point on a line is on the border.
//
// A polygon need not be valid. A point is inside if an outer ring winds around it and none of that ring's holes
// does, which is the area that `repaired` keeps. A point on any ring is reported as on the border, although the
// repair may remove that piece of the ring.
#pragma once

#include "geometry/formats/blob.h"

namespace vorn::geometry {

enum class Location { Outside, Border, Inside };

// Reads every segment once. Use it for a few points.
Location locate(const PlanarShape& shape, WKSPoint point);

// Indexes the segments by horizontal strips. Use it for many points. The shape must outlive this object.
class PointLocator {
 public:
  explicit PointLocator(const PlanarShape& shape);
  Location locate(WKSPoint point) const;

 private:
  struct Segment {
    uint32_t begin, end;  // the indexes of its points
    uint32_t part;
  };
  size_t stripOf(double y) const noexcept;

  const PlanarShape& shape_;
  size_t stripCount_ = 1;
  double stripsPerUnit_ = 0;
  std::vector<size_t> starts_;     // where each strip begins in segments_, followed by the end of the last
  std::vector<Segment> segments_;  // in the order of the parts within each strip
};

}  // namespace vorn::geometry

#include "geometry/shapes/point_locator.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "geometry/shapes/geos.h"

namespace vorn::geometry {
namespace {

// Counts how often each ring winds around a point, from the segments that cross the ray to its right.
class Windings {
 public:
  Windings(const PlanarShape& polygon, WKSPoint point) noexcept : polygon_(polygon), point_(point) {}

  // The segments of one ring must be added together.
  void add(uint32_t end, uint32_t ring) {
    const WKSPoint a = polygon_.points[end - 1], b = polygon_.points[end];
    if (std::min(a.Y, b.Y) <= point_.Y && point_.Y <= std::max(a.Y, b.Y) && point_.X <= std::max(a.X, b.X))
      addCrossing(a, b, ring);
  }

  Location location() {
    if (isOnBorder_) return Location::Border;
    if (polygon_.owners.empty()) return winding_ ? Location::Inside : Location::Outside;
    finishRing();
    const auto isFilled = [&](uint32_t outer) {
      const auto isItsHole = [&](uint32_t ring) { return ring != outer && polygon_.owners[ring] == outer; };
      return polygon_.owners[outer] == outer && std::ranges::none_of(around_, isItsHole);
    };
    return std::ranges::any_of(around_, isFilled) ? Location::Inside : Location::Outside;
  }

 private:
  void addCrossing(WKSPoint a, WKSPoint b, uint32_t ring) {
    if (ring != ring_) finishRing();
    ring_ = ring;
    const int upward = b.Y > a.Y ? 1 : -1;
    // GEOS computes the side exactly, so that its relations agree with this result.
    const int side =
        point_.X < std::min(a.X, b.X) ? upward : GEOSOrientationIndex_r(geos(), a.X, a.Y, b.X, b.Y, point_.X, point_.Y);
    isOnBorder_ |= side == 0;
    if (side == upward && (a.Y > point_.Y) != (b.Y > point_.Y)) winding_ += upward;
  }
  void finishRing() {
    if (winding_) around_.push_back(ring_);
    winding_ = 0;
  }

  const PlanarShape& polygon_;
  const WKSPoint point_;
  uint32_t ring_ = 0;
  int winding_ = 0;  // of ring_
  bool isOnBorder_ = false;
  std::vector<uint32_t> around_;  // the finished rings that wind around the point
};

template <class Visit>
void forEachRingSegment(const PlanarShape& polygon, Visit&& visit) {
  for (uint32_t ring = 0, begin = 0; ring <= polygon.breaks.size(); ++ring) {
    const auto end = ring < polygon.breaks.size() ? polygon.breaks[ring] : static_cast<uint32_t>(polygon.points.size());
    for (uint32_t i = begin + 1; i < end; ++i) visit(i, ring);
    begin = end;
  }
}

}  // namespace

Location locate(const PlanarShape& polygon, WKSPoint point) {
  Windings windings(polygon, point);
  forEachRingSegment(polygon, [&](uint32_t end, uint32_t ring) { windings.add(end, ring); });
  return windings.location();
}

PointLocator::PointLocator(const PlanarShape& polygon) : polygon_(polygon) {
  const std::vector<WKSPoint>& points = polygon.points;
  // A strip is as high as the average segment, which limits the index to three entries for each segment.
  double rise = 0;
  forEachRingSegment(polygon, [&](uint32_t end, uint32_t) { rise += std::abs(points[end].Y - points[end - 1].Y); });
  const double count = static_cast<double>(points.size());
  if (std::isnormal(count / rise)) {
    stripsPerUnit_ = count / rise;
    stripCount_ += static_cast<size_t>(std::min(count, (polygon.bounds.YMax - polygon.bounds.YMin) * stripsPerUnit_));
  }

  const auto forEachEntry = [&](auto&& visit) {
    forEachRingSegment(polygon, [&](uint32_t end, uint32_t ring) {
      const auto [low, high] = std::minmax(points[end - 1].Y, points[end].Y);
      for (size_t strip = stripOf(low), last = stripOf(high); strip <= last; ++strip) visit(strip, Segment{end, ring});
    });
  };
  starts_.resize(stripCount_ + 1);
  forEachEntry([&](size_t strip, Segment) { ++starts_[strip + 1]; });
  std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
  segments_.resize(starts_.back());
  std::vector<size_t> next = starts_;
  forEachEntry([&](size_t strip, Segment segment) { segments_[next[strip]++] = segment; });
}

size_t PointLocator::stripOf(double y) const noexcept {
  const double strip = (y - polygon_.bounds.YMin) * stripsPerUnit_;
  return strip > 0 ? static_cast<size_t>(std::min(strip, static_cast<double>(stripCount_ - 1))) : 0;
}

Location PointLocator::locate(WKSPoint point) const {
  Windings windings(polygon_, point);
  const size_t strip = stripOf(point.Y);
  for (size_t i = starts_[strip]; i < starts_[strip + 1]; ++i) windings.add(segments_[i].end, segments_[i].ring);
  return windings.location();
}

}  // namespace vorn::geometry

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
  Windings(const PlanarShape& shape, WKSPoint point) noexcept : shape_(shape), point_(point) {}

  // The segments of one ring must be added together.
  void add(uint32_t begin, uint32_t end, uint32_t ring) {
    const WKSPoint a = shape_.points[begin], b = shape_.points[end];
    if (std::min(a.Y, b.Y) <= point_.Y && point_.Y <= std::max(a.Y, b.Y) && point_.X <= std::max(a.X, b.X))
      addCrossing(a, b, ring);
  }

  Location location() {
    if (isOnBorder_) return Location::Border;
    if (!shape_.hasRings()) return Location::Outside;
    if (shape_.owners.empty()) return winding_ ? Location::Inside : Location::Outside;
    finishRing();
    const auto isFilled = [&](uint32_t outer) {
      const auto isItsHole = [&](uint32_t ring) { return ring != outer && shape_.owners[ring] == outer; };
      return shape_.owners[outer] == outer && std::ranges::none_of(around_, isItsHole);
    };
    return std::ranges::any_of(around_, isFilled) ? Location::Inside : Location::Outside;
  }

 private:
  void addCrossing(WKSPoint a, WKSPoint b, uint32_t ring) {
    if (ring != ring_) finishRing();
    ring_ = ring;
    const int upward = b.Y > a.Y ? 1 : -1;
    // GEOS computes the side, so that its relations agree with this result. On a line, it does so in both
    // directions, which can differ by a rounding error.
    const auto sideOf = [&](WKSPoint from, WKSPoint to) {
      return GEOSOrientationIndex_r(geos(), from.X, from.Y, to.X, to.Y, point_.X, point_.Y);
    };
    const int side = point_.X < std::min(a.X, b.X) ? upward : sideOf(a, b);
    isOnBorder_ |= side == 0 && (shape_.hasRings() || sideOf(b, a) == 0);
    if (side == upward && (a.Y > point_.Y) != (b.Y > point_.Y)) winding_ += upward;
  }
  void finishRing() {
    if (winding_) around_.push_back(ring_);
    winding_ = 0;
  }

  const PlanarShape& shape_;
  const WKSPoint point_;
  uint32_t ring_ = 0;
  int winding_ = 0;  // of ring_
  bool isOnBorder_ = false;
  std::vector<uint32_t> around_;  // the finished rings that wind around the point
};

// A path with a single vertex has one segment, which begins and ends there.
template <class Visit>
void forEachSegment(const PlanarShape& shape, Visit&& visit) {
  for (uint32_t part = 0, begin = 0; part <= shape.breaks.size(); ++part) {
    const auto end = part < shape.breaks.size() ? shape.breaks[part] : static_cast<uint32_t>(shape.points.size());
    if (end - begin == 1) visit(begin, begin, part);
    for (uint32_t i = begin + 1; i < end; ++i) visit(i - 1, i, part);
    begin = end;
  }
}

}  // namespace

Location locate(const PlanarShape& shape, WKSPoint point) {
  Windings windings(shape, point);
  forEachSegment(shape, [&](auto... segment) { windings.add(segment...); });
  return windings.location();
}

PointLocator::PointLocator(const PlanarShape& shape) : shape_(shape) {
  const std::vector<WKSPoint>& points = shape.points;
  // A strip is as high as the average segment, which limits the index to three entries for each segment.
  double rise = 0;
  forEachSegment(shape,
                 [&](uint32_t begin, uint32_t end, uint32_t) { rise += std::abs(points[end].Y - points[begin].Y); });
  const double count = static_cast<double>(points.size());
  if (std::isnormal(count / rise)) {
    stripsPerUnit_ = count / rise;
    stripCount_ += static_cast<size_t>(std::min(count, (shape.bounds.YMax - shape.bounds.YMin) * stripsPerUnit_));
  }

  const auto forEachEntry = [&](auto&& visit) {
    forEachSegment(shape, [&](uint32_t begin, uint32_t end, uint32_t part) {
      const auto [low, high] = std::minmax(points[begin].Y, points[end].Y);
      for (size_t strip = stripOf(low), last = stripOf(high); strip <= last; ++strip)
        visit(strip, Segment{begin, end, part});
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
  const double strip = (y - shape_.bounds.YMin) * stripsPerUnit_;
  return strip > 0 ? static_cast<size_t>(std::min(strip, static_cast<double>(stripCount_ - 1))) : 0;
}

Location PointLocator::locate(WKSPoint point) const {
  Windings windings(shape_, point);
  const size_t strip = stripOf(point.Y);
  for (size_t i = starts_[strip]; i < starts_[strip + 1]; ++i) {
    const auto& [begin, end, part] = segments_[i];
    windings.add(begin, end, part);
  }
  return windings.location();
}

}  // namespace vorn::geometry

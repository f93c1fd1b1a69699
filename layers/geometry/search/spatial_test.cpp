// The spatial condition of a search. A full evaluation of a relation is slow on large shapes and needs valid ones,
// so the cheaper questions come first: the bounds, the dimensions, the location of points, whether the shapes meet
// at all, and whether one lies well inside the other.
//
// An invalid shape intersects whatever meets its area or any of its lines, including spikes and collapsed parts.
// The other relations compare repaired shapes, which lack those.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <string>

#include <vorn/errors.h>
#include <vorn/spatial_search.h>

#include "geometry/classes/native.h"
#include "geometry/references/shape_projection.h"
#include "geometry/search/filter_projection.h"
#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"
#include "geometry/shapes/point_locator.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::geometry {
namespace {

// Returns false if either envelope is empty, so that the caller examines that case further.
bool areDisjoint(const WKSEnvelope& a, const WKSEnvelope& b) noexcept {
  return a.XMin > b.XMax || b.XMin > a.XMax || a.YMin > b.YMax || b.YMin > a.YMax;
}
bool isPoints(const PlanarShape& shape) noexcept {
  return shape.type == vornGeometryPoint || shape.type == vornGeometryMultipoint;
}
bool isLine(const PlanarShape& shape) noexcept {
  return shape.type == vornGeometryPolyline || shape.type == vornGeometryPath || shape.type == vornGeometryLine;
}

// Returns true if the shape covers exactly its bounds.
bool fillsBounds(const Shape& shape) {
  const WKSEnvelope bounds = boundsOf(shape);
  if (shape.type == vornGeometryEnvelope || isOnePoint(bounds)) return true;
  if (!shape.hasRings() || shape.partCount() != 1) return false;
  const auto leavesBorder = [&](WKSPoint a, WKSPoint b) {
    return !(a.X == b.X && (a.X == bounds.XMin || a.X == bounds.XMax)) &&
           !(a.Y == b.Y && (a.Y == bounds.YMin || a.Y == bounds.YMax));
  };
  return std::ranges::adjacent_find(shape.points, leavesBorder) == shape.points.end() &&
         areaOf(shape) >= bounds.Area() / 2;
}

// Returns the shape's dimension, or nothing if it may have collapsed to a lower one.
std::optional<int> evidentDimension(const PlanarShape& shape) {
  if (isPoints(shape) || isOnePoint(shape.bounds)) return 0;
  const auto first = std::span(shape.points).first(shape.breaks.empty() ? shape.points.size() : shape.breaks[0]);
  // The area of a ring that runs back along itself is not exactly 0, because the sum is rounded.
  if (shape.hasRings())
    return std::abs(doubleArea(first)) > 1e-12 * shape.bounds.Area() ? std::optional(2) : std::nullopt;
  if (shape.type == vornGeometryEnvelope) return shape.bounds.Area() > 0 ? 2 : 1;
  return isOnePoint(boundsOf(first)) ? std::nullopt : std::optional(1);
}

bool dimensionsAllow(vornSpatialRelEnum relation, int filter, int row) noexcept {
  switch (relation) {
    case vornSpatialRelTouches:
      return filter > 0 || row > 0;
    case vornSpatialRelOverlaps:
      return filter == row;
    case vornSpatialRelCrosses:
      return filter != row || filter == 1;
    case vornSpatialRelWithin:
      return row <= filter;
    case vornSpatialRelContains:
      return row >= filter;
    default:
      return true;
  }
}

void snapPoints(std::vector<WKSPoint>& points, double step) noexcept {
  if (step > 0 && !points.empty()) snap({&points[0].X, 2 * points.size()}, step);
}

// The filter geometry. Its other forms are built on first use, since most searches need only one of them.
class FilterShape {
 public:
  explicit FilterShape(Shape shape)
      : isRectangle(fillsBounds(shape)),
        planar(planarOf(isRectangle ? makeEnvelope(boundsOf(shape)) : std::move(shape))) {
    if (planar.points.empty()) return;
    dimension = evidentDimension(planar);
    if (!dimension) dimension = dimensionOf(valid());
  }

  // A point is on the border of a filter that is no area. A polygon must not have collapsed.
  Location locate(WKSPoint point) {
    if (isRectangle) {
      const WKSEnvelope& box = planar.bounds;
      if (box.XMin < point.X && point.X < box.XMax && box.YMin < point.Y && point.Y < box.YMax) return Location::Inside;
      return box.Contains({point.X, point.Y, point.X, point.Y}) ? Location::Border : Location::Outside;
    }
    if (isPoints(planar))
      return hasPartStartIn({point.X, point.Y, point.X, point.Y}) ? Location::Border : Location::Outside;
    if (!locator_) locator_.emplace(planar);
    return locator_->locate(point);
  }
  // Returns true if the predicate holds for the first point of any part, if that lies within the bounds. Each point of
  // a multipoint is a part.
  template <class Predicate>
  bool anyPartStart(const WKSEnvelope& bounds, Predicate&& predicate) {
    if (partStarts_.empty()) {
      partStarts_ = isPoints(planar) ? planar.points : std::vector{planar.points[0]};
      for (const uint32_t start : planar.breaks) partStarts_.push_back(planar.points[start]);
      std::ranges::sort(partStarts_, {}, &WKSPoint::X);
    }
    for (auto at = std::ranges::lower_bound(partStarts_, bounds.XMin, {}, &WKSPoint::X);
         at != partStarts_.end() && at->X <= bounds.XMax; ++at)
      if (bounds.YMin <= at->Y && at->Y <= bounds.YMax && predicate(*at)) return true;
    return false;
  }
  bool hasPartStartIn(const WKSEnvelope& bounds) {
    return anyPartStart(bounds, [](WKSPoint) { return true; });
  }
  const GEOSGeometry* valid() {
    if (valid_) return valid_.get();
    GeosGeometry given = toGeos(planar);
    if (GEOSisValid_r(geos(), given.get()) != 1) {
      lines_ = ringsToGeos(planar);
      preparedLines_ = prepare(lines_.get());
      given = madeValid(std::move(given));
    }
    valid_ = std::move(given);
    return valid_.get();
  }
  const GEOSPreparedGeometry* prepared() {
    if (!prepared_) prepared_ = prepare(valid());
    return prepared_.get();
  }
  bool intersects(const GeosGeometry& other) {
    return checked(GEOSPreparedIntersects_r(geos(), prepared(), other.get())) ||
           (preparedLines_ && checked(GEOSPreparedIntersects_r(geos(), preparedLines_.get(), other.get())));
  }
  // Locates a point that lies on a ring. The repair removes spikes, and the rings between parts that adjoin.
  Location locateInRepaired(WKSPoint point) {
    const GeosGeometry place = rectangleToGeos({point.X, point.Y, point.X, point.Y});
    if (checked(GEOSPreparedContains_r(geos(), prepared(), place.get()))) return Location::Inside;
    return checked(GEOSPreparedIntersects_r(geos(), prepared(), place.get())) ? Location::Border : Location::Outside;
  }

  const bool isRectangle;  // it may have no width or no height
  const PlanarShape planar;
  std::optional<int> dimension;  // empty for an empty filter

 private:
  std::optional<PointLocator> locator_;
  std::vector<WKSPoint> partStarts_;  // ordered by X
  GeosGeometry valid_;
  GeosGeometry lines_;  // the rings or paths as they were given; null unless the filter needed a repair
  GeosPrepared prepared_, preparedLines_;  // declared after the geometries, so that they are destroyed first
};

}  // namespace

class SpatialTest final : public Implements<SpatialTest, IClassSpatialTest, Also<ISpatialTest, IClassSpatialTest>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SpatialTest, .name = u"SpatialTest"};

  HRESULT Init(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern) noexcept override {
    return InitForClass(filter, relation, pattern, nullptr, nullptr);
  }
  HRESULT InitForClass(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern, ISpatialReference* stored,
                       ISpatialReference* assumed) noexcept override;
  HRESULT QuerySearchBounds(WKSEnvelope* bounds) noexcept override;
  HRESULT PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept override;
  HRESULT Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept override;

 private:
  using Verdict = std::optional<bool>;  // empty if the question is still open

  HRESULT testBlob(const void* data, uint32_t size, const WKSEnvelope& bounds, VARIANT_BOOL* passes) noexcept;
  Verdict testBounds(const WKSEnvelope& bounds);
  bool testRow();
  Verdict testPointsInFilter(std::span<const WKSPoint> points);
  Verdict testFilterPointInRow() const;
  bool isFilterDeepInRow();
  bool intersectsRow();
  bool testValidRow(const GEOSGeometry* row);
  char evaluate(const GEOSGeometry* filter, const GEOSPreparedGeometry* prepared, const GEOSGeometry* row) const;
  double retryStep() const noexcept;

  vornSpatialRelEnum relation_ = vornSpatialRelUndefined;
  std::string pattern_;
  bool mustMeet_ = false;  // only a shape that shares a point with the filter can pass
  System system_ = undefinedSystem();
  double gridStep_ = 0;  // 0 if shapes are not snapped
  WKSEnvelope bounds_;
  std::unique_ptr<FilterShape> filter_;
  PlanarShape row_;  // the shape that is being tested
};

HRESULT SpatialTest::InitForClass(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern,
                                  ISpatialReference* stored, ISpatialReference* assumed) noexcept {
  return attempt<ISpatialTest>([&] {
    std::string rule;
    if (relation == vornSpatialRelRelation) rule = readPattern(view(pattern));
    const Reference* const target = stored ? &referenceOf(stored) : nullptr;
    const double step = target ? gridStep(*target) : 0;
    Shape shape;
    if (relation != vornSpatialRelUndefined) {
      const GeometryCore& given = coreOf(filter);
      shape = given.shape;
      if (shape.type == vornGeometryMultiPatch) throw Failure(error::GeometryTypeUnsupported);
      ISpatialReference* const source = given.reference ? given.reference.get() : assumed;
      // What lies on the date line is inside a filter around it. But no row reaches beyond that line, so this must not
      // hold for relations that depend on what of the filter lies outside the row.
      const bool isAroundRow = relation == vornSpatialRelWithin || relation == vornSpatialRelTouches ||
                               relation == vornSpatialRelCrosses ||
                               (relation == vornSpatialRelRelation && rule[2] == '*' && rule[5] == '*');
      if (source && target)
        shape = projectedFilter(std::move(shape), referenceOf(source).system, *target,
                                isAroundRow ? Cuts::Inside : Cuts::Border);
      snapPoints(shape.points, step);
    }
    filter_ = std::make_unique<FilterShape>(std::move(shape));
    bounds_ = filter_->planar.bounds;
    relation_ = relation;
    pattern_ = std::move(rule);
    system_ = target ? target->system : undefinedSystem();
    gridStep_ = step;
    // A pattern that requires no common point may match shapes far from the filter.
    const auto requiresCommonPoint = [&](size_t place) { return pattern_[place] != '*' && pattern_[place] != 'F'; };
    mustMeet_ = relation != vornSpatialRelUndefined &&
                (relation != vornSpatialRelRelation || requiresCommonPoint(0) || requiresCommonPoint(1) ||
                 requiresCommonPoint(3) || requiresCommonPoint(4));
  });
}

HRESULT SpatialTest::QuerySearchBounds(WKSEnvelope* bounds) noexcept {
  if (!bounds) return E_POINTER;
  *bounds = bounds_;
  return mustMeet_ ? S_OK : S_FALSE;
}

HRESULT SpatialTest::PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept {
  if (!passes || (!data && size)) return E_POINTER;
  const WKSEnvelope bounds = blobBounds(data, size);
  // Most rows of a search are rejected here.
  if (mustMeet_ && areDisjoint(bounds, bounds_)) return answer(passes, false);
  return testBlob(data, size, bounds, passes);
}

HRESULT SpatialTest::testBlob(const void* data, uint32_t size, const WKSEnvelope& bounds,
                              VARIANT_BOOL* passes) noexcept {
  const auto readRow = [&] {
    try {
      readBlob(data, size, row_);
    } catch (const Failure& damage) {
      throw Failure(E_INVALIDARG, damage.message);
    }
  };
  return guard([&] {
    // Empty bounds mean an empty shape or a damaged blob; reading the blob tells them apart.
    if (bounds.IsEmpty() && size) readRow();
    if (const Verdict verdict = testBounds(bounds)) return answer(passes, *verdict);
    readRow();
    return answer(passes, testRow());
  });
}

HRESULT SpatialTest::Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept {
  if (!passes) return E_POINTER;
  return guard([&] {
    const GeometryCore& given = coreOf(shape);
    const System& system = given.reference ? referenceOf(given.reference.get()).system : system_;
    if (!needsProjection(system, system_)) {  // the bounds may decide without a copy of the shape
      const WKSEnvelope bounds = boundsOf(given.shape);
      double sides[] = {bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax};
      if (gridStep_ > 0) snap(sides, gridStep_);
      if (const Verdict verdict = testBounds({sides[0], sides[1], sides[2], sides[3]})) return answer(passes, *verdict);
    }
    Shape copy = given.shape;
    project(copy, system, system_);
    snapPoints(copy.points, gridStep_);
    row_ = planarOf(std::move(copy));
    const Verdict verdict = testBounds(row_.bounds);
    return answer(passes, verdict ? *verdict : testRow());
  });
}

SpatialTest::Verdict SpatialTest::testBounds(const WKSEnvelope& bounds) {
  if (relation_ == vornSpatialRelUndefined) return true;
  if (bounds.IsEmpty() || (mustMeet_ && !bounds_.Intersects(bounds))) return false;
  // The bounds of a point are the point itself.
  if (isOnePoint(bounds))
    if (const Verdict verdict = testPointsInFilter(std::array{WKSPoint{bounds.XMin, bounds.YMin}})) return verdict;
  switch (relation_) {
    case vornSpatialRelIntersects:
      return filter_->isRectangle && bounds_.Contains(bounds) ? Verdict(true) : Verdict();
    case vornSpatialRelEnvelopeIntersects:
    case vornSpatialRelIndexIntersects:
      if (isPoints(filter_->planar)) return filter_->hasPartStartIn(bounds);
      return filter_->isRectangle || filter_->intersects(rectangleToGeos(bounds));
    case vornSpatialRelWithin:
      return bounds_.Contains(bounds) ? Verdict() : Verdict(false);
    case vornSpatialRelContains:
      return bounds.Contains(bounds_) ? Verdict() : Verdict(false);
    case vornSpatialRelTouches:
    case vornSpatialRelOverlaps:
    case vornSpatialRelCrosses:
    case vornSpatialRelRelation:
      return {};
    default:  // an unknown relation matches no shape
      return false;
  }
}

SpatialTest::Verdict SpatialTest::testPointsInFilter(std::span<const WKSPoint> points) {
  const bool asksToMeet = relation_ == vornSpatialRelIntersects || relation_ == vornSpatialRelEnvelopeIntersects ||
                          relation_ == vornSpatialRelIndexIntersects;
  if (!filter_->planar.hasRings() && filter_->dimension < 2 && mustMeet_) {
    const auto isInFilter = [&](WKSPoint point) { return filter_->locate(point) != Location::Outside; };
    const bool meets = std::ranges::any_of(points, isInFilter);
    return asksToMeet || !meets ? Verdict(meets) : Verdict();
  }
  if (filter_->dimension != 2) return {};
  bool inside = false, border = false, outside = false;
  for (const WKSPoint point : points) {
    Location location = filter_->locate(point);
    if (asksToMeet && location != Location::Outside) return true;
    if (location == Location::Border && !filter_->isRectangle) location = filter_->locateInRepaired(point);
    inside |= location == Location::Inside;
    border |= location == Location::Border;
    outside |= location == Location::Outside;
  }
  if (relation_ == vornSpatialRelRelation) {
    // The dimensions that the inside, the border and the outside of an area have in common with those of points.
    const auto point = [](bool exists) { return exists ? '0' : 'F'; };
    const std::string matrix{point(inside), 'F', '2', point(border), 'F', '1', point(outside), 'F', '2'};
    return checked(GEOSRelatePatternMatch_r(geos(), matrix.c_str(), pattern_.c_str()));
  }
  return (relation_ == vornSpatialRelWithin && inside && !outside) ||
         (relation_ == vornSpatialRelTouches && border && !inside) ||
         (relation_ == vornSpatialRelCrosses && inside && outside);
}

SpatialTest::Verdict SpatialTest::testFilterPointInRow() const {
  if (!isOnePoint(bounds_) || !row_.hasRings() || !mustMeet_) return {};
  const Location location = locate(row_, {bounds_.XMin, bounds_.YMin});
  if (location == Location::Outside) return false;
  if (relation_ == vornSpatialRelIntersects) return true;
  if (location == Location::Border || relation_ == vornSpatialRelRelation) return {};
  return relation_ == vornSpatialRelContains;
}

// Returns true if the filter lies inside the row and meets none of its rings. The row need not be valid.
bool SpatialTest::isFilterDeepInRow() {
  constexpr size_t kMostParts = 16;  // each takes a pass over the row
  const PlanarShape& filter = filter_->planar;
  if (!row_.hasRings() || !row_.bounds.Contains(bounds_)) return false;
  if ((isPoints(filter) ? filter.points.size() : filter.breaks.size() + 1) > kMostParts) return false;
  return !filter_->anyPartStart(bounds_, [&](WKSPoint point) { return locate(row_, point) != Location::Inside; }) &&
         !filter_->intersects(ringsToGeos(row_));
}

// GEOS is not asked about the inside of a row, because it takes an area that a ring circles twice for a hole. Nor is it
// asked about points, because it compares each of them with every vertex.
bool SpatialTest::intersectsRow() {
  const auto isInRow = [&](WKSPoint point) { return locate(row_, point) != Location::Outside; };
  if (isPoints(filter_->planar) && (row_.hasRings() || isLine(row_)))
    return filter_->anyPartStart(row_.bounds, isInRow);
  if (!row_.hasRings()) return filter_->intersects(toGeos(row_));
  return filter_->intersects(ringsToGeos(row_)) || filter_->anyPartStart(row_.bounds, isInRow);
}

bool SpatialTest::testRow() {
  if (relation_ != vornSpatialRelIntersects && filter_->dimension)
    if (const auto dimension = evidentDimension(row_))
      if (!dimensionsAllow(relation_, *filter_->dimension, *dimension)) return false;
  if (isPoints(row_))
    if (const Verdict verdict = testPointsInFilter(row_.points)) return *verdict;
  if (const Verdict verdict = testFilterPointInRow()) return *verdict;
  if (relation_ == vornSpatialRelIntersects) return intersectsRow();

  if (relation_ != vornSpatialRelRelation) {
    if (isFilterDeepInRow()) return relation_ == vornSpatialRelContains;
    // GEOS evaluates this predicate on invalid rows as well.
    if (filter_->dimension == 2 && bounds_.Contains(row_.bounds) &&
        checked(GEOSPreparedContainsProperly_r(geos(), filter_->prepared(), toGeos(row_).get())))
      return relation_ == vornSpatialRelWithin;
  }
  return (!mustMeet_ || intersectsRow()) && testValidRow(madeValid(toGeos(row_)).get());
}

// GEOS may fail where two borders nearly coincide. Once both shapes have a grid vertex wherever they meet, it
// computes no new intersections and cannot fail in that way.
bool SpatialTest::testValidRow(const GEOSGeometry* row) {
  const char result = evaluate(filter_->valid(), filter_->prepared(), row);
  if (result != kGeosFailed) return result;
  const GeosGeometry nodedFilter = nodedOnGrid(filter_->valid(), row, retryStep());
  const GeosGeometry nodedRow = nodedOnGrid(row, filter_->valid(), retryStep());
  return checked(evaluate(nodedFilter.get(), prepare(nodedFilter.get()).get(), nodedRow.get()));
}

// Without a spatial reference, the grid keeps twelve digits.
double SpatialTest::retryStep() const noexcept {
  if (gridStep_ > 0) return gridStep_;
  const WKSEnvelope& row = row_.bounds;
  return gridStepFor(1e-11 * std::max({-row.XMin, -row.YMin, row.XMax, row.YMax, 1e-100}));
}

char SpatialTest::evaluate(const GEOSGeometry* filter, const GEOSPreparedGeometry* prepared,
                           const GEOSGeometry* row) const {
  const auto evaluateNearby = [&](Relation relation) {
    return relation(geos(), membersNear(filter, row_.bounds).get(), membersNear(row, bounds_).get());
  };
  switch (relation_) {
    case vornSpatialRelTouches:
      return evaluateNearby(GEOSTouches_r);
    case vornSpatialRelOverlaps:
      return evaluateNearby(GEOSOverlaps_r);
    case vornSpatialRelCrosses:
      return evaluateNearby(GEOSCrosses_r);
    case vornSpatialRelWithin:
      return GEOSPreparedContains_r(geos(), prepared, row);
    case vornSpatialRelContains:
      return GEOSPreparedContains_r(geos(), prepare(row).get(), filter);
    default:
      return GEOSRelatePattern_r(geos(), filter, row, pattern_.c_str());
  }
}

}  // namespace vorn::geometry

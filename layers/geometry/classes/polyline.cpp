#include "geometry/classes/vertex_class.h"
#include "geometry/shapes/split.h"

namespace vorn::geometry {
namespace {

// Enumerates the locations where a polyline passes near a point.
class Locations final : public Implements<Locations, IEnumLocation> {
 public:
  static constexpr ClassInfo about{.name = u"Locations"};
  Locations(std::vector<LinePosition> found, Ref<ISpatialReference> reference)
      : found_(std::move(found)), reference_(std::move(reference)) {}

  HRESULT Next(IPoint** point, int32_t* part, int32_t* segment) noexcept override {
    RETURN_IF_FAILED(clearOut(point));
    if (next_ == found_.size()) return S_FALSE;
    const LinePosition& location = found_[next_];
    return guard([&] {
      Shape place(vornGeometryPoint);
      place.points = {location.point};
      *point = makeGeometryAs<IPoint>(std::move(place), reference_).detach();
      if (part) *part = static_cast<int32_t>(location.part);
      if (segment) *segment = static_cast<int32_t>(location.segment);
      ++next_;
    });
  }
  HRESULT get_DistanceAlong(double* distance) noexcept override {
    if (!next_) return refuse<IEnumLocation>(E_FAIL, u"Next has not returned a location yet.");
    return answer(distance, found_[next_ - 1].along);
  }

 private:
  const std::vector<LinePosition> found_;
  const Ref<ISpatialReference> reference_;
  size_t next_ = 0;
};

// Enumerates the points at which a polyline was split.
class SplitInformation final : public Implements<SplitInformation, ISplitInformation> {
 public:
  static constexpr ClassInfo about{.name = u"SplitInformation"};
  SplitInformation(std::vector<Cut> cuts, std::vector<Shape> points, Ref<ISpatialReference> reference)
      : cuts_(std::move(cuts)), points_(std::move(points)), reference_(std::move(reference)) {}

  HRESULT Next(IPoint** point, int32_t* part, int32_t* segment) noexcept override {
    RETURN_IF_FAILED(clearOut(point));
    if (next_ == cuts_.size()) return S_FALSE;
    return guard([&] {
      *point = makeGeometryAs<IPoint>(points_[next_], reference_).detach();
      if (part) *part = static_cast<int32_t>(cuts_[next_].part);
      if (segment) *segment = static_cast<int32_t>(cuts_[next_].segment);
      ++next_;
    });
  }
  HRESULT Reset() noexcept override {
    next_ = 0;
    return S_OK;
  }
  HRESULT get_SplitHappened(VARIANT_BOOL* happened) noexcept override { return answer(happened, !cuts_.empty()); }

 private:
  const std::vector<Cut> cuts_;
  const std::vector<Shape> points_;
  const Ref<ISpatialReference> reference_;
  size_t next_ = 0;
};

}  // namespace

class Polyline final
    : public PartClass<Polyline, vornGeometryPolyline, IPolylineSimplify, Also<IPolyline, IPolylineSimplify>,
                       ILocationQuery, ISplitAtDistances, ISplitAtPoints> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Polyline, .name = u"Polyline", .xmlType = u"Polyline"};

  HRESULT SimplifyLine() noexcept override { return Simplify(); }

  HRESULT SplitAtPoint(IPoint* point, VARIANT_BOOL project, VARIANT_BOOL createPart, VARIANT_BOOL* happened,
                       int32_t* newPart, int32_t* newSegment) noexcept override {
    if (!happened || !newPart || !newSegment) return E_POINTER;
    *happened = VARIANT_FALSE;
    return attempt<IPolyline>([&] {
      const WKSPoint place = positionOf(point);
      double reach = project ? std::numeric_limits<double>::infinity() : toleranceOf(core_);
      std::vector<LinePosition> found = locationsNear(core_.shape, place, reach);
      if (found.empty()) return;
      // The nearest location may be the end of a part, where nothing is cut. If that part ends on the line, then the
      // line passes there as well, apart from rounding errors. The tolerance alone may reach too far, since the unit
      // may be a degree. Without a coordinate system, allow for degrees with seven decimals: 20,000 times roundingOf is
      // still at most 40 centimetres.
      const double nearest = std::ranges::min(found, {}, &LinePosition::distance).distance;
      const double rounding = (core_.reference ? 100 : 20'000) * roundingOf(core_);
      reach = std::min(reach, nearest + std::min(toleranceOf(core_), rounding));
      found = locationsNear(core_.shape, place, reach);
      std::ranges::sort(found, {}, &LinePosition::distance);
      for (const LinePosition& location : found) {
        const std::vector<Cut> cuts = cut({cutPlaceAt(location, place)}, createPart);
        if (cuts.empty()) continue;
        *happened = VARIANT_TRUE;
        *newPart = static_cast<int32_t>(cuts[0].part);
        *newSegment = static_cast<int32_t>(cuts[0].segment);
        return;
      }
    });
  }
  HRESULT FindLocations(int32_t, double tolerance, IPoint* point, VARIANT_BOOL, int32_t*,
                        IEnumLocation** locations) noexcept override {
    return produce<ILocationQuery>(locations, [&] {
      if (!(tolerance >= 0)) throw Failure(E_INVALIDARG, u"The tolerance must be zero or positive.");
      auto found = locationsNear(core_.shape, positionOf(point), tolerance);
      return make<Locations, IEnumLocation>(std::move(found), core_.reference);
    });
  }
  HRESULT SplitAtDistances(int32_t count, const double* distances, VARIANT_BOOL asRatio, VARIANT_BOOL createParts,
                           ISplitInformation** result) noexcept override {
    return produce<ISplitAtDistances>(result, [&] {
      if (!distances && count) throw Failure(E_POINTER);
      if (count < 0) throw Failure(E_INVALIDARG, u"The count is negative.");
      const double whole = asRatio ? lengthOf(core_.shape) : 1;
      std::vector<CutPlace> places;
      for (const double distance : std::span(distances, count)) places.push_back({distance * whole});
      return split(std::move(places), createParts);
    });
  }
  HRESULT SplitAtPoints(IEnumVertex* points, VARIANT_BOOL project, VARIANT_BOOL createParts, double cutoff,
                        ISplitInformation** result) noexcept override {
    return produce<ISplitAtPoints>(result, [&] {
      if (!points) throw Failure(E_POINTER);
      std::vector<CutPlace> places;
      for (Ref<IPoint> point; fetched(points->Next(point.out(), nullptr, nullptr));) {
        const WKSPoint place = positionOf(point.get());
        for (const LinePosition& location : locationsNear(core_.shape, place, project ? cutoff : toleranceOf(core_)))
          places.push_back(cutPlaceAt(location, place));
      }
      return split(std::move(places), createParts);
    });
  }

 private:
  static WKSPoint positionOf(IPoint* point) { return pointShapeOf(point).points[0]; }

  // Returns where to cut the line at a point that it passes at this location. If the two are no farther apart than
  // rounding to the grid explains, the new vertex is the point itself: otherwise it may be rounded to the next step of
  // the grid, and the pieces would not touch a feature that lies at the point.
  CutPlace cutPlaceAt(const LinePosition& location, WKSPoint point) const {
    if (location.distance > 2 * roundingOf(core_)) return {location.along};
    return {location.along, point};
  }
  std::vector<Cut> cut(std::vector<CutPlace> places, bool newParts) {
    std::vector<Cut> cuts = cutAt(core_.shape, std::move(places), newParts);
    core_.modified |= !cuts.empty();
    return cuts;
  }
  Ref<ISplitInformation> split(std::vector<CutPlace> places, bool newParts) {
    std::vector<Cut> cuts = cut(std::move(places), newParts);
    std::vector<Shape> points;
    for (const Cut& cut : cuts)
      points.push_back(Shape::pointAt(core_.shape, core_.shape.part(cut.part).begin + cut.segment));
    return make<SplitInformation, ISplitInformation>(std::move(cuts), std::move(points), core_.reference);
  }
};

}  // namespace vorn::geometry

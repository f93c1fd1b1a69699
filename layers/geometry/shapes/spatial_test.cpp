// The spatial condition of a search. It compares bounds first, and tests the exact shape only if they do not
// decide.
#include <string>

#include "geometry/classes/native.h"
#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::geometry {
namespace {

// Returns false if either envelope is empty, so that the caller examines that case further.
bool areDisjoint(const WKSEnvelope& a, const WKSEnvelope& b) noexcept {
  return a.XMin > b.XMax || b.XMin > a.XMax || a.YMin > b.YMax || b.YMin > a.YMax;
}

}  // namespace

class SpatialTest final : public Implements<SpatialTest, ISpatialTest> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SpatialTest, .name = u"SpatialTest"};

  HRESULT Init(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern) noexcept override;
  HRESULT QuerySearchBounds(WKSEnvelope* bounds) noexcept override;
  HRESULT PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept override;
  HRESULT Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept override;

 private:
  enum class Verdict { No, Yes, NeedsExactTest };
  Verdict testBounds(const WKSEnvelope& bounds) const noexcept;
  template <class MakeShape>
  HRESULT decide(const WKSEnvelope& bounds, VARIANT_BOOL* passes, MakeShape&& makeShape) const noexcept;
  bool holdsFor(const GEOSGeometry* shape) const;
  char evaluate(const GEOSGeometry* shape) const noexcept;

  vornSpatialRelEnum relation_ = vornSpatialRelUndefined;
  std::string pattern_;
  WKSEnvelope bounds_;
  bool isRectangle_ = false;
  bool boundsMustMeet_ = false;
  GeosGeometry filter_;
  GeosPrepared prepared_;  // declared after filter_, which it refers to, so that it is destroyed first
  PlanarShape row_;
};

HRESULT SpatialTest::Init(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern) noexcept {
  return attempt<ISpatialTest>([&] {
    std::string rule;
    if (relation == vornSpatialRelRelation) rule = readPattern(view(pattern));
    GeosGeometry geometry;
    WKSEnvelope bounds;
    bool rectangle = false;
    if (relation != vornSpatialRelUndefined) {
      const Shape& shape = coreOf(filter).shape;
      bounds = boundsOf(shape);
      rectangle = shape.type == vornGeometryEnvelope ||
                  (shape.type == vornGeometryPolygon && shape.points.size() == 5 && areaOf(shape) == bounds.Area());
      geometry = toGeos(shape);
      if (GEOSisValid_r(geos(), geometry.get()) != 1) geometry = repaired(geometry.get());
    }
    prepared_.reset(geometry ? GEOSPrepare_r(geos(), geometry.get()) : nullptr);
    filter_ = std::move(geometry);
    relation_ = relation;
    pattern_ = std::move(rule);
    bounds_ = bounds;
    isRectangle_ = rectangle;
    // A pattern that requires no common point may match shapes far from the filter.
    const auto requiresCommonPoint = [&](size_t place) { return pattern_[place] != '*' && pattern_[place] != 'F'; };
    boundsMustMeet_ = relation != vornSpatialRelUndefined &&
                      (relation != vornSpatialRelRelation || requiresCommonPoint(0) || requiresCommonPoint(1) ||
                       requiresCommonPoint(3) || requiresCommonPoint(4));
  });
}

HRESULT SpatialTest::QuerySearchBounds(WKSEnvelope* bounds) noexcept {
  if (!bounds) return E_POINTER;
  *bounds = bounds_;
  return boundsMustMeet_ ? S_OK : S_FALSE;
}

SpatialTest::Verdict SpatialTest::testBounds(const WKSEnvelope& bounds) const noexcept {
  if (relation_ == vornSpatialRelUndefined) return Verdict::Yes;
  if (bounds.IsEmpty() || (boundsMustMeet_ && !bounds_.Intersects(bounds))) return Verdict::No;
  switch (relation_) {
    case vornSpatialRelIntersects:
      return isRectangle_ && bounds_.Contains(bounds) ? Verdict::Yes : Verdict::NeedsExactTest;
    case vornSpatialRelEnvelopeIntersects:
    case vornSpatialRelIndexIntersects:
      return isRectangle_ ? Verdict::Yes : Verdict::NeedsExactTest;
    case vornSpatialRelWithin:
      return bounds_.Contains(bounds) ? Verdict::NeedsExactTest : Verdict::No;
    case vornSpatialRelContains:
      return bounds.Contains(bounds_) ? Verdict::NeedsExactTest : Verdict::No;
    case vornSpatialRelTouches:
    case vornSpatialRelOverlaps:
    case vornSpatialRelCrosses:
    case vornSpatialRelRelation:
      return Verdict::NeedsExactTest;
    default:
      return Verdict::No;
  }
}

// Evaluates the relation between the filter and the shape. Returns 0, 1, or 2 if GEOS fails.
char SpatialTest::evaluate(const GEOSGeometry* shape) const noexcept {
  const GEOSPreparedGeometry* filter = prepared_.get();
  switch (relation_) {
    case vornSpatialRelTouches:
      return GEOSPreparedTouches_r(geos(), filter, shape);
    case vornSpatialRelOverlaps:
      return GEOSPreparedOverlaps_r(geos(), filter, shape);
    case vornSpatialRelCrosses:
      return GEOSPreparedCrosses_r(geos(), filter, shape);
    case vornSpatialRelWithin:
      return GEOSPreparedContains_r(geos(), filter, shape);
    case vornSpatialRelContains:
      return GEOSPreparedWithin_r(geos(), filter, shape);
    case vornSpatialRelRelation:
      return GEOSRelatePattern_r(geos(), filter_.get(), shape, pattern_.c_str());
    default:
      return GEOSPreparedIntersects_r(geos(), filter, shape);
  }
}

// GEOS may fail on an invalid shape. Retry with a repaired copy, so that one bad row does not abort the search.
bool SpatialTest::holdsFor(const GEOSGeometry* shape) const {
  char result = evaluate(shape);
  if (result == 2) result = evaluate(repaired(shape).get());
  if (result == 2) throwGeosFailure();
  return result;
}

template <class MakeShape>
HRESULT SpatialTest::decide(const WKSEnvelope& bounds, VARIANT_BOOL* passes, MakeShape&& makeShape) const noexcept {
  const Verdict verdict = testBounds(bounds);
  if (verdict != Verdict::NeedsExactTest) return answer(passes, verdict == Verdict::Yes);
  const bool byBounds = relation_ == vornSpatialRelEnvelopeIntersects || relation_ == vornSpatialRelIndexIntersects;
  return guard([&] {
    const GeosGeometry shape = byBounds ? rectangleToGeos(bounds) : makeShape();
    return answer(passes, holdsFor(shape.get()));
  });
}

HRESULT SpatialTest::PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept {
  if (!passes || (!data && size)) return E_POINTER;
  const WKSEnvelope bounds = blobBounds(data, size);
  // Most rows of a search are rejected here.
  if (boundsMustMeet_ && areDisjoint(bounds, bounds_)) return answer(passes, false);
  // Empty bounds mean an empty shape or a damaged blob; reading the blob tells them apart.
  if (bounds.IsEmpty() && size) RETURN_IF_FAILED(guard([&] { readBlob(data, size, row_); }));
  return decide(bounds, passes, [&] {
    readBlob(data, size, row_);
    return toGeos(row_);
  });
}

HRESULT SpatialTest::Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept {
  if (!passes) return E_POINTER;
  return guard([&] {
    const Shape& value = coreOf(shape).shape;
    return decide(boundsOf(value), passes, [&] { return toGeos(value); });
  });
}

}  // namespace vorn::geometry

/*
 * Implements the envelope, a box that is stored as a shape with two points, the minimum corner and
 * then the maximum corner, or with none when empty. Single bounds are read and written exactly as
 * stored, while sizes, intersection and expansion start from the ordered bounds. Coordinate edits
 * go through set, which lets the base class work on a copy and update the modified flag.
 */
#include "geometry/classes/geometry_class.h"

namespace vorn::geometry {

class Envelope final : public GeometryClass<Envelope, vornGeometryEnvelope, IEnvelope, IArea> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Envelope, .name = u"Envelope", .xmlType = u"Envelope"};

  // The ordered bounds keep the width from turning negative: a stored XMin of 10 and XMax of 4
  // give 6.
  HRESULT get_Width(double* width) noexcept override {
    return answer(width, isEmpty() ? 0 : ordered().XMax - ordered().XMin);
  }
  HRESULT get_Height(double* height) noexcept override {
    return answer(height, isEmpty() ? 0 : ordered().YMax - ordered().YMin);
  }
  HRESULT get_LowerLeft(IPoint** point) noexcept override { return corner(point, 0); }
  HRESULT get_UpperRight(IPoint** point) noexcept override { return corner(point, 1); }

  HRESULT get_XMin(double* x) noexcept override { return answer(x, bounds().XMin); }
  HRESULT put_XMin(double x) noexcept override { return put(&WKSEnvelope::XMin, x); }
  HRESULT get_YMin(double* y) noexcept override { return answer(y, bounds().YMin); }
  HRESULT put_YMin(double y) noexcept override { return put(&WKSEnvelope::YMin, y); }
  HRESULT get_XMax(double* x) noexcept override { return answer(x, bounds().XMax); }
  HRESULT put_XMax(double x) noexcept override { return put(&WKSEnvelope::XMax, x); }
  HRESULT get_YMax(double* y) noexcept override { return answer(y, bounds().YMax); }
  HRESULT put_YMax(double y) noexcept override { return put(&WKSEnvelope::YMax, y); }
  HRESULT get_ZMin(double* z) noexcept override { return answer(z, zAt(0)); }
  HRESULT put_ZMin(double z) noexcept override { return putZAt(0, z); }
  HRESULT get_ZMax(double* z) noexcept override { return answer(z, zAt(1)); }
  HRESULT put_ZMax(double z) noexcept override { return putZAt(1, z); }
  HRESULT QueryWKSCoords(WKSEnvelope* out) noexcept override {
    if (!out) return E_POINTER;
    *out = bounds();
    return S_OK;
  }
  HRESULT PutWKSCoords(const WKSEnvelope* next) noexcept override {
    if (!next) return E_POINTER;
    return guard([&] { set(*next); });
  }

  // Gathers the corners of both shapes in one multipoint and takes its envelope. An empty shape is
  // skipped, so it adds nothing to the result. The multipoint gets its Z and M awareness from this
  // envelope, not from the other.
  HRESULT Union(IEnvelope* other) noexcept override {
    return attempt<IEnvelope>([&] {
      Shape corners(vornGeometryMultipoint);
      corners.setZAware(core_.shape.hasZ);
      corners.setMAware(core_.shape.hasM);
      for (const Shape* each : {&core_.shape, &coreOf(other).shape})
        if (!each->isEmpty()) corners.addParts(*each);
      replace(envelopeOf(corners));
    });
  }
  HRESULT Intersect(IEnvelope* other) noexcept override {
    return attempt<IEnvelope>([&] {
      // Both boxes are read before the edit. The overlap runs from the larger minimum to the
      // smaller maximum: 0 to 10 and 4 to 20 give 4 to 10.
      const WKSEnvelope more = boundsOf(coreOf(other).shape), own = ordered();
      if (!own.Intersects(more)) return check(SetEmpty());
      set({std::max(own.XMin, more.XMin), std::max(own.YMin, more.YMin), std::min(own.XMax, more.XMax),
           std::min(own.YMax, more.YMax)});
    });
  }
  HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) noexcept override {
    if (isEmpty()) return S_OK;
    const WKSEnvelope own = ordered();
    if (asRatio) {
      // Turns a ratio into the distance by which each side moves. A width of 10 with a ratio of
      // 1.5 gives 0.5 * 10 / 2 = 2.5, so the new width is 15. Without a ratio, dx is that distance
      // itself, and the width grows by twice dx.
      dx = (dx - 1) * (own.XMax - own.XMin) / 2;
      dy = (dy - 1) * (own.YMax - own.YMin) / 2;
    }
    const WKSEnvelope next{own.XMin - dx, own.YMin - dy, own.XMax + dx, own.YMax + dy};
    // A negative distance can push the sides past each other: 0 to 10 with dx = -6 gives 6 to 4,
    // which becomes empty. With -5 the sides meet at 5, and the envelope stays.
    if (next.XMin > next.XMax || next.YMin > next.YMax) return SetEmpty();
    return PutWKSCoords(&next);
  }

  HRESULT get_Area(double* area) noexcept override { return answer(area, areaOf(core_.shape)); }
  HRESULT get_Centroid(IPoint** centroid) noexcept override { return getCentroid(core_, centroid); }

 private:
  bool isEmpty() const noexcept { return core_.shape.isEmpty(); }
  // Returns the bounds as they were set: they may be out of order, or partly missing (NaN).
  WKSEnvelope bounds() const noexcept {
    const auto& corners = core_.shape.points;
    return corners.empty() ? WKSEnvelope() : WKSEnvelope{corners[0].X, corners[0].Y, corners[1].X, corners[1].Y};
  }
  WKSEnvelope ordered() const noexcept { return boundsOf(core_.shape); }
  double zAt(size_t corner) const noexcept {
    return core_.shape.z.empty() ? WKSEnvelope().XMin : core_.shape.z[corner];
  }

  void set(const WKSEnvelope& next) {
    change([&](Shape& shape) {
      shape.points = {{next.XMin, next.YMin}, {next.XMax, next.YMax}};
      // Keeps existing Z values when the bounds change, and fills in missing ones after the
      // envelope was empty. putZAt indexes z directly and relies on the two entries.
      if (shape.hasZ) shape.z.resize(2, WKSEnvelope().XMin);
      if (shape.hasM) shape.m.resize(2, WKSEnvelope().XMin);
    });
  }
  HRESULT put(double WKSEnvelope::*bound, double value) noexcept {
    // Starts from the stored bounds, not the ordered ones, so that a box can be moved one bound at
    // a time. Going from 0..10 to 20..30, setting XMin stores 20..10, and XMax then completes
    // 20..30. Ordering in between would end in 10..30.
    WKSEnvelope next = bounds();
    next.*bound = value;
    return PutWKSCoords(&next);
  }
  HRESULT putZAt(size_t corner, double z) noexcept {
    if (!core_.shape.hasZ) return refuse<IEnvelope>(error::GeometryHasNoZ);
    return guard([&] {
      // Creates the two corners, and with them the Z entries that the next lines index.
      if (core_.shape.points.empty()) set({});
      core_.modified |= core_.shape.z[corner] != z;
      core_.shape.z[corner] = z;
    });
  }
  HRESULT corner(IPoint** point, size_t index) noexcept {
    return produce<IEnvelope>(point, [&] {
      if (isEmpty()) throw Failure(E_FAIL, u"The envelope is empty.");
      return makeGeometryAs<IPoint>(Shape::pointAt(core_.shape, index), core_.reference);
    });
  }
};

}  // namespace vorn::geometry

// What geometries with many vertices offer: their points, and those of curves their length and parts.
#pragma once

#include "geometry/classes/geometry_class.h"
#include "geometry/shapes/heights.h"
#include "geometry/shapes/simplify.h"
#include "geometry/shapes/split.h"

namespace vorn::geometry {

HRESULT enumerateVertices(INativeGeometry* geometry, IEnumVertex** vertices) noexcept;

template <class Self, vornGeometryType kType, class Main, class... More>
class VertexClass : public GeometryClass<Self, kType, Main, IPointCollection, IZValues, IZSurface, More...> {
 public:
  HRESULT get_PointCount(int32_t* count) noexcept override { return answer(count, shape().vertexCount()); }
  HRESULT get_Point(int32_t index, IPoint** point) noexcept override {
    if (!point) return E_POINTER;
    *point = nullptr;
    if (!holds(index, 1)) return E_INVALIDARG;
    return guard(
        [&] { return handOut(point, Shape::pointAt(shape(), shape().vertexIndex(index)), this->core_.reference); });
  }
  HRESULT AddPoint(IPoint* point, const VARIANT* before, const VARIANT* after) noexcept override {
    RETURN_IF_FAILED(checkPlace(before, after));
    return guard([&] {
      const Shape& other = coreOf(point).shape;
      if (other.type != vornGeometryPoint || other.isEmpty()) throw Failure(E_INVALIDARG);
      if (shape().endsRing(other.points[0])) return;
      shape().add(other.points[0], other.hasZ ? other.z[0] : kNone, other.hasM ? other.m[0] : kNone);
      this->core_.modified = true;
    });
  }
  HRESULT AddWKSPoints(int32_t count, const WKSPoint* points) noexcept override {
    if (count < 0) return E_INVALIDARG;
    if (!points && count) return E_POINTER;
    if (!std::all_of(points, points + count, isFinite)) return E_INVALIDARG;
    return guard([&] {
      shape().makeRoomFor(static_cast<size_t>(count) + 2);  // with the closing vertex of a ring
      for (const WKSPoint& point : std::span(points, count))
        if (&point != &points[count - 1] || !shape().endsRing(point)) shape().add(point, kNone, kNone);
      this->core_.modified |= count > 0;
    });
  }
  HRESULT QueryWKSPoints(int32_t index, int32_t count, WKSPoint* points) noexcept override {
    if (!holds(index, count)) return E_INVALIDARG;
    if (!points && count) return E_POINTER;
    for (int32_t i = 0; i < count; ++i) points[i] = shape().points[shape().vertexIndex(index + i)];
    return S_OK;
  }
  HRESULT get_EnumVertices(IEnumVertex** vertices) noexcept override { return enumerateVertices(this, vertices); }

  HRESULT get_HasVerticalSegments(VARIANT_BOOL* has) noexcept override {
    return answer(has, hasVerticalSegments(shape()));
  }
  HRESULT FillMissingZs() noexcept override {
    this->core_.modified |= fillMissingZs(shape());
    return S_OK;
  }
  HRESULT SetConstantZ(double z) noexcept override {
    return guard([&] {
      this->change([&](Shape& next) {
        next.setZAware(true);
        std::ranges::fill(next.z, z);
      });
    });
  }
  HRESULT TakeZsFromPlane(IGeometry* source, VARIANT_BOOL* taken) noexcept override {
    return guard([&] {
      const bool done = takeZsFromPlane(shape(), coreOf(source).shape);
      this->core_.modified |= done;
      return answer(taken, done);
    });
  }

 protected:
  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  Shape& shape() noexcept { return this->core_.shape; }
  bool holds(int32_t index, int32_t count) noexcept {
    return index >= 0 && count >= 0 && static_cast<size_t>(index) + count <= shape().vertexCount();
  }
};

// What a line with a start and an end offers, over its other operations.
template <class Base>
class CurveOperations : public Base {
 public:
  HRESULT get_Length(double* length) noexcept override { return answer(length, lengthOf(this->core_.shape)); }
  HRESULT get_Length3D(double* length) noexcept override { return answer(length, length3DOf(this->core_.shape)); }
  HRESULT get_StartPoint(IPoint** point) noexcept override { return end(point, 0); }
  HRESULT get_EndPoint(IPoint** point) noexcept override { return end(point, this->core_.shape.points.size() - 1); }
  HRESULT QueryPointAlong(int32_t extension, double distance, VARIANT_BOOL asRatio, IPoint* point) noexcept override {
    if (extension != 0) return E_INVALIDARG;
    return guard([&] {
      GeometryCore& target = coreOf(point);
      if (target.shape.type != vornGeometryPoint) throw Failure(E_INVALIDARG);
      target.shape = pointAlong(this->core_.shape, distance, asRatio);
      target.reference = this->core_.reference;
      target.modified = true;
    });
  }

 private:
  HRESULT end(IPoint** point, size_t index) noexcept {
    if (this->core_.shape.points.empty()) return point ? (*point = nullptr, E_FAIL) : E_POINTER;
    return guard([&] { return handOut(point, Shape::pointAt(this->core_.shape, index), this->core_.reference); });
  }
};

template <class Self, vornGeometryType kType, class Main, class... More>
using CurveClass = CurveOperations<VertexClass<Self, kType, Main, Also<ICurve, Main>, ILength3D, More...>>;

// Lines and polygons, which have parts.
template <class Self, vornGeometryType kType, class Main, class... More>
class PartClass : public CurveClass<Self, kType, Main, IGeometryCollection, ISegmentFacet, ITopologyFlag,
                                    IVertexDensity, ISimplicityReason, Also<ISimplicity, ISimplicityReason>, More...> {
 public:
  HRESULT get_GeometryCount(int32_t* count) noexcept override { return answer(count, this->shape().partCount()); }
  HRESULT get_Geometry(int32_t index, IGeometry** part) noexcept override {
    if (!part) return E_POINTER;
    *part = nullptr;
    if (index < 0 || static_cast<size_t>(index) >= this->shape().partCount()) return E_INVALIDARG;
    return guard([&] { return handOut(part, this->shape().extractPart(index), this->core_.reference); });
  }
  HRESULT AddGeometry(IGeometry* part, const VARIANT* before, const VARIANT* after) noexcept override {
    RETURN_IF_FAILED(checkPlace(before, after));
    return guard([&] {
      const Shape& other = coreOf(part).shape;
      if (other.type != (this->shape().hasRings() ? vornGeometryRing : vornGeometryPath)) throw Failure(E_INVALIDARG);
      if (this->shape().isEmpty()) {  // the pieces of a split are made of nothing but their parts
        this->shape().setZAware(this->shape().hasZ || other.hasZ);
        this->shape().setMAware(this->shape().hasM || other.hasM);
      }
      this->shape().addParts(other);
      this->core_.modified |= !other.isEmpty();
    });
  }

  HRESULT SetRectangle(IEnvelope* envelope) noexcept override {
    return guard([&] {
      const GeometryCore& source = coreOf(envelope);
      Shape next = rectangleOf(boundsOf(source.shape));
      next.type = kType;
      next.setZAware(this->shape().hasZ);
      next.setMAware(this->shape().hasM);
      this->replace(std::move(next));
      if (source.reference) this->core_.reference = source.reference;
    });
  }
  HRESULT get_HasCurvedSegments(VARIANT_BOOL* has) noexcept override { return answer(has, false); }

  HRESULT Densify(double longestSegment) noexcept override {
    if (!(longestSegment > 0)) return E_INVALIDARG;
    return attempt<IVertexDensity>([&] { this->replace(densified(this->shape(), longestSegment)); });
  }
  HRESULT Generalize(double offset) noexcept override {
    if (!(offset > 0)) return E_INVALIDARG;
    return guard([&] { this->core_.modified |= generalize(this->shape(), offset); });
  }

  HRESULT get_TopologyFlag(VARIANT_BOOL* flag) noexcept override { return answer(flag, topologyFlag_); }
  HRESULT put_TopologyFlag(VARIANT_BOOL flag) noexcept override {
    topologyFlag_ = flag != VARIANT_FALSE;
    return S_OK;
  }
  HRESULT Simplify() noexcept override {
    return guard([&] { this->core_.modified |= simplify(this->core_.shape); });
  }
  HRESULT get_IsSimple(VARIANT_BOOL* simple) noexcept override {
    int32_t reason = 0;
    return QueryIsSimple(&reason, simple);
  }
  HRESULT put_IsKnownSimple(VARIANT_BOOL) noexcept override { return S_OK; }  // every question looks anew
  HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept override {
    return isSimple(this->core_.shape, reason, simple);
  }

 private:
  bool topologyFlag_ = false;
};

}  // namespace vorn::geometry

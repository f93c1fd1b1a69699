// What geometries with many vertices offer: their points, and those of curves their length and parts.
#pragma once

#include "geometry/geometry_class.h"

namespace vorn::geometry {

HRESULT enumerateVertices(INativeGeometry* geometry, IEnumVertex** vertices) noexcept;

// Self is the concrete class. IPointCollection joins the interface list here, and More lets
// CurveClass and PartClass append theirs.
template <class Self, vornGeometryType kType, class Main, class... More>
class VertexClass : public GeometryClass<Self, kType, Main, IPointCollection, More...> {
 public:
  HRESULT get_PointCount(int32_t* count) noexcept override { return answer(count, shape().vertexCount()); }
  HRESULT get_Point(int32_t index, IPoint** point) noexcept override {
    if (!holds(index, 1)) return E_INVALIDARG;
    // The caller's index counts vertices; vertexIndex turns it into a position in the stored
    // points. The new point is given this geometry's reference.
    return guard(
        [&] { return handOut(point, Shape::pointAt(shape(), shape().vertexIndex(index)), this->core_.reference); });
  }
  HRESULT AddPoint(IPoint* point, const VARIANT* before, const VARIANT* after) noexcept override {
    RETURN_IF_FAILED(checkPlace(before, after));
    return guard([&] {
      const Shape& other = coreOf(point).shape;
      if (other.type != vornGeometryPoint || other.isEmpty()) throw Failure(E_INVALIDARG);
      // A dimension that the point lacks is passed on as NaN.
      shape().add(other.points[0], other.hasZ ? other.z[0] : kNone, other.hasM ? other.m[0] : kNone);
      this->core_.modified = true;
    });
  }
  HRESULT AddWKSPoints(int32_t count, const WKSPoint* points) noexcept override {
    if (count < 0) return E_INVALIDARG;
    if (!points && count) return E_POINTER;
    // A negative count must not reach this pointer arithmetic, and null gets here only with count
    // 0. Testing all the points before adding the first means that one bad coordinate leaves the
    // shape unchanged.
    if (!std::all_of(points, points + count, isFinite)) return E_INVALIDARG;
    return guard([&] {
      shape().makeRoomFor(static_cast<size_t>(count) + 2);  // with the closing vertex of a ring
      for (const WKSPoint& point : std::span(points, count)) shape().add(point, kNone, kNone);
      // A call with count 0 neither marks the geometry as modified nor clears an earlier mark.
      this->core_.modified |= count > 0;
    });
  }
  HRESULT QueryWKSPoints(int32_t index, int32_t count, WKSPoint* points) noexcept override {
    // With count 0 an index equal to the vertex count still passes, and no buffer is needed.
    if (!holds(index, count)) return E_INVALIDARG;
    if (!points && count) return E_POINTER;
    for (int32_t i = 0; i < count; ++i) points[i] = shape().points[shape().vertexIndex(index + i)];
    return S_OK;
  }
  HRESULT get_EnumVertices(IEnumVertex** vertices) noexcept override { return enumerateVertices(this, vertices); }

 protected:
  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  Shape& shape() noexcept { return this->core_.shape; }
  // Tests that the vertices from index up to, but not including, index + count exist. With 5
  // vertices, (3, 2) holds because 5 <= 5, (4, 2) fails with 6, and (5, 0) holds. Adding as size_t
  // keeps two large values from overflowing int32_t.
  bool holds(int32_t index, int32_t count) noexcept {
    return index >= 0 && count >= 0 && static_cast<size_t>(index) + count <= shape().vertexCount();
  }
};

// Also<ICurve, Main> makes a query for ICurve return Main's pointer, so Main must derive from
// ICurve.
template <class Self, vornGeometryType kType, class Main, class... More>
class CurveClass : public VertexClass<Self, kType, Main, Also<ICurve, Main>, ILength3D, More...> {
 public:
  HRESULT get_Length(double* length) noexcept override { return answer(length, lengthOf(this->shape())); }
  HRESULT get_Length3D(double* length) noexcept override { return answer(length, length3DOf(this->shape())); }
  HRESULT get_StartPoint(IPoint** point) noexcept override { return end(point, 0); }
  // For an empty shape the subtraction wraps around, but end returns before it uses the index.
  HRESULT get_EndPoint(IPoint** point) noexcept override { return end(point, this->shape().points.size() - 1); }
  HRESULT QueryPointAlong(int32_t extension, double distance, VARIANT_BOOL asRatio, IPoint* point) noexcept override {
    if (extension != 0) return E_INVALIDARG;
    return guard([&] {
      GeometryCore& target = coreOf(point);
      if (target.shape.type != vornGeometryPoint) throw Failure(E_INVALIDARG);
      // Fills the caller's point instead of creating one. If pointAlong throws, the target keeps
      // its old shape, reference and mark.
      target.shape = pointAlong(this->shape(), distance, asRatio);
      target.reference = this->core_.reference;
      target.modified = true;
    });
  }

 private:
  HRESULT end(IPoint** point, size_t index) noexcept {
    if (this->shape().points.empty()) return point ? (*point = nullptr, E_FAIL) : E_POINTER;
    return guard([&] { return handOut(point, Shape::pointAt(this->shape(), index), this->core_.reference); });
  }
};

// Lines and polygons, which have parts.
template <class Self, vornGeometryType kType, class Main, class... More>
class PartClass : public CurveClass<Self, kType, Main, IGeometryCollection, More...> {
 public:
  HRESULT get_GeometryCount(int32_t* count) noexcept override { return answer(count, this->shape().partCount()); }
  HRESULT get_Geometry(int32_t index, IGeometry** part) noexcept override {
    if (index < 0 || static_cast<size_t>(index) >= this->shape().partCount()) return E_INVALIDARG;
    return guard([&] { return handOut(part, this->shape().extractPart(index), this->core_.reference); });
  }
  HRESULT AddGeometry(IGeometry* part, const VARIANT* before, const VARIANT* after) noexcept override {
    RETURN_IF_FAILED(checkPlace(before, after));
    return guard([&] {
      const Shape& other = coreOf(part).shape;
      // A shape with rings takes only rings, any other only paths, so a whole polygon or line is
      // refused.
      if (other.type != (this->shape().hasRings() ? vornGeometryRing : vornGeometryPath)) throw Failure(E_INVALIDARG);
      this->shape().addParts(other);
      this->core_.modified |= !other.isEmpty();
    });
  }
};

}  // namespace vorn::geometry

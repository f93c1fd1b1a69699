// Base classes for geometries with many vertices. They implement access to points, curve measures and parts.
#pragma once

#include "geometry/classes/geometry_class.h"
#include "geometry/shapes/heights.h"
#include "geometry/shapes/simplify.h"
#include "geometry/shapes/split.h"

namespace vorn::geometry {

HRESULT enumerateVertices(INativeGeometry* geometry, IEnumVertex** vertices) noexcept;

// Callers' indexes run from 0 to vertexCount() - 1 and are not positions in shape().points:
// vertexIndex translates them. Check an index with hasVertices before translating it.
template <class Self, vornGeometryType kType, class Main, class... More>
class VertexClass : public GeometryClass<Self, kType, Main, IPointCollection, IZValues, IZSurface, More...> {
 public:
  HRESULT get_PointCount(int32_t* count) noexcept override { return answer(count, shape().vertexCount()); }
  HRESULT get_Point(int32_t index, IPoint** point) noexcept override {
    return produce<IPointCollection>(point, [&] {
      if (!hasVertices(index, 1)) throw Failure(E_INVALIDARG, u"The index is out of range.");
      return makeGeometryAs<IPoint>(Shape::pointAt(shape(), shape().vertexIndex(index)), this->core_.reference);
    });
  }
  HRESULT AddPoint(IPoint* point, const VARIANT* before, const VARIANT* after) noexcept override {
    return guard([&] {
      requireNoPosition(before, after);
      // Throws for a null or empty point, or an object that is not a point, before the shape is
      // touched.
      const Shape& other = pointShapeOf(point);
      shape().add(other.points[0], other.measuresAt(0));
      this->core_.modified = true;
    });
  }
  HRESULT AddWKSPoints(int32_t count, const WKSPoint* points) noexcept override {
    if (count < 0) return refuse<IPointCollection>(E_INVALIDARG, u"The count is negative.");
    if (!points && count) return E_POINTER;
    // The whole batch is checked before the first point is added, so one infinite or NaN
    // coordinate leaves the geometry as it was. With a count of zero, a null array is an empty
    // range and passes.
    if (!std::all_of(points, points + count, isFinite))
      return refuse<IPointCollection>(E_INVALIDARG, u"X and Y must be finite.");
    return guard([&] {
      shape().makeRoomFor(static_cast<size_t>(count) + 2);  // plus room to close a ring
      for (const WKSPoint point : std::span(points, count)) shape().add(point);
      this->core_.modified |= count > 0;
    });
  }
  HRESULT QueryWKSPoints(int32_t index, int32_t count, WKSPoint* points) noexcept override {
    // The range is tested before the pointer, and a count of zero needs no buffer: index 5 with
    // count 0 succeeds on a geometry of five vertices, even if points is null.
    if (!hasVertices(index, count))
      return refuse<IPointCollection>(E_INVALIDARG, u"The index or count is out of range.");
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
        // Z awareness comes first because the fill only overwrites values that already exist in
        // next.z.
        next.setZAware(true);
        std::ranges::fill(next.z, z);
      });
    });
  }
  HRESULT TakeZsFromPlane(IGeometry* source, VARIANT_BOOL* taken) noexcept override {
    return attempt<IZSurface>([&] {
      // A result of false is not a failure: the caller learns it through taken, and the modified
      // flag stays as it was.
      const bool done = takeZsFromPlane(shape(), coreOf(source).shape);
      this->core_.modified |= done;
      return answer(taken, done);
    });
  }

 protected:
  Shape& shape() noexcept { return this->core_.shape; }
  bool hasVertices(int32_t index, int32_t count) noexcept {
    // The sum is formed in size_t, so a large index plus count cannot overflow int32_t. With five
    // vertices, index 3 and count 2 pass (5 <= 5), while count 3 fails (6 > 5). The sign tests
    // must stay in front, since a negative value would turn into a huge unsigned one.
    return index >= 0 && count >= 0 && static_cast<size_t>(index) + count <= shape().vertexCount();
  }
};

// Adds the methods of a curve, which has a start, an end and a length, to Base.
template <class Base>
class CurveOperations : public Base {
 public:
  HRESULT get_Length(double* length) noexcept override { return answer(length, lengthOf(this->core_.shape)); }
  HRESULT get_Length3D(double* length) noexcept override { return answer(length, length3DOf(this->core_.shape)); }
  HRESULT get_StartPoint(IPoint** point) noexcept override { return end(point, 0); }
  // For an empty curve the subtraction wraps around to the largest size_t. That value is never
  // used as an index, because end checks for an empty curve first.
  HRESULT get_EndPoint(IPoint** point) noexcept override { return end(point, this->core_.shape.points.size() - 1); }
  HRESULT QueryPointAlong(int32_t extension, double distance, VARIANT_BOOL asRatio, IPoint* point) noexcept override {
    return attempt<ICurve>([&] {
      if (extension != 0) throw Failure(E_INVALIDARG, u"Extending the curve is not supported.");
      // Uses coreOf rather than pointShapeOf because the target is written, not read, and may be
      // an empty point. The type is checked before anything in it changes.
      GeometryCore& target = coreOf(point);
      if (target.shape.type != vornGeometryPoint) throw Failure(E_INVALIDARG, u"The target is not a point.");
      target.shape = pointAlong(this->core_.shape, distance, asRatio);
      // The new coordinates are in the curve's system, so the target's former spatial reference
      // must not stay with them.
      target.reference = this->core_.reference;
      target.modified = true;
    });
  }

 private:
  // Here index is a direct position in shape.points, unlike the indexes of VertexClass::get_Point,
  // which go through vertexIndex.
  HRESULT end(IPoint** point, size_t index) noexcept {
    return produce<ICurve>(point, [&] {
      if (this->core_.shape.points.empty()) throw Failure(E_FAIL, u"The curve is empty.");
      return makeGeometryAs<IPoint>(Shape::pointAt(this->core_.shape, index), this->core_.reference);
    });
  }
};

// CurveOperations wraps the vertex class instead of being part of it, so that Line can use the
// same measures without a point collection.
template <class Self, vornGeometryType kType, class Main, class... More>
using CurveClass = CurveOperations<VertexClass<Self, kType, Main, Also<ICurve, Main>, ILength3D, More...>>;

// The base of polylines and polygons, which consist of parts.
template <class Self, vornGeometryType kType, class Main, class... More>
class PartClass : public CurveClass<Self, kType, Main, IGeometryCollection, ISegmentFacet, ITopologyFlag,
                                    IVertexDensity, ISimplicityReason, Also<ISimplicity, ISimplicityReason>, More...> {
 public:
  HRESULT get_GeometryCount(int32_t* count) noexcept override { return answer(count, this->shape().partCount()); }
  HRESULT get_Geometry(int32_t index, IGeometry** part) noexcept override {
    return produce<IGeometryCollection>(part, [&] {
      if (index < 0 || static_cast<size_t>(index) >= this->shape().partCount())
        throw Failure(E_INVALIDARG, u"The index is out of range.");
      // Builds a new object for the part on each call, carrying this geometry's spatial reference.
      // Asking twice for the same index gives two objects.
      return makeGeometryAs<IGeometry>(this->shape().extractPart(index), this->core_.reference);
    });
  }
  HRESULT AddGeometry(IGeometry* part, const VARIANT* before, const VARIANT* after) noexcept override {
    return attempt<IGeometryCollection>([&] {
      requireNoPosition(before, after);
      const GeometryCore& added = coreOf(part);
      const Shape& other = added.shape;
      // The type is checked before this geometry changes, so a path offered to a polygon is
      // refused without passing on its reference or its Z and M awareness.
      if (other.type != (this->shape().hasRings() ? vornGeometryRing : vornGeometryPath))
        throw Failure(E_INVALIDARG, u"A polygon's part must be a ring, and a polyline's a path.");
      // An empty geometry inherits Z and M awareness from its first part, so that split pieces keep those values. It
      // also inherits the spatial reference, without which its parts are not joined within the XY tolerance.
      if (this->shape().isEmpty()) {
        if (!this->core_.reference) this->core_.reference = added.reference;
        // Awareness is only ever gained here: a geometry that already has Z keeps it even if the
        // added part has none.
        this->shape().setZAware(this->shape().hasZ || other.hasZ);
        this->shape().setMAware(this->shape().hasM || other.hasM);
      }
      this->shape().addParts(other);
      // Adding an empty part succeeds but does not count as a modification.
      this->core_.modified |= !other.isEmpty();
    });
  }

  HRESULT SetRectangle(IEnvelope* envelope) noexcept override {
    return attempt<ISegmentFacet>([&] {
      const GeometryCore& source = coreOf(envelope);
      Shape next = rectangleOf(boundsOf(source.shape));
      // The rectangle takes on the type of this class, so one method serves both polylines and
      // polygons. It also takes this geometry's Z and M awareness rather than the envelope's.
      next.type = kType;
      next.setZAware(this->shape().hasZ);
      next.setMAware(this->shape().hasM);
      this->replace(std::move(next));
      // An envelope without a spatial reference leaves the present one in place. The assignment
      // comes last, so a failure while building the rectangle does not alter the reference.
      if (source.reference) this->core_.reference = source.reference;
    });
  }
  HRESULT get_HasCurvedSegments(VARIANT_BOOL* has) noexcept override { return answer(has, false); }

  HRESULT Densify(double longestSegment) noexcept override {
    // Written as a negated comparison so that NaN is refused along with zero and negative lengths;
    // longestSegment <= 0 would let NaN through.
    if (!(longestSegment > 0)) return refuse<IVertexDensity>(E_INVALIDARG, u"The segment length must be positive.");
    return attempt<IVertexDensity>([&] { this->replace(densified(this->shape(), longestSegment)); });
  }
  HRESULT Generalize(double offset) noexcept override {
    if (!(offset > 0)) return refuse<IVertexDensity>(E_INVALIDARG, u"The offset must be positive.");
    // Unlike Densify, which builds a new shape and hands it to replace, this works on the shape
    // itself and takes the modified state from the result.
    return attempt<IVertexDensity>([&] { this->core_.modified |= generalize(this->shape(), offset); });
  }

  HRESULT get_TopologyFlag(VARIANT_BOOL* flag) noexcept override { return answer(flag, topologyFlag_); }
  HRESULT put_TopologyFlag(VARIANT_BOOL flag) noexcept override {
    // Any nonzero value counts as true, not just VARIANT_TRUE, which is -1. A caller that passes 1
    // therefore also sets the flag.
    topologyFlag_ = flag != VARIANT_FALSE;
    return S_OK;
  }
  HRESULT Simplify() noexcept override {
    return attempt<ITopologyFlag>([&] { simplify(this->core_); });
  }
  HRESULT get_IsSimple(VARIANT_BOOL* simple) noexcept override {
    int32_t reason = 0;
    return QueryIsSimple(&reason, simple);
  }
  // Simplicity is not cached, so the hint is ignored.
  HRESULT put_IsKnownSimple(VARIANT_BOOL) noexcept override { return S_OK; }
  HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept override {
    // Both simplicity queries end here, since get_IsSimple calls this method and drops the reason,
    // so their answers cannot diverge.
    return isSimple(this->core_, reason, simple);
  }

 private:
  bool topologyFlag_ = false;
};

}  // namespace vorn::geometry

/*
 * Implements the work behind the shared geometry methods as functions on a GeometryCore, which
 * holds a shape, its spatial reference and a modified flag. Projection, snapping, moving, rotating
 * and simplifying edit the core in place and merge their outcome into the flag, so an earlier
 * change stays recorded. The functions that return an HRESULT run their throwing steps inside
 * guard, attempt or produce; the others let exceptions reach the caller.
 */
#include "geometry/classes/geometry_class.h"

#include "geometry/references/shape_projection.h"
#include "geometry/search/filter_projection.h"
#include "geometry/shapes/simplify.h"

namespace vorn::geometry {

// The result refers to the shape inside the point object, so it is valid only while that object
// lives.
const Shape& pointShapeOf(IUnknown* point) {
  const Shape& shape = coreOf(point).shape;
  if (shape.type != vornGeometryPoint || shape.isEmpty())
    throw Failure(E_INVALIDARG, u"A non-empty point is required.");
  return shape;
}

Ref<INativeGeometry> makeGeometry(Shape shape, const Ref<ISpatialReference>& reference) {
  Ref<INativeGeometry> object;
  // The class is chosen by the shape's type, which must be read before the shape is moved into the
  // object.
  check(create(geometryClassId(shape.type), object));
  object->core().shape = std::move(shape);
  object->core().reference = reference;
  return object;
}

namespace {

// Like project, but the image follows the true course of every segment.
bool projectDensified(Shape& shape, const System& from, const Reference& to) {
  if (shape.isEmpty() || !needsProjection(from, to.system)) return false;
  Shape image = followedImage(shape, from, to);
  if (!image.isEmpty() && image.type != shape.type)
    throw Failure(E_FAIL, u"A polygon without an area cannot be projected in this way.");
  // An empty image may have come back with another type. The type must stay that of the object,
  // whose class is fixed.
  image.type = shape.type;
  shape = std::move(image);
  return true;
}

}  // namespace

HRESULT projectTo(GeometryCore& core, ISpatialReference* target, bool densify) noexcept {
  if (!target || core.reference.get() == target) return S_OK;
  return attempt<IGeometry>([&] {
    if (core.reference) {
      // Without a current reference there is nothing to convert from: the coordinates stay as they
      // are and just receive the target as their reference.
      const System& from = referenceOf(core.reference.get()).system;
      const Reference& to = referenceOf(target);
      core.modified |= densify && typeHasParts(core.shape.type) ? projectDensified(core.shape, from, to)
                                                                : project(core.shape, from, to.system);
    }
    // Assigned last, so that a failed conversion does not label the old coordinates with the new
    // reference.
    core.reference = target;
  });
}

HRESULT snapToReference(GeometryCore& core) noexcept {
  if (!core.reference || core.shape.points.empty()) return S_OK;
  static_assert(sizeof(WKSPoint) == 2 * sizeof(double));
  return guard([&] {
    const double step = gridStep(referenceOf(core.reference.get()));
    // Treats the points as one flat array of X and Y values, so 3 points are 6 numbers. The
    // assertion above ensures that no padding lies between them.
    core.modified |= snap({&core.shape.points[0].X, 2 * core.shape.points.size()}, step);
  });
}

HRESULT snapMsToReference(GeometryCore& core) noexcept {
  if (!core.reference || !core.shape.hasM) return S_OK;
  return guard([&] { core.modified |= snap(core.shape.m, gridStepFor(referenceOf(core.reference.get()).mTolerance)); });
}

namespace {

// Applies a function to every vertex. An envelope becomes the bounding box of its four moved corners.
template <class Transform>
void transformVertices(GeometryCore& core, Transform&& transform) {
  Shape& shape = core.shape;
  if (shape.isEmpty()) return;
  // Works on a copy, so a coordinate that turns out not to be finite leaves the shape unchanged.
  std::vector<WKSPoint> points =
      shape.type == vornGeometryEnvelope ? rectangleOf(boundsOf(shape)).points : std::vector(shape.points);
  for (WKSPoint& point : points) {
    point = transform(point);
    if (!isFinite(point)) throw Failure(E_INVALIDARG, u"A transformed coordinate is not finite.");
  }
  // All four corners are needed here. If the box 0,0 to 2,2 is turned by 45 degrees about 0,0, its
  // two stored corners both land on X = 0, while the other two widen the box to about -1.41 to
  // 1.41.
  if (shape.type == vornGeometryEnvelope) points = makeEnvelope(boundsOf(std::span(points))).points;
  core.modified |= points != shape.points;
  shape.points = std::move(points);
}

}  // namespace

HRESULT moveBy(GeometryCore& core, ILine* vector) noexcept {
  return attempt<ITransform2D>([&] {
    const std::vector<WKSPoint>& ends = coreOf(vector).shape.points;
    if (ends.size() != 2) throw Failure(E_INVALIDARG, u"The vector must have a start and an end point.");
    // Only the difference counts, not where the line lies: from 1,1 to 4,5 moves the geometry by 3
    // and 4.
    const double dx = ends[1].X - ends[0].X, dy = ends[1].Y - ends[0].Y;
    transformVertices(core, [&](WKSPoint p) { return WKSPoint{p.X + dx, p.Y + dy}; });
  });
}

HRESULT rotateAround(GeometryCore& core, IPoint* origin, double angle) noexcept {
  return attempt<ITransform2D>([&] {
    const WKSPoint o = pointShapeOf(origin).points[0];
    // The angle is in radians, and a positive one turns from the X axis towards the Y axis: a
    // quarter turn about 0,0 takes 1,0 to 0,1.
    const double sine = std::sin(angle), cosine = std::cos(angle);
    transformVertices(core, [&](WKSPoint p) {
      const double x = p.X - o.X, y = p.Y - o.Y;
      return WKSPoint{o.X + x * cosine - y * sine, o.Y + x * sine + y * cosine};
    });
  });
}

double toleranceOf(const GeometryCore& core) {
  return core.reference ? referenceOf(core.reference.get()).xyTolerance : kTolerance;
}

double roundingOf(const GeometryCore& core) {
  if (core.reference) return gridStep(referenceOf(core.reference.get()));
  const auto [xMin, yMin, xMax, yMax] = boundsOf(core.shape);
  // The maximum is the largest absolute coordinate, because the minimums are negated: bounds from
  // -500 to 200 give 500, and a rounding of 5e-10.
  return 1e-12 * std::max({-xMin, -yMin, xMax, yMax});
}

void simplify(GeometryCore& core) {
  // Rounding to the grid moves a corner by up to 0.71 of its steps off the border.
  const double rounding = roundingOf(core);
  // With a tolerance of 0.001 and a grid step of 0.0001, this takes 0.0005 over 0.000075. The step
  // decides only when it is coarse compared with the tolerance.
  core.modified |= simplify(core.shape, core.reference ? std::max(toleranceOf(core) / 2, 0.75 * rounding) : rounding);
}

HRESULT isSimple(const GeometryCore& core, int32_t* reason, VARIANT_BOOL* simple) noexcept {
  constexpr int32_t kWouldChange = 1;
  if (!reason || !simple) return E_POINTER;
  return attempt<ISimplicity>([&] {
    GeometryCore copy = core;
    // Cleared on the copy, so that the flag afterwards tells what simplify did and not what was
    // edited before.
    copy.modified = false;
    simplify(copy);
    *reason = copy.modified ? kWouldChange : 0;
    *simple = flag(!copy.modified);
  });
}

bool coincide(const GeometryCore& a, const GeometryCore& b) {
  if (a.shape.type != vornGeometryPoint || b.shape.type != vornGeometryPoint)
    return relates(a.shape, GEOSEquals_r, b.shape);
  // Two empty points do not coincide. The check also protects the indexing below.
  if (a.shape.isEmpty() || b.shape.isEmpty()) return false;
  const WKSPoint p = a.shape.points[0], q = b.shape.points[0];
  return std::hypot(p.X - q.X, p.Y - q.Y) <= toleranceOf(a);
}

HRESULT getCentroid(const GeometryCore& core, IPoint** centroid) noexcept {
  return produce<IArea>(centroid, [&] {
    Shape point(vornGeometryPoint);
    point.points = {centroidOf(core.shape)};
    return makeGeometryAs<IPoint>(std::move(point), core.reference);
  });
}

HRESULT exportArray(const Shape& shape, SAFEARRAY** bytes) noexcept {
  RETURN_IF_FAILED(clearOut(bytes));
  const size_t size = blobSize(shape);
  // The size is checked before it is narrowed to 32 bits. A larger blob takes the same path as a
  // failed allocation.
  SAFEARRAY* array = size > INT32_MAX ? nullptr : SafeArrayCreateVector(VT_UI1, 0, static_cast<uint32_t>(size));
  if (!array) return E_OUTOFMEMORY;
  const HRESULT written = guard([&] { writeBlob(shape, array->data); });
  // The caller receives the array, and with it the duty to destroy it, only when the bytes were
  // written. Otherwise it is destroyed here, and the output stays cleared.
  if (failed(written))
    static_cast<void>(SafeArrayDestroy(array));
  else
    *bytes = array;
  return written;
}

void requireNoPosition(const VARIANT* before, const VARIANT* after) {
  for (const VARIANT* position : {before, after})
    if (position && position->vt != VT_ERROR && position->vt != VT_EMPTY)
      throw Failure(E_INVALIDARG, u"Inserting at a position is not supported; omit both positions to append.");
}

}  // namespace vorn::geometry

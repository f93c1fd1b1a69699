/*
 * Converts shapes to GEOS geometries and back, and runs repairs, unions, grid overlays,
 * simplification and relation tests on them. The GEOS calls use the calling thread's context from
 * `geos()`, whose error handler records failures; `own`, `checked` and `throwGeosFailure` turn a
 * null or failed result into an exception based on that record. Shapes pass through `build`, which
 * picks the GEOS type, and come back through `forEachMember` and `partOf` as X and Y. Z and M stay
 * outside GEOS and are looked up again by position, except in `neededVertices`, where Z carries
 * vertex numbers through the simplifier.
 */
#include "geometry/shapes/geos.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include <vorn/errors.h>

#include "geometry/shapes/measure.h"
#include "geometry/shapes/point_locator.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn::geometry {
namespace {

// Lets the unique_ptr in `Context` finish the GEOS context when its owner is destroyed.
struct ContextDeleter {
  void operator()(GEOSContextHandle_t context) const noexcept { GEOS_finish_r(context); }
};

// The GEOS state of one thread. `failures` only grows, so a caller can detect a failure by
// comparing the count before and after a call. `wasMemoryShort` is overwritten by every failure
// and therefore describes the latest one alone.
struct Context {
  std::unique_ptr<GEOSContextHandle_HS, ContextDeleter> handle;
  uint32_t failures = 0;
  bool wasMemoryShort = false;  // in the last failure

  // GEOS calls this on the thread whose call failed, so the state is found through the thread, and
  // the user data pointer stays unused. It must not throw, since the caller is a C interface.
  static void note(const char* message, void*) noexcept {
    auto& self = ofThisThread<Context>();
    ++self.failures;
    // GEOS passes on the text of the C++ exception it caught. Comparing with a string_view
    // compares the characters, where two plain pointers would compare addresses.
    self.wasMemoryShort = message == std::string_view("std::bad_alloc");
  }
};

// The largest coordinate whose products do not overflow a double.
constexpr double kMaxCoordinate = 1e150;

// Pads the sequence to a minimum size by repeating the last point, which does not change the shape. GEOS rejects
// lines with fewer than two points and rings with fewer than four.
GEOSCoordSequence* sequence(std::span<const WKSPoint> points, size_t least) {
  // Declared outside the `if` because `points` may refer to it until the copy below is made.
  std::vector<WKSPoint> longer;
  if (points.size() < least) {
    longer.assign(points.begin(), points.end());
    // Needs at least one point, since `back()` is read. A closed ring stays closed: A B A with a
    // minimum of four becomes A B A A.
    longer.resize(least, points.back());
    points = longer;
  }
  // GEOS reads the buffer as consecutive X, Y pairs, so a WKSPoint must consist of exactly these
  // two doubles. The two zeros say that there is no Z and no M.
  GEOSCoordSequence* result =
      GEOSCoordSeq_copyFromBuffer_r(geos(), &points.data()->X, static_cast<unsigned>(points.size()), 0, 0);
  if (!result) throw std::bad_alloc();
  return result;
}

GeosGeometry point(WKSPoint place) { return own(GEOSGeom_createPointFromXY_r(geos(), place.X, place.Y)); }
GeosGeometry line(std::span<const WKSPoint> points) {
  // GEOS takes ownership of the sequence, so it is not freed here. The same holds for rings.
  return own(GEOSGeom_createLineString_r(geos(), sequence(points, 2)));
}
GeosGeometry ring(std::span<const WKSPoint> points) {
  return own(GEOSGeom_createLinearRing_r(geos(), sequence(points, 4)));
}

// Releases the members as raw pointers, for a GEOS function that takes ownership of them.
std::vector<GEOSGeometry*> release(std::vector<GeosGeometry>& members) {
  // The vector is allocated before any member is released. If the allocation throws, the members
  // still have their owners.
  std::vector<GEOSGeometry*> plain(members.size());
  std::ranges::transform(members, plain.begin(), [](GeosGeometry& member) { return member.release(); });
  return plain;
}
GeosGeometry polygon(GeosGeometry shell, std::vector<GeosGeometry> holes) {
  // The holes are released first, because this allocates. A throw at this point leaves the shell
  // in its unique_ptr.
  auto plain = release(holes);
  return own(GEOSGeom_createPolygon_r(geos(), shell.release(), plain.data(), static_cast<unsigned>(plain.size())));
}
GeosGeometry collection(int type, std::vector<GeosGeometry> members) {
  auto plain = release(members);
  return own(GEOSGeom_createCollection_r(geos(), type, plain.data(), static_cast<unsigned>(plain.size())));
}

// A view of points divided into parts; it owns nothing. `breaks` holds the start of each part but
// the first: ten points with breaks {4, 7} give the parts 0 to 3, 4 to 6 and 7 to 9. Without
// breaks there is one part, even if there are no points.
struct Parts {
  std::span<const WKSPoint> points;
  std::span<const uint32_t> breaks;
  size_t count() const { return breaks.size() + 1; }
  std::span<const WKSPoint> operator[](size_t part) const {
    const size_t begin = part ? breaks[part - 1] : 0, end = part < breaks.size() ? breaks[part] : points.size();
    return points.subspan(begin, end - begin);
  }
};

GeosGeometry polygons(const Parts& rings, std::span<const uint32_t> owners) {
  // `owners` is not read for a single ring, so callers may pass it empty in that case.
  if (rings.count() == 1) return polygon(ring(rings.points), {});
  // An outer ring owns itself, and a hole names the index of its outer ring: owners {0, 0, 2} mean
  // a polygon with one hole and a second polygon. Holes are collected in a separate pass, because
  // a hole may come before its outer ring.
  std::vector<std::vector<GeosGeometry>> holes(rings.count());
  for (size_t i = 0; i < rings.count(); ++i)
    if (owners[i] != i) holes[owners[i]].push_back(ring(rings[i]));
  std::vector<GeosGeometry> members;
  for (size_t i = 0; i < rings.count(); ++i)
    if (owners[i] == i) members.push_back(polygon(ring(rings[i]), std::move(holes[i])));
  return members.size() == 1 ? std::move(members[0]) : collection(GEOS_MULTIPOLYGON, std::move(members));
}

template <class Make>
GeosGeometry several(int type, size_t count, Make&& make) {
  // A single member is returned bare instead of being wrapped in a collection of one.
  if (count == 1) return make(0);
  std::vector<GeosGeometry> members(count);
  for (size_t i = 0; i < count; ++i) members[i] = make(i);
  return collection(type, std::move(members));
}

GeosGeometry build(vornGeometryType type, const Parts& parts, std::span<const uint32_t> owners) {
  // Empty input must be handled before the parts are made, because padding a line or ring reads
  // its last point. The result is an empty geometry of the simple type.
  const bool empty = parts.points.empty();
  switch (type) {
    case vornGeometryPoint:
    case vornGeometryMultipoint:
      if (empty) return own(GEOSGeom_createEmptyPoint_r(geos()));
      return several(GEOS_MULTIPOINT, parts.points.size(), [&](size_t i) { return point(parts.points[i]); });
    case vornGeometryPolyline:
    case vornGeometryPath:
    case vornGeometryLine:
      if (empty) return own(GEOSGeom_createEmptyLineString_r(geos()));
      return several(GEOS_MULTILINESTRING, parts.count(), [&](size_t i) { return line(parts[i]); });
    case vornGeometryPolygon:
    case vornGeometryRing:
      if (empty) return own(GEOSGeom_createEmptyPolygon_r(geos()));
      return polygons(parts, owners);
    default:
      throw Failure(error::GeometryTypeUnsupported);
  }
}

// Builds a line whose Z values are the vertex indexes, so that the vertices can be identified in a result. Tiny
// coordinates become 0, because GEOS loops forever on a segment whose squared length underflows.
GeosGeometry numberedLine(const Shape& shape, Range range) {
  const auto plain = [](double value) { return std::abs(value) < 1e-100 ? 0 : value; };
  std::vector<double> values;
  for (size_t i = range.begin; i < range.end; ++i)
    values.insert(values.end(), {plain(shape.points[i].X), plain(shape.points[i].Y), static_cast<double>(i)});
  // The flags announce Z but no M, so there are three doubles per vertex. A double represents
  // vertex indexes exactly up to 2^53.
  GEOSCoordSequence* numbered =
      GEOSCoordSeq_copyFromBuffer_r(geos(), values.data(), static_cast<unsigned>(range.size()), 1, 0);
  if (!numbered) throw std::bad_alloc();
  return own(GEOSGeom_createLineString_r(geos(), numbered));
}

const GEOSCoordSequence* sequenceOf(const GEOSGeometry* line, unsigned& count) {
  // The sequence still belongs to the line and must not be used after the line is destroyed.
  const GEOSCoordSequence* sequence = GEOSGeom_getCoordSeq_r(geos(), line);
  if (!sequence || !GEOSCoordSeq_getSize_r(geos(), sequence, &count)) throwGeosFailure();
  return sequence;
}

Shape partOf(const GEOSGeometry* line, vornGeometryType type) {
  unsigned count = 0;
  const GEOSCoordSequence* sequence = sequenceOf(line, count);
  Shape part(type);
  part.points.resize(count);
  // The check of `count` avoids taking the address of a first point that does not exist. Only X
  // and Y are copied.
  if (count && !GEOSCoordSeq_copyToBuffer_r(geos(), sequence, &part.points[0].X, 0, 0)) throwGeosFailure();
  return part;
}

bool isEmpty(const GEOSGeometry* geometry) { return checked(GEOSisEmpty_r(geos(), geometry)); }

// Visits the points, lines or polygons of a geometry, and ignores its members of other dimensions.
void forEachMember(const GEOSGeometry* geometry, int dimension, const std::function<void(const GEOSGeometry*)>& visit) {
  // The type numbers of the collections start at GEOS_MULTIPOINT. The recursion also reaches
  // collections within collections. Visitors receive pointers that the geometry owns, so they must
  // clone what they want to keep.
  if (GEOSGeomTypeId_r(geos(), geometry) >= GEOS_MULTIPOINT) {
    for (int i = 0; i < GEOSGetNumGeometries_r(geos(), geometry); ++i)
      forEachMember(GEOSGetGeometryN_r(geos(), geometry, i), dimension, visit);
  } else if (dimensionOf(geometry) == dimension && !isEmpty(geometry)) {
    visit(geometry);
  }
}

template <class Predicate>
bool evaluateOrRepair(const GeosGeometry& a, const GeosGeometry& b, Predicate&& predicate) {
  char result = predicate(a.get(), b.get());
  // The repaired copies are temporaries that live until the predicate has returned. A second
  // failure leaves `result` at kGeosFailed, and `checked` throws.
  if (result == kGeosFailed) result = predicate(repaired(a.get()).get(), repaired(b.get()).get());
  return checked(result);
}

}  // namespace

void throwGeosFailure() {
  // Reads what the error handler recorded last, so this belongs directly after the failed call, on
  // the same thread.
  if (ofThisThread<Context>().wasMemoryShort) throw std::bad_alloc();
  throw Failure(E_FAIL, u"The topological operation failed on this geometry.");
}

GeosGeometry own(GEOSGeometry* geometry) {
  if (!geometry) throwGeosFailure();
  return GeosGeometry(geometry);
}

GeosPrepared prepare(const GEOSGeometry* geometry) {
  GeosPrepared prepared(GEOSPrepare_r(geos(), geometry));
  if (!prepared) throwGeosFailure();
  return prepared;
}

GEOSContextHandle_t geos() {
  auto& context = ofThisThread<Context>();
  // The context is created on first use. If that fails, the handle stays null and the next call
  // tries again.
  if (!context.handle) {
    context.handle.reset(GEOS_init_r());
    if (!context.handle) throw std::bad_alloc();
    GEOSContext_setErrorMessageHandler_r(context.handle.get(), Context::note, nullptr);
  }
  return context.handle.get();
}

uint32_t geosFailures() noexcept { return ofThisThread<Context>().failures; }

// Infinite bounds are clamped to a range in which GEOS can compute.
GeosGeometry rectangleToGeos(const WKSEnvelope& bounds) {
  if (bounds.IsEmpty()) return own(GEOSGeom_createEmptyPolygon_r(geos()));
  // An infinite XMax becomes 1e150, whose square, 1e300, still fits into a double.
  const auto near = [](double x, double y) {
    return WKSPoint{std::clamp(x, -kMaxCoordinate, kMaxCoordinate), std::clamp(y, -kMaxCoordinate, kMaxCoordinate)};
  };
  const WKSPoint low = near(bounds.XMin, bounds.YMin), high = near(bounds.XMax, bounds.YMax);
  // Bounds without a width or height become a point or a line, because a ring without an area
  // makes an invalid polygon. Bounds from (0, 0) to (5, 0) give the line between these corners.
  if (low == high) return point(low);
  if (low.X == high.X || low.Y == high.Y) return line(std::array{low, high});
  return polygon(ring(rectangleOf({low.X, low.Y, high.X, high.Y}).points), {});
}

GeosGeometry toGeos(const Shape& shape) {
  // Envelopes must be diverted here, since `build` throws for their type.
  if (shape.type == vornGeometryEnvelope) return rectangleToGeos(boundsOf(shape));
  if (shape.isEmpty()) return build(shape.type, {}, {});
  // Finding the owners compares rings with each other, which is needless for a single ring. A
  // planar shape already brings its owners along.
  const bool needsOwners = shape.hasRings() && !shape.breaks.empty();
  return build(shape.type, {shape.points, shape.breaks},
               needsOwners ? ringOwners(shape.points, shape.breaks) : std::vector<uint32_t>());
}
GeosGeometry toGeos(const PlanarShape& shape) {
  if (shape.type == vornGeometryEnvelope) return rectangleToGeos(shape.bounds);
  return build(shape.type, {shape.points, shape.breaks}, shape.owners);
}
GeosGeometry ringsToGeos(const PlanarShape& shape) {
  // The polyline type makes each part a separate line, whatever the shape's own type is, so no
  // owners are needed.
  return build(vornGeometryPolyline, {shape.points, shape.breaks}, {});
}

VertexMeasures::VertexMeasures(const Shape& shape) : shape_(shape) {
  if (shape.hasZ || shape.hasM)
    for (size_t i = 0; i < shape.points.size(); ++i) vertices_.emplace(shape.points[i], i);
}
Measures VertexMeasures::at(WKSPoint place) const {
  // The coordinates must match exactly; a vertex that GEOS has rounded or computed counts as new.
  const auto vertex = vertices_.find(place);
  return vertex == vertices_.end() ? Measures() : shape_.measuresAt(vertex->second);
}

Shape polygonsOf(const GEOSGeometry* geometry, const VertexMeasures& source) {
  Shape result(vornGeometryPolygon);
  result.hasZ = source.shape().hasZ;
  result.hasM = source.shape().hasM;
  const auto addRing = [&](const GEOSGeometry* line) {
    Shape ring(vornGeometryRing);
    ring.hasZ = result.hasZ;
    ring.hasM = result.hasM;
    for (const WKSPoint point : partOf(line, ring.type).points) ring.append(point, source.at(point));
    result.addParts(ring);
  };
  // The exterior ring of each polygon is added directly before its holes.
  forEachMember(geometry, 2, [&](const GEOSGeometry* member) {
    addRing(GEOSGetExteriorRing_r(geos(), member));
    for (int i = 0; i < GEOSGetNumInteriorRings_r(geos(), member); ++i)
      addRing(GEOSGetInteriorRingN_r(geos(), member, i));
  });
  return result;
}

GeosGeometry facesBetween(const GeosGeometry& lines) {
  // GEOS borrows the pointers in this array, so `lines` keeps its ownership.
  const GEOSGeometry* const input[] = {lines.get()};
  return own(GEOSPolygonize_r(geos(), input, 1));
}

Shape linesOf(const GEOSGeometry* geometry) {
  Shape result(vornGeometryPolyline);
  forEachMember(geometry, 1, [&](const GEOSGeometry* member) { result.addParts(partOf(member, vornGeometryPath)); });
  return result;
}

namespace {

// Divides the plane along all rings, and unites the faces that lie inside the polygon.
GeosGeometry insideOf(const GEOSGeometry* polygon) {
  const PlanarShape planar = planarOf(polygonsOf(polygon, Shape()));
  const PointLocator locator(planar);
  // The union splits the rings where they cross and merges stretches that coincide, which
  // `facesBetween` requires.
  const GeosGeometry faces = facesBetween(own(GEOSUnaryUnion_r(geos(), ringsToGeos(planar).get())));
  std::vector<GeosGeometry> inside;
  forEachMember(faces.get(), 2, [&](const GEOSGeometry* face) {
    // No ring runs through a face, so one point inside it decides for the whole face. The face
    // belongs to `faces` and is cloned for the union.
    if (locator.locate(pointInside(polygonsOf(face, Shape()))) == Location::Inside)
      inside.push_back(own(GEOSGeom_clone_r(geos(), face)));
  });
  return unionOf(std::move(inside));
}

}  // namespace

GeosGeometry repaired(const GEOSGeometry* geometry) {
  const std::unique_ptr<GEOSMakeValidParams, void (*)(GEOSMakeValidParams*)> parameters(
      GEOSMakeValidParams_create_r(geos()), [](GEOSMakeValidParams* p) { GEOSMakeValidParams_destroy_r(geos(), p); });
  if (!parameters) throwGeosFailure();
  // This method rebuilds areas from their shells and holes. Parts that collapse to a lower
  // dimension are dropped, so the result may be empty; `madeValid` relies on that to recognize
  // them.
  GEOSMakeValidParams_setMethod_r(geos(), parameters.get(), GEOS_MAKE_VALID_STRUCTURE);
  GEOSMakeValidParams_setKeepCollapsed_r(geos(), parameters.get(), 0);
  // `own` would throw on null, but here a failure may still lead to the fallback below.
  GeosGeometry result(GEOSMakeValidWithParams_r(geos(), geometry, parameters.get()));
  if (result) return result;
  // GEOS fails if a ring runs along one of its sides several times.
  if (ofThisThread<Context>().wasMemoryShort || dimensionOf(geometry) != 2) throwGeosFailure();
  return insideOf(geometry);
}

GeosGeometry madeValid(GeosGeometry geometry) {
  // A failed check returns 2, not 1, and so leads to a repair as well.
  if (GEOSisValid_r(geos(), geometry.get()) == 1) return geometry;
  GeosGeometry result = repaired(geometry.get());
  // An empty result means that the polygon has no area. The ring (0, 0), (5, 0), (0, 0), (0, 0)
  // becomes the single line from (0, 0) to (5, 0).
  if (isEmpty(result.get()) && dimensionOf(geometry.get()) == 2) {
    // A collapsed ring runs along its line twice; the union keeps each piece once.
    const GeosGeometry rings = repaired(own(GEOSBoundary_r(geos(), geometry.get())).get());
    result = own(GEOSUnaryUnion_r(geos(), rings.get()));
  }
  // If there is no length either, the distinct vertices remain.
  return isEmpty(result.get()) ? own(GEOSGeom_extractUniquePoints_r(geos(), geometry.get())) : std::move(result);
}

GeosGeometry unionOf(std::vector<GeosGeometry> members) {
  // A single member is returned as it is, without passing through the union.
  if (members.size() == 1) return std::move(members[0]);
  return own(GEOSUnaryUnion_r(geos(), collection(GEOS_GEOMETRYCOLLECTION, std::move(members)).get()));
}

GeosGeometry membersNear(const GEOSGeometry* geometry, const WKSEnvelope& bounds) {
  std::vector<GeosGeometry> members;
  bool hasOther = false;
  for (int i = 0; i < GEOSGetNumGeometries_r(geos(), geometry); ++i) {
    const GEOSGeometry* member = GEOSGetGeometryN_r(geos(), geometry, i);
    WKSEnvelope box;
    GEOSGeom_getXMin_r(geos(), member, &box.XMin);
    GEOSGeom_getYMin_r(geos(), member, &box.YMin);
    GEOSGeom_getXMax_r(geos(), member, &box.XMax);
    GEOSGeom_getYMax_r(geos(), member, &box.YMax);
    // `exchange` runs only for members outside the bounds. It returns false for the first of them,
    // which is kept, and true for later ones, which are dropped.
    if (box.Intersects(bounds) || !std::exchange(hasOther, true))
      members.push_back(own(GEOSGeom_clone_r(geos(), member)));
  }
  if (members.size() == 1) return std::move(members[0]);
  return collection(GEOSGeomTypeId_r(geos(), geometry), std::move(members));
}

// Overlays on a grid always succeed. The geometry is put together from what it shares with the other and the rest.
GeosGeometry nodedOnGrid(const GEOSGeometry* geometry, const GEOSGeometry* other, double step) {
  // The intersection and the difference together cover the geometry, and both have vertices where
  // it meets the other. `shared` is not const, so that it can be moved out at the end.
  GeosGeometry shared = own(GEOSIntersectionPrec_r(geos(), geometry, other, step));
  const GeosGeometry rest = own(GEOSDifferencePrec_r(geos(), geometry, other, step));
  // The search starts at the geometry's own dimension and stops at the first one that has pieces.
  // If a polygon keeps some area, lines where it merely touches the other are ignored.
  for (int dimension = dimensionOf(geometry); dimension >= 0; --dimension) {  // a sliver may collapse
    std::vector<GeosGeometry> members;
    for (const GEOSGeometry* piece : {shared.get(), rest.get()})
      forEachMember(piece, dimension,
                    [&](const GEOSGeometry* member) { members.push_back(own(GEOSGeom_clone_r(geos(), member))); });
    if (!members.empty())
      return own(GEOSUnaryUnionPrec_r(geos(), collection(GEOS_GEOMETRYCOLLECTION, std::move(members)).get(), step));
  }
  return shared;
}

// The GEOS simplifier needs quadratic time and linear stack depth on a zigzag, so a long part is passed as several
// shorter lines. There are at least three of them, so that a ring keeps an area.
std::vector<bool> neededVertices(const Shape& shape, double offset) {
  constexpr size_t kLongest = 1024;
  // Beyond this range products could overflow in GEOS, so every vertex is reported as needed and
  // GEOS is not called.
  const bool isTooLarge =
      !WKSEnvelope{-kMaxCoordinate, -kMaxCoordinate, kMaxCoordinate, kMaxCoordinate}.Contains(boundsOf(shape));
  std::vector<bool> needed(shape.points.size(), isTooLarge);
  if (isTooLarge) return needed;
  std::vector<GeosGeometry> lines;
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const auto [begin, end] = shape.part(part);
    needed[begin] = needed[end - 1] = true;
    // 5000 segments give 5000 / 1024 + 2 = 6 runs of 833 or 834 segments, and 1025 segments give
    // three.
    const size_t segments = end - begin - 1, runs = segments <= kLongest ? 1 : segments / kLongest + 2;
    // A part with a single point has no segments and makes no line. The ranges exclude their end,
    // and the added 1 makes neighbours share a vertex: with 5000 segments, the first run covers
    // the vertices 0 to 833 and the second starts at 833.
    for (size_t run = 0; run < runs && segments; ++run)
      lines.push_back(numberedLine(shape, {begin + run * segments / runs, begin + (run + 1) * segments / runs + 1}));
  }
  if (lines.empty()) return needed;
  // All lines go into one call, so that the simplifier can keep them from crossing each other.
  const GeosGeometry all = collection(GEOS_MULTILINESTRING, std::move(lines));
  const GeosGeometry result = own(GEOSTopologyPreserveSimplify_r(geos(), all.get(), offset));
  for (int line = 0; line < GEOSGetNumGeometries_r(geos(), result.get()); ++line) {
    unsigned count = 0;
    const GEOSCoordSequence* sequence = sequenceOf(GEOSGetGeometryN_r(geos(), result.get(), line), count);
    for (unsigned i = 0; i < count; ++i) {
      // The initial -1 makes a failed read fail the range check below. That check is negated so
      // that NaN is rejected too.
      double number = -1;
      GEOSCoordSeq_getZ_r(geos(), sequence, i, &number);
      if (!(number >= 0 && number < static_cast<double>(needed.size()))) throwGeosFailure();
      needed[static_cast<size_t>(number)] = true;
    }
  }
  return needed;
}

bool relates(const Shape& a, Relation relation, const Shape& b) {
  // Any GEOS predicate on two geometries fits, such as GEOSIntersects_r. The converted copies last
  // for this call.
  return evaluateOrRepair(toGeos(a), toGeos(b), [&](auto* x, auto* y) { return relation(geos(), x, y); });
}
bool relates(const Shape& a, const char* pattern, const Shape& b) {
  return evaluateOrRepair(toGeos(a), toGeos(b),
                          [&](auto* x, auto* y) { return GEOSRelatePattern_r(geos(), x, y, pattern); });
}

std::string readPattern(std::u16string_view text) {
  const std::string pattern(text.begin(), text.end());
  // The original text is checked, not the narrowed copy: U+0154 would be cut to the byte 0x54,
  // which is T.
  if (text.size() != 9 || text.find_first_not_of(u"TF*012") != text.npos)
    throw Failure(E_INVALIDARG, u"A relation pattern must be nine characters from TF*012.");
  return pattern;
}

}  // namespace vorn::geometry

/*
 * Divides a line or polygon into pieces and names in `kept` the piece that a surviving source
 * feature takes. A line is grouped by the parts it already has, if several end at the point, or
 * else is first broken into parts on a copy; in both cases groupParts gathers the parts between
 * splits into separate polylines. An empty result means that the point or cutter divides nothing,
 * and the caller may try another way. The measures and the repair of missing Zs serve the caller
 * when it stores the pieces.
 */
#include "rows/split/pieces.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <vorn/errors.h>
#include <vorn/geometry_editing.h>

#include "core/names/dataset_name.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"

namespace vorn {
namespace {

constexpr double kDefaultTolerance = 0.0001;
constexpr double kSplitToleranceFactor = 10;

// Falls back to 0.0001 if the shape has no spatial reference or its tolerance is not positive, so
// that callers get a usable distance.
double toleranceOf(IGeometry& shape, HRESULT (ISpatialReferenceTolerance::*getter)(double*) noexcept) {
  const auto tolerances = query<ISpatialReferenceTolerance>(ask(shape, &IGeometry::get_SpatialReference));
  const double tolerance = tolerances ? ask(*tolerances, getter) : 0;
  return tolerance > 0 ? tolerance : kDefaultTolerance;
}

Ref<IGeometry> copyOfShape(IGeometry& shape) {
  Ref<IGeometry> copy;
  check(copyObject(&shape, copy));
  return copy;
}

// With an XY tolerance of 0.001 this is 0.01; with the default tolerance it is 0.001.
double splitToleranceOf(IGeometry& line) {
  return kSplitToleranceFactor * toleranceOf(line, &ISpatialReferenceTolerance::get_XYTolerance);
}

// Returns the line's nearest vertex if that is within the split tolerance, and otherwise the point itself. A point that
// was picked on another map may miss the vertex by a millimetre, and a split there would make a piece of that length.
// Without a coordinate system, there is no other map, and the unit may be a degree, so the point is taken as it is.
Ref<IPoint> snapToVertex(IPoint& point, IGeometry& line) {
  if (!ask(line, &IGeometry::get_SpatialReference)) return Ref<IPoint>(&point);
  const auto vertices = queryOrThrow<IPointCollection>(&line);
  std::vector<WKSPoint> places(ask(*vertices, &IPointCollection::get_PointCount));
  check(vertices->QueryWKSPoints(0, static_cast<int32_t>(places.size()), places.data()));
  WKSPoint own;
  check(point.QueryCoords(&own.X, &own.Y));
  const auto distance = [&](WKSPoint place) { return std::hypot(place.X - own.X, place.Y - own.Y); };
  const auto nearest = std::ranges::min_element(places, {}, distance);
  if (nearest == places.end() || !(distance(*nearest) <= splitToleranceOf(line))) return Ref<IPoint>(&point);
  // Only X and Y are replaced on the copy, so a Z of the picked point survives for the comparison
  // with part ends.
  const auto snapped = queryOrThrow<IPoint>(copyOfShape(point));
  check(snapped->PutCoords(nearest->X, nearest->Y));
  return snapped;
}

std::vector<Ref<IGeometry>> membersOf(IGeometryCollection& collection) {
  std::vector<Ref<IGeometry>> members(ask(collection, &IGeometryCollection::get_GeometryCount));
  for (int32_t index = 0; Ref<IGeometry> & member : members) check(collection.get_Geometry(index++, member.out()));
  return members;
}

double lengthOfLine(IGeometry& line, SplitZs zs) {
  return zs == SplitZs::Compared ? ask(*queryOrThrow<ILength3D>(&line), &ILength3D::get_Length3D)
                                 : SplitMeasure(&line, vornGeometryPolyline);
}

// The bound is about 2.2e-16 for short lengths, so this catches a zero with rounding noise, not a
// merely tiny piece.
bool isZeroLength(double length) noexcept {
  return std::abs(length) <= (std::abs(length) * 0.5 + 1) * std::numeric_limits<double>::epsilon();
}

// Returns a line for each run of parts. `starts` holds the index of the first part of every run but the first.
std::vector<Ref<IGeometry>> groupParts(IGeometry& line, const std::vector<int32_t>& starts) {
  // With five parts and `starts` of 2 and 4, the lines get parts 0 to 1, 2 to 3, and 4. The starts
  // must ascend, because `part` only moves forward; a start beyond the number of parts makes at()
  // throw.
  const auto parts = membersOf(*queryOrThrow<IGeometryCollection>(&line));
  const auto reference = ask(line, &IGeometry::get_SpatialReference);
  const VARIANT_BOOL topologyFlag = ask(*queryOrThrow<ITopologyFlag>(&line), &ITopologyFlag::get_TopologyFlag);
  const VARIANT_BOOL hasZ = ask(*queryOrThrow<IZAware>(&line), &IZAware::get_ZAware);

  std::vector<Ref<IGeometry>> lines(starts.size() + 1);
  for (size_t run = 0, part = 0; run < lines.size(); ++run) {
    Ref<IGeometry>& piece = lines[run];
    check(create(CLSID_Polyline, piece));
    check(piece->putref_SpatialReference(reference.get()));
    check(queryOrThrow<ITopologyFlag>(piece)->put_TopologyFlag(topologyFlag));
    check(queryOrThrow<IZAware>(piece)->put_ZAware(hasZ));
    const auto collection = queryOrThrow<IGeometryCollection>(piece);
    const size_t end = run < starts.size() ? starts[run] : parts.size();
    for (; part < end; ++part) check(collection->AddGeometry(parts.at(part).get(), nullptr, nullptr));
  }
  return lines;
}

// Each of the next three functions returns the indexes of the parts that begin at a split.

std::vector<int32_t> newPartsOf(ISplitInformation& splits) {
  std::vector<int32_t> starts;
  if (!ask(splits, &ISplitInformation::get_SplitHappened)) return starts;
  check(splits.Reset());
  int32_t part = 0, segment = 0;
  for (Ref<IPoint> place; fetched(splits.Next(place.out(), &part, &segment));) starts.push_back(part);
  return starts;
}

std::vector<int32_t> splitAtEveryPass(IGeometry& line, IPoint& point, double tolerance) {
  Ref<IPointCollection> points;
  check(create(CLSID_Multipoint, points));
  check(points->AddPoint(&point, nullptr, nullptr));
  Ref<ISplitInformation> splits;
  // Breaks `line` itself, so the caller passes a copy and reads the new parts from it afterwards.
  check(queryOrThrow<ISplitAtPoints>(&line)->SplitAtPoints(ask(*points, &IPointCollection::get_EnumVertices).get(),
                                                           VARIANT_TRUE, VARIANT_TRUE, tolerance, splits.out()));
  return newPartsOf(*splits);
}

std::vector<int32_t> splitAtNearestPlace(IPolyline& line, IPoint& point) {
  VARIANT_BOOL happened = VARIANT_FALSE;
  int32_t part = -1, segment = -1;
  check(line.SplitAtPoint(&point, VARIANT_TRUE, VARIANT_TRUE, &happened, &part, &segment));
  return happened ? std::vector{part} : std::vector<int32_t>{};
}

// With compared Zs, an end at the same place but another height does not count: Zs of 10 and 12
// with a tolerance of 0.001 do not match.
bool endsAtPoint(IGeometry& part, IPoint& point, SplitZs zs, double zTolerance) {
  const auto curve = query<ICurve>(&part);
  if (!curve) return false;
  for (const auto getEnd : {&ICurve::get_StartPoint, &ICurve::get_EndPoint}) {
    const Ref<IPoint> end = ask(*curve, getEnd);
    VARIANT_BOOL coincides = VARIANT_FALSE;
    check(queryOrThrow<IRelationalOperator>(end)->Coincides(&point, &coincides));
    if (!coincides) continue;
    if (zs == SplitZs::Ignored || std::abs(ask(point, &IPoint::get_Z) - ask(*end, &IPoint::get_Z)) <= zTolerance)
      return true;
  }
  return false;
}

[[noreturn]] void throwNoPieceLeft() { throw Failure(error::IndexOutOfRange, u"No piece of the line has a length."); }

}  // namespace

SplitPieces splitLineAtPoint(IGeometry& line, IPoint& point, SplitZs zs) {
  const Ref<IPoint> place = snapToVertex(point, line);
  const auto copy = queryOrThrow<IPolyline>(copyOfShape(line));
  check(copy->SimplifyLine());
  // Zs no longer matter for a line with curved segments: neither the way of splitting nor the
  // lengths below use them.
  if (ask(*queryOrThrow<ISegmentFacet>(copy), &ISegmentFacet::get_HasCurvedSegments)) zs = SplitZs::Ignored;
  const bool hasSeveralParts =
      ask(*queryOrThrow<IGeometryCollection>(copy), &IGeometryCollection::get_GeometryCount) > 1;
  // A line of several parts is split at one place at most, unless Zs are compared. Otherwise each
  // place where the line passes the point within the tolerance can become a split.
  const std::vector<int32_t> starts = hasSeveralParts && zs == SplitZs::Ignored
                                          ? splitAtNearestPlace(*copy, *place)
                                          : splitAtEveryPass(*copy, *place, splitToleranceOf(line));
  if (starts.empty()) return {};

  SplitPieces pieces;
  double longest = 0;
  for (Ref<IGeometry>& piece : groupParts(*copy, starts)) {
    const double length = lengthOfLine(*piece, zs);
    if (isZeroLength(length)) continue;
    if (length > longest) {
      longest = length;
      // The index is taken before the piece is added, so dropped pieces do not shift it. Lengths
      // of 3, 0, 5 and 5 give three shapes and keep index 1, since a tie leaves the first.
      pieces.kept = pieces.shapes.size();
    }
    pieces.shapes.push_back(std::move(piece));
  }
  if (pieces.shapes.empty()) throwNoPieceLeft();
  return pieces;
}

SplitPieces splitLineAtSharedEnd(IGeometry& line, IPoint& point, SplitZs zs) {
  const auto collection = queryOrThrow<IGeometryCollection>(&line);
  if (ask(*collection, &IGeometryCollection::get_GeometryCount) < 2) return {};
  const double zTolerance =
      zs == SplitZs::Compared ? toleranceOf(line, &ISpatialReferenceTolerance::get_ZTolerance) : 0;
  const Ref<IPoint> place = snapToVertex(point, line);
  const auto parts = membersOf(*collection);
  std::vector<int32_t> starts;
  // A part that touches the point closes its run, so the index after it starts the next. In a line
  // of four parts where parts 1 and 3 touch the point, `starts` becomes 2 and 4, then just 2,
  // which gives parts 0 to 1 and parts 2 to 3.
  for (int32_t index = 0; index < std::ssize(parts); ++index)
    if (endsAtPoint(*parts[index], *place, zs, zTolerance)) starts.push_back(index + 1);
  if (starts.size() < 2) return {};
  starts.pop_back();  // the last piece also takes the remaining parts

  SplitPieces pieces{.shapes = groupParts(line, starts)};
  // Searches from the back for a piece with a length: of three pieces, 2, 1 and 0 are tried in
  // turn.
  for (pieces.kept = pieces.shapes.size(); pieces.kept-- > 0;)
    if (lengthOfLine(*pieces.shapes[pieces.kept], zs) > 0) return pieces;
  throwNoPieceLeft();
}

SplitPieces cutPolygon(IGeometry& polygon, IPolyline& cutter) {
  const auto copy = queryOrThrow<IPolygonTopology>(copyOfShape(polygon));
  // Cutting needs a simple polygon, so the copy is made simple first.
  check(copy->Simplify());
  Ref<IGeometryCollection> cut;
  check(copy->Cut(&cutter, cut.out()));
  SplitPieces pieces{.shapes = membersOf(*cut)};
  if (!pieces.shapes.empty()) pieces.kept = pieces.shapes.size() - 1;
  return pieces;
}

// Tries interpolation within the piece first, then the plane of the whole shape or, if the whole
// has at most three points, the Z of its first point.
void fillMissingZs(IGeometry& piece, IGeometry& whole) {
  const auto points = queryOrThrow<IPointCollection>(&whole, E_INVALIDARG);
  const int32_t pointCount = ask(*points, &IPointCollection::get_PointCount);
  if (pointCount == 0) throw Failure(E_INVALIDARG, u"The shape has no points to take Z values from.");
  const auto pieceZs = queryOrThrow<IZAware>(&piece);
  if (!ask(*pieceZs, &IZAware::get_ZAware) || !ask(*queryOrThrow<IZAware>(&whole), &IZAware::get_ZAware)) return;

  const auto values = queryOrThrow<IZValues>(&piece);
  const HRESULT interpolated = values->FillMissingZs();
  if (succeeded(interpolated) && ask(*pieceZs, &IZAware::get_HasAllZs)) return;
  if (pointCount > 3) {
    VARIANT_BOOL taken = VARIANT_FALSE;
    check(queryOrThrow<IZSurface>(&piece)->TakeZsFromPlane(&whole, &taken));
    if (!taken) check(interpolated);
  } else {
    Ref<IPoint> first;
    check(points->get_Point(0, first.out()));
    check(values->SetConstantZ(ask(*first, &IPoint::get_Z)));
  }
}

// A shape that lacks the interface for its kind measures 0, and so adds nothing to the sum that
// sharesOf divides by.
double SplitMeasure(IGeometry* shape, vornGeometryType kind) {
  if (kind == vornGeometryPolygon) {
    const auto area = query<IArea>(shape);
    return area ? ask(*area, &IArea::get_Area) : 0;
  }
  const auto curve = query<ICurve>(shape);
  return curve ? ask(*curve, &ICurve::get_Length) : 0;
}

}  // namespace vorn

// Divides a shape into the pieces of a split. The shape itself is not changed, and nothing is stored.
//
// The splitter must be in the shape's coordinate system. All functions throw Failure.
#pragma once

#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>

namespace vorn {

// Whether Z values count when points are compared and when the longest piece of a line is chosen.
enum class SplitZs { Ignored, Compared };

struct SplitPieces {
  std::vector<Ref<IGeometry>> shapes;  // empty if the splitter does not divide the shape
  size_t kept = 0;                     // the index of the piece that the source feature may keep
};

// The next two functions take the line's nearest vertex for the point, if it is within ten XY tolerances.

// Splits a line of one part wherever it passes the point, and a line of several parts at the nearest place. Pieces
// without length are dropped. The first of the longest pieces is kept.
SplitPieces splitLineAtPoint(IGeometry& line, IPoint& point, SplitZs zs);

// Distributes the parts of a line if two or more of them end at the point; otherwise there are no pieces. Each piece
// but the last ends with such a part. The last piece that has a length is kept.
SplitPieces splitLineAtSharedEnd(IGeometry& line, IPoint& point, SplitZs zs);

// The last piece is kept. New vertices have no Z value.
SplitPieces cutPolygon(IGeometry& polygon, IPolyline& cutter);

// Gives a Z value to each vertex of the piece that lacks one. It is interpolated within the piece if possible, and
// otherwise derived from the whole shape. Does nothing unless both are Z-aware.
void fillMissingZs(IGeometry& piece, IGeometry& whole);

// Returns the area of the shape if `kind` is polygon, and otherwise its planar length. Returns 0 for a null shape, and
// for one that has no such measure.
double SplitMeasure(IGeometry* shape, vornGeometryType kind);

}  // namespace vorn

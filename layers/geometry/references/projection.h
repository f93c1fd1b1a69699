// Coordinate systems, and the projection of points between them.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "geometry/shapes/shape.h"

struct PJconsts;

namespace vorn::geometry {

// An immutable coordinate system, shared by its spatial references. Two are the same if their definitions are
// equal.
struct CoordinateSystem {
  enum class Kind : uint8_t { Undefined, Geographic, Projected };
  Kind kind = Kind::Undefined;
  std::string definition;  // AUTHORITY:CODE (EPSG:4326) or WKT; empty if undefined
  std::string authority;
  int32_t code = 0;  // 0 if there is no authority code
  std::string name = "Unknown";
  std::string unitName;
  double unitFactor = 1;  // metres or radians per unit
  uint64_t number = 0;    // unique in the process; a key of the transformation cache
};
using System = std::shared_ptr<const CoordinateSystem>;

inline bool sameSystem(const System& a, const System& b) noexcept { return a == b || a->definition == b->definition; }
// Returns false if the systems are the same, or if either is undefined.
inline bool needsProjection(const System& from, const System& to) noexcept {
  return !sameSystem(from, to) && !from->definition.empty() && !to->definition.empty();
}

const System& undefinedSystem();
// Both throw error::InvalidSpatialReference for a system that PROJ does not know.
System systemOfCode(int32_t code);
System systemOfText(std::string_view text);          // a definition or WKT; empty gives the undefined system
std::string textOf(const CoordinateSystem& system);  // WKT
System geographicSystemOf(const CoordinateSystem& projected);
// Returns the longitude and latitude of the projection's origin, in radians. One that it does not define is 0.
WKSPoint originOf(const CoordinateSystem& projected);
// Returns true for a map of the world that consists of several lobes.
bool isInterrupted(const CoordinateSystem& projected);
// Returns where the system is meant to be used, in degrees from its own prime meridian, or empty bounds if that is
// unknown. XMax may exceed 180.
WKSEnvelope areaOfUse(const CoordinateSystem& system);
// Returns the version of the authority's dataset in the PROJ database.
std::string versionOfAuthority(const std::string& authority);

// Returns a full circle in the unit of a geographic system.
double turnOf(const CoordinateSystem& geographic) noexcept;
// Returns 0.001 metres, converted to the system's unit.
double defaultTolerance(const CoordinateSystem& system) noexcept;

// Returns the image of each vertex, or the two corners of a rectangle that covers the image of an envelope. The shape
// must not be empty, and must need the projection. Throws E_FAIL if a vertex cannot be projected.
std::vector<WKSPoint> projectedVertices(const Shape& shape, const System& from, const System& to);

// Projects single points, on the thread that created it. A point that cannot be projected gives one that is not
// finite.
class PointProjection {
 public:
  PointProjection(const System& from, const System& to);
  // Rounding may have moved a point of a projected system off the edge of its map. So if it cannot be projected, a
  // place just inside is tried.
  WKSPoint operator()(WKSPoint point) const;
  WKSPoint inverse(WKSPoint point) const { return transform(point, false); }

 private:
  WKSPoint transform(WKSPoint point, bool isForward) const;
  std::shared_ptr<PJconsts> transformation_;  // null if no projection is needed
  bool isFromMap_;
  double pole_;  // the latitude of the north pole; infinite if the target is projected
};

}  // namespace vorn::geometry

// Coordinate systems, and the projection of shapes between them.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "geometry/shapes/shape.h"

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

const System& undefinedSystem();
// Both throw error::InvalidSpatialReference for a system that PROJ does not know.
System systemOfCode(int32_t code);
System systemOfText(std::string_view text);          // a definition or WKT; empty gives the undefined system
std::string textOf(const CoordinateSystem& system);  // WKT
System geographicSystemOf(const CoordinateSystem& projected);
// Returns the version of the authority's dataset in the PROJ database.
std::string versionOfAuthority(const std::string& authority);

// Returns 0.001 metres, converted to the system's unit.
double defaultTolerance(const CoordinateSystem& system) noexcept;

// Projects X and Y in place, and returns true if any of them changed. Does nothing if either system is undefined.
// If a vertex cannot be projected, throws E_FAIL and leaves the shape unchanged.
bool project(Shape& shape, const System& from, const System& to);

}  // namespace vorn::geometry

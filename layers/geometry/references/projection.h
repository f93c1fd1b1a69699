// Coordinate systems, and shapes on their way from one to another.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Made once and shared by all references to it: two are the same when their definitions are.
struct CoordinateSystem {
  enum class Kind : uint8_t { Undefined, Geographic, Projected };
  Kind kind = Kind::Undefined;
  std::string definition;  // authority and code, as in EPSG:4326, or a WKT text; none when undefined
  std::string authority;
  int32_t code = 0;  // 0: in no list
  std::string name = "Unknown";
  std::string unitName;
  double unitFactor = 1;  // metres or radians in one unit
  uint64_t number = 0;    // the process's own, for the keys of transformations
};
using System = std::shared_ptr<const CoordinateSystem>;

inline bool sameSystem(const System& a, const System& b) noexcept { return a == b || a->definition == b->definition; }

const System& undefinedSystem();
// Both raise error::InvalidSpatialReference for what PROJ doesn't know.
System systemOfCode(int32_t code);
System systemOfText(std::string_view text);          // a definition, or a WKT text; none: undefined
std::string textOf(const CoordinateSystem& system);  // WKT
System geographicSystemOf(const CoordinateSystem& projected);
// Of the list that the system's code comes from.
std::string versionOfAuthority(const std::string& authority);

// 0.001 metres in the system's unit.
double defaultTolerance(const CoordinateSystem& system) noexcept;

// True when a coordinate changed. When one can't be projected, raises E_FAIL and leaves the shape
// as it was. Z and M stay. Nothing is known of an undefined system: coordinates stay.
bool project(Shape& shape, const System& from, const System& to);

}  // namespace vorn::geometry

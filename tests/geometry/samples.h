// Sample geometries for the tests of every persisted form.
#pragma once

#include "shapes.h"

namespace vorn {

inline constexpr double kInfinity = std::numeric_limits<double>::infinity();

inline void setZs(const Ref<IGeometry>& geometry) {
  EXPECT_EQ(query<IZAware>(geometry)->put_ZAware(VARIANT_TRUE), S_OK);
  EXPECT_EQ(query<IMAware>(geometry)->put_MAware(VARIANT_TRUE), S_OK);
}

// Returns geometries of every type: empty and not, with and without Z and M.
inline std::vector<Ref<IGeometry>> samples() {
  std::vector<Ref<IGeometry>> all;
  for (const bool aware : {false, true}) {
    for (const auto type :
         {vornGeometryPoint, vornGeometryMultipoint, vornGeometryPolyline, vornGeometryPolygon, vornGeometryEnvelope})
      all.push_back(newGeometry(type));
    all.push_back(point(1.5, -2.25));
    all.push_back(multipoint({{1, 2}, {3, 4}, {1, 2}}));
    all.push_back(line({{0, 0}, {1e7, 1e-7}}));
    all.push_back(shape(vornGeometryPolyline, {{{0, 0}, {1, 1}}, {{5, 5}, {6, 6}, {7, 5}}}));
    all.push_back(polygon(square(0, 0, 10)));
    // A hole with an island in it; then a hole that precedes its outer ring.
    all.push_back(shape(vornGeometryPolygon, {square(0, 0, 10), square(1, 1, 8), square(2, 2, 2)}));
    all.push_back(shape(vornGeometryPolygon, {square(21, 21, 2), square(0, 0, 10), square(20, 20, 10)}));
    all.push_back(envelope(5, 5, -5, -5));
    if (aware)
      for (size_t i = all.size() / 2; i < all.size(); ++i) setZs(all[i]);
  }
  auto high = point(3, 4);
  setZs(high);
  EXPECT_EQ(query<IPoint>(high)->put_Z(8848.86), S_OK);
  EXPECT_EQ(query<IPoint>(high)->put_M(0.5), S_OK);
  all.push_back(high);
  all.push_back(withZs(vornGeometryPolygon, {{0, 0, 1, kNone}, {0, 0.1, kNone, 2}, {1e300, 0, -kInfinity, 3}}));
  all.push_back(envelope(-kInfinity, 0, kInfinity, 1));
  return all;
}

}  // namespace vorn

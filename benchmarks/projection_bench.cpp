// Compares projecting shapes with the same calls of PROJ.
#include <proj.h>

#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

// Times projecting 1000 shapes to another reference system and back, through the geometry objects
// and through PROJ directly. The template arguments choose the shape, where 0 corners mean a
// single point, and the code of the target system. Both sides get their coordinates from shapeAt
// and change them in place, and the way back prepares the shapes for the next round.
constexpr int kShapes = 1000;

// Places the shapes in rows of 40, 5000 units apart. Shape 85 is at x = 425,000 and y = 5,410,000.
std::vector<WKSPoint> shapeAt(int i, int corners) {
  const double x = 400'000 + i % 40 * 5000, y = 5'400'000 + i / 40 * 5000;
  return corners ? star(x, y, 2000, corners) : std::vector{WKSPoint{x, y}};
}

Ref<ISpatialReference> referenceOf(int32_t code) {
  Ref<ISpatialReference> reference;
  check(create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(code, reference.out()));
  return reference;
}

// A shape that is projected there and back differs only by rounding, so the same shapes serve every round.
template <int corners, int target>
void ours(benchmark::State& state) {
  const auto local = referenceOf(25832), other = referenceOf(target);
  std::vector<Ref<IGeometry>> shapes;
  for (int i = 0; i < kShapes; ++i)
    check(shapes.emplace_back(geometryOf(shapeAt(i, corners)))->putref_SpatialReference(local.get()));
  for (auto _ : state)
    for (const auto& reference : {other, local})
      for (const auto& shape : shapes) check(shape->Project(reference.get()));
}

template <int corners, int target>
void bare(benchmark::State& state) {
  PJ_CONTEXT* context = proj_context_create();
  PJ* plain = proj_create_crs_to_crs(context, "EPSG:25832", ("EPSG:" + std::to_string(target)).c_str(), nullptr);
  // Puts the easting or longitude first, whatever order the reference system prescribes; EPSG:4326
  // would otherwise expect latitude first. The result is a new object, so both are destroyed
  // later.
  PJ* projection = proj_normalize_for_visualization(context, plain);
  std::vector<std::vector<WKSPoint>> shapes;
  for (int i = 0; i < kShapes; ++i) {
    shapes.push_back(shapeAt(i, corners));
    if (corners) shapes.back().push_back(shapes.back()[0]);
  }
  // The stride of one WKSPoint lets PROJ step through X and Y where they lie, without separate
  // arrays.
  for (auto _ : state)
    for (const PJ_DIRECTION direction : {PJ_FWD, PJ_INV})
      for (auto& shape : shapes)
        proj_trans_generic(projection, direction, &shape[0].X, sizeof(WKSPoint), shape.size(), &shape[0].Y,
                           sizeof(WKSPoint), shape.size(), nullptr, 0, 0, nullptr, 0, 0);
  // The projections go before the context they were created in.
  proj_destroy(projection);
  proj_destroy(plain);
  proj_context_destroy(context);
}

const Pair points("project points", ours<0, 4326>, bare<0, 4326>);
const Pair polygons("project polygons", ours<12, 4326>, bare<12, 4326>);
const Pair between("project polygons between maps", ours<12, 3857>, bare<12, 3857>);

}  // namespace
}  // namespace vorn::bench

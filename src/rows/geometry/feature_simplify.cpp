/*
 * Makes a geometry simple in place, in the coordinate system of the feature's class, and tests
 * geometries for simplicity. Both methods ask the geometry for one specialised interface after
 * another and use the first that it has, so the order of the queries decides which repair or test
 * runs.
 */
#include "rows/geometry/feature_simplify.h"

#include <vorn/geometry_editing.h>

#include "core/schema/shape_fitting.h"
#include "rows/feature/feature.h"

namespace vorn {

HRESULT FeatureSimplify::SimplifyGeometry(IGeometry* geometry) noexcept {
  if (!geometry) return S_OK;
  const auto polygon = query<IPolygon>(geometry);
  Ref<ISpatialReference> reference;
  if (const auto dataset = query<IGeoDataset>(record().owner()))
    RETURN_IF_FAILED(dataset->get_SpatialReference(reference.out()));
  // Simplifying may cut off a ring of which no vertex has a Z, and may add vertices without one.
  const auto z = isZAware(geometry) ? query<IZValues>(geometry) : nullptr;
  if (z) RETURN_IF_FAILED(z->FillMissingZs());
  if (reference) {
    if (polygon) RETURN_IF_FAILED(polygon->SimplifyPolygon());
    RETURN_IF_FAILED(geometry->Project(reference.get()));
  }
  if (z) RETURN_IF_FAILED(z->FillMissingZs());
  // The projection moves vertices, so a polygon that was simplified before it is simplified again.
  if (polygon) return polygon->SimplifyPolygon();
  if (const auto line = query<IPolylineSimplify>(geometry)) return line->Simplify();
  const auto other = query<ISimplify>(geometry);
  return other ? other->Simplify() : E_NOINTERFACE;
}

HRESULT FeatureSimplify::CheckSimple(IGeometry* geometry, int32_t* reason, VARIANT_BOOL* simple) noexcept {
  constexpr int32_t kMissingZ = 9;
  RETURN_IF_FAILED(clearOut(reason, simple));
  if (!geometry) return answer(simple, true);
  if (isZAware(geometry)) {
    VARIANT_BOOL hasAllZs = VARIANT_FALSE;
    RETURN_IF_FAILED(query<IZAware>(geometry)->get_HasAllZs(&hasAllZs));
    // Missing Zs are reported before any test of the shape; `simple` stays false from clearOut.
    if (!hasAllZs) return answer(reason, kMissingZ);
  }
  const auto withReason = query<ISimplicityReason>(geometry);
  const auto state = withReason ? Ref<ISimplicity>(withReason) : query<ISimplicity>(geometry);
  // Without this, a geometry already marked as simple could return that mark instead of being
  // tested.
  if (state) RETURN_IF_FAILED(state->put_IsKnownSimple(VARIANT_FALSE));
  if (const auto line = query<IPolylineSimplify>(geometry)) return line->QueryIsSimple(reason, simple);
  if (const auto points = query<IMultipointSimplicity>(geometry)) return points->QueryIsSimple(reason, simple);
  if (withReason) return withReason->QueryIsSimple(reason, simple);
  // A geometry with none of these interfaces counts as simple.
  return state ? state->get_IsSimple(simple) : answer(simple, true);
}

}  // namespace vorn

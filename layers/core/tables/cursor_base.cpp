#include "core/tables/cursor_base.h"

#include "core/errors.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Returns null if the filter is null or asks for no projection.
Ref<ISpatialReference> outputReferenceOf(IQueryFilter* filter) {
  Ref<ISpatialReference> system;
  if (filter) check(filter->get_OutputSpatialReference(nullptr, system.out()));
  return system;
}

// Returns a copy of the geometry projected to `system`, or null if it needs no projection. `assumed` is
// used for a geometry that has no spatial reference.
Ref<IGeometry> projectedCopy(ISpatialReference* system, IGeometry& geometry, ISpatialReference* assumed = nullptr) {
  Ref<ISpatialReference> own = ask(geometry, &IGeometry::get_SpatialReference);
  if (!own) own = assumed;
  if (!own || !system || own.get() == system) return nullptr;
  Ref<IGeometry> copy;
  check(copyObject(&geometry, copy));
  check(copy->putref_SpatialReference(own.get()));
  check(copy->Project(system));
  return copy;
}

}  // namespace

Ref<ISpatialTest> spatialTestOf(IQueryFilter* filter, ISpatialReference* system) {
  const auto spatial = query<ISpatialFilter>(filter);
  if (!spatial) return nullptr;
  const vornSpatialRelEnum relation = ask(*spatial, &ISpatialFilter::get_SpatialRel);
  const Ref<IGeometry> geometry = ask(*spatial, &ISpatialFilter::get_Geometry);
  if (relation == vornSpatialRelUndefined || !geometry) return nullptr;
  const Ref<IGeometry> projected = projectedCopy(system, *geometry, outputReferenceOf(filter).get());
  Ref<ISpatialTest> test;
  check(create(CLSID_SpatialTest, test));
  check(test->Init((projected ? projected : geometry).get(), relation,
                   ask(*spatial, &ISpatialFilter::get_SpatialRelDescription)));
  return test;
}

HRESULT CursorBase::SetupSpatialReference(IQueryFilter* filter, IFeatureClass* featureClass) noexcept {
  return guard([&] {
    const auto dataset = query<IGeoDataset>(featureClass);
    stored_ = dataset ? ask(*dataset, &IGeoDataset::get_SpatialReference) : nullptr;
    output_ = outputReferenceOf(filter);
    if (!output_) output_ = stored_;
    if (!stored_) stored_ = output_;
  });
}

HRESULT CursorBase::SetupSpatialFilter(IQueryFilter* filter) noexcept {
  return attempt<ISpatialFilter>([&] { test_ = spatialTestOf(filter, stored_.get()); });
}

HRESULT CursorBase::ShapePassesFilter(IGeometry* shape, bool& passes) const noexcept {
  passes = !test_;
  if (!test_ || !shape) return S_OK;
  return guard([&] {
    const Ref<IGeometry> projected = projectedCopy(stored_.get(), *shape);
    // Snapping removes the projection's rounding error, which would separate shapes that touch.
    if (projected) check(projected->SnapToSpatialReference());
    VARIANT_BOOL result = VARIANT_FALSE;
    check(test_->Passes(projected ? projected.get() : shape, &result));
    passes = result;
  });
}

HRESULT CursorBase::RowPassesFilter(IFeature* feature, bool& passes) const noexcept {
  passes = false;
  Ref<IGeometry> shape;
  if (test_ && feature) RETURN_IF_FAILED(feature->get_Shape(shape.out()));
  return ShapePassesFilter(shape.get(), passes);
}

}  // namespace vorn

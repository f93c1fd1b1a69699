/*
 * Decides whether the rows of a cursor pass the spatial part of a query filter.
 * `SetupSpatialReference` must run before `SetupSpatialFilter`, because the test is built in the
 * output system that the first one stores. Shapes are then brought into that same system before
 * they are tested.
 */
#include "core/cursor_base.h"

#include "core/cloning.h"
#include "core/errors.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Null: as the table has them.
Ref<ISpatialReference> wantedSystem(IQueryFilter* filter) {
  Ref<ISpatialReference> system;
  if (filter) check(filter->get_OutputSpatialReference(nullptr, system.out()));
  return system;
}

// The geometry itself when it needn't move, otherwise a copy. `assumed`: its system when it tells none.
Ref<IGeometry> inSystem(const Ref<IGeometry>& geometry, ISpatialReference* system, ISpatialReference* assumed) {
  Ref<ISpatialReference> own = ask(*geometry, &IGeometry::get_SpatialReference);
  if (!own) own = assumed;
  // Systems are compared by identity, so an equal system in another object still leads to a
  // projected copy.
  if (!own || !system || own.get() == system) return geometry;
  Ref<IGeometry> copy;
  // Projecting changes a geometry in place, so the caller's one is left alone. The copy gets its
  // system first, since it may have had none to project from.
  check(copyObject(geometry.get(), copy));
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
  // A null test means that there is no spatial condition, and every shape passes.
  if (relation == vornSpatialRelUndefined || !geometry) return nullptr;
  Ref<ISpatialTest> test;
  check(create(CLSID_SpatialTest, test));
  check(test->Init(inSystem(geometry, system, wantedSystem(filter).get()).get(), relation,
                   ask(*spatial, &ISpatialFilter::get_SpatialRelDescription)));
  return test;
}

HRESULT CursorBase::SetupSpatialReference(IQueryFilter* filter, IFeatureClass* featureClass) noexcept {
  return guard([&] {
    output_ = wantedSystem(filter);
    const auto dataset = query<IGeoDataset>(featureClass);
    // The class's own system counts only if the filter asks for none.
    if (!output_ && dataset) output_ = ask(*dataset, &IGeoDataset::get_SpatialReference);
  });
}

HRESULT CursorBase::SetupSpatialFilter(IQueryFilter* filter) noexcept {
  return attempt<ISpatialFilter>([&] { test_ = spatialTestOf(filter, output_.get()); });
}

HRESULT CursorBase::ShapePassesFilter(IGeometry* shape, bool& passes) const noexcept {
  passes = !test_;
  // With a test, a missing shape fails without being an error; without one, it passes.
  if (!test_ || !shape) return S_OK;
  return guard([&] {
    VARIANT_BOOL verdict = VARIANT_FALSE;
    check(test_->Passes(inSystem(shape, output_.get(), nullptr).get(), &verdict));
    passes = verdict;
  });
}

HRESULT CursorBase::RowPassesFilter(IFeature* feature, bool& passes) const noexcept {
  passes = false;
  Ref<IGeometry> shape;
  // The shape is fetched only if there is a test to need it.
  if (test_ && feature) RETURN_IF_FAILED(feature->get_Shape(shape.out()));
  return ShapePassesFilter(shape.get(), passes);
}

}  // namespace vorn

/*
 * Decides whether rows in memory pass the spatial condition of a filter. Setup settles the stored
 * and the output spatial reference, then prepares a test in the stored one; the order matters
 * because the test is built from stored_. A row is tested through its shape. If that fails with
 * E_FAIL, the projection is repeated on a copy to find out whether it was the cause and to name
 * the row in the error.
 */
#include "core/tables/cursor_base.h"

#include <vorn/spatial_search.h>

#include "core/tables/filters.h"
#include "core/tables/held_row.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

Ref<ISpatialTest> spatialTestOf(IQueryFilter* filter, ISpatialReference* system) {
  const auto spatial = query<ISpatialFilter>(filter);
  if (!spatial) return nullptr;
  const vornSpatialRelEnum relation = ask(*spatial, &ISpatialFilter::get_SpatialRel);
  const Ref<IGeometry> geometry = ask(*spatial, &ISpatialFilter::get_Geometry);
  // Either gap means that there is no condition, so all shapes pass rather than none.
  if (relation == vornSpatialRelUndefined || !geometry) return nullptr;
  Ref<IClassSpatialTest> test;
  check(create(CLSID_SpatialTest, test));
  check(test->InitForClass(geometry.get(), relation, ask(*spatial, &ISpatialFilter::get_SpatialRelDescription), system,
                           outputReferenceOf(*filter).get()));
  return test;
}

void throwProjectionFailure(HRESULT result, IGeometry& shape, ISpatialReference& target, std::optional<int64_t> oid) {
  const Ref<ISpatialReference> source = ask(shape, &IGeometry::get_SpatialReference);
  // The detailed message needs the name of the source system. Without one, or for another code
  // than E_FAIL, the callee's own failure is passed on.
  if (result != E_FAIL || !source) throwCalleeFailure(result);
  const std::u16string row = oid ? u"row " + toUtf16(std::to_string(*oid)) : u"a row";
  throw Failure(result, u"The shape of " + row + u" cannot be projected from " +
                            ask(*source, &ISpatialReference::get_Name).str() + u" to " +
                            ask(target, &ISpatialReference::get_Name).str() + u".");
}

HRESULT CursorBase::SetupSpatialReference(IQueryFilter* filter, IFeatureClass* featureClass) noexcept {
  return guard([&] {
    const auto dataset = query<IGeoDataset>(featureClass);
    stored_ = dataset ? ask(*dataset, &IGeoDataset::get_SpatialReference) : nullptr;
    output_ = filter ? outputReferenceOf(*filter) : nullptr;
    if (!output_) output_ = stored_;
    // Without a class the filter's system stands in for the stored one, so projectsOutput() is
    // false. A class that has no system of its own keeps stored_ null.
    if (!dataset) stored_ = output_;
  });
}

HRESULT CursorBase::SetupSpatialFilter(IQueryFilter* filter) noexcept {
  return attempt<ISpatialFilter>([&] { test_ = spatialTestOf(filter, stored_.get()); });
}

std::optional<WKSEnvelope> CursorBase::searchBounds() const {
  WKSEnvelope bounds;
  // `bounds` is uninitialized and must not be read unless the call has filled it.
  return test_ && fetched(test_->QuerySearchBounds(&bounds)) ? std::optional(bounds) : std::nullopt;
}

HRESULT CursorBase::ShapePassesFilter(IGeometry* shape, bool& passes) const noexcept {
  // Without a test even a null shape passes. With one, a null shape leaves `passes` false and the
  // result S_OK.
  passes = !test_;
  if (!test_ || !shape) return S_OK;
  VARIANT_BOOL result = VARIANT_FALSE;
  RETURN_IF_FAILED(test_->Passes(shape, &result));
  passes = result;
  return S_OK;
}

HRESULT CursorBase::RowPassesFilter(IFeature* feature, bool& passes) const noexcept {
  passes = false;
  Ref<IGeometry> shape;
  // The shape is fetched only if a test needs it. A null feature is then treated like a null
  // shape.
  if (test_ && feature) RETURN_IF_FAILED(guard([&] { shape = RowPeek(*feature).shape(); }));
  const HRESULT result = ShapePassesFilter(shape.get(), passes);
  if (result != E_FAIL || !stored_) return result;
  // If the projection is what failed, repeat it here, where the row is known.
  return guard([&] {
    Ref<IGeometry> copy;
    // Project changes the object it is called on, and the row's own shape must stay as it is.
    check(copyObject(shape.get(), copy));
    const HRESULT projected = copy->Project(stored_.get());
    // The projection works, so something else failed: the original E_FAIL is returned.
    if (succeeded(projected)) return result;
    int64_t oid = 0;
    throwProjectionFailure(projected, *shape, *stored_,
                           hasValue(feature->get_OID(&oid)) ? std::optional(oid) : std::nullopt);
  });
}

}  // namespace vorn

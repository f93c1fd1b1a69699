// The methods of IFeatureEditImpl that test and establish the spatial reference of shapes.
#include <vorn/collections.h>

#include "core/errors.h"
#include "framework/collections/elements.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// Calls `visit` for each member until it returns false.
template <class Visit>
HRESULT visitFeatureSteps(ISet* features, Visit&& visit) noexcept {
  if (!features) return E_POINTER;
  return attempt<IFeatureEditImpl>([&] {
    // A failure ends the visit, but the members before it have already been visited and keep their
    // changes.
    for (const Ref<IUnknown>& member : elementsOf(*features)) {
      const auto steps = query<IFeatureEditImpl>(member);
      if (!steps) throw Failure(error::FeatureNotFound);
      if (!visit(*steps)) break;
    }
  });
}

}  // namespace

HRESULT FeatureEditSteps::PrepareShape() noexcept { return PrepareGeometry(entry<FeatureShape>().heldShape().get()); }

HRESULT FeatureEditSteps::PrepareGeometry(IGeometry* geometry) noexcept {
  return entry<FeatureShape>().PrepareGeometry(geometry);
}

HRESULT FeatureEditSteps::UpdateAreaAndLength(IGeometry* shape) noexcept {
  return entry<FeatureShape>().UpdateAreaAndLength(shape);
}

HRESULT FeatureEditSteps::ProjectAndSnap(IGeometry* geometry, ISpatialReference* reference) noexcept {
  if (!geometry || !reference) return E_INVALIDARG;
  Ref<ISpatialReference> own;
  RETURN_IF_FAILED(geometry->get_SpatialReference(own.out()));
  // The geometry is changed in place and stays projected if a later step fails.
  if (!sameObject(own.get(), reference)) RETURN_IF_FAILED(geometry->Project(reference));
  VARIANT_BOOL snaps = VARIANT_FALSE;
  RETURN_IF_FAILED(reference->get_HasXYPrecision(&snaps));
  if (snaps && failed(geometry->SnapToSpatialReference())) return chainError<IFeatureEditImpl>(error::SnapFailed);
  return S_OK;
}

HRESULT FeatureEditSteps::PrepareRowSet(ISet* features) noexcept {
  return visitFeatureSteps(features, [](IFeatureEditImpl& feature) {
    check(feature.PrepareShape());
    return true;
  });
}

HRESULT FeatureEditSteps::get_ShapeMatchesClass(VARIANT_BOOL* matches) noexcept {
  // A feature without a shape matches, because a null geometry does.
  return SpatialReferenceMatches(entry<FeatureShape>().heldShape().get(), matches);
}

HRESULT FeatureEditSteps::RowSetMatchesClass(ISet* features, VARIANT_BOOL* match) noexcept {
  // An empty set matches. Each visit overwrites the caller's value, and the first mismatch ends
  // the loop, so the last value written is the answer for the set. The test can also change
  // features, because a held shape without a spatial reference is prepared on the way.
  RETURN_IF_FAILED(answer(match, true));
  return visitFeatureSteps(features, [&](IFeatureEditImpl& feature) {
    check(feature.get_ShapeMatchesClass(match));
    return *match != VARIANT_FALSE;
  });
}

// A geometry without a spatial reference is given the class's. A class without one accepts every geometry.
HRESULT FeatureEditSteps::SpatialReferenceMatches(IGeometry* geometry, VARIANT_BOOL* matches) noexcept {
  // Presets the answer to true for a null geometry and to false otherwise, so a failure further
  // down leaves it false.
  RETURN_IF_FAILED(answer(matches, !geometry));
  if (!geometry) return S_OK;
  Ref<ISpatialReference> wanted, own;
  // An owner that is not a geographic dataset leaves the wanted reference null, which counts as a
  // match below.
  if (const auto dataset = query<IGeoDataset>(record().owner()))
    RETURN_IF_FAILED(dataset->get_SpatialReference(wanted.out()));
  RETURN_IF_FAILED(geometry->get_SpatialReference(own.out()));
  if (!own || !wanted || sameObject(own.get(), wanted.get())) {
    *matches = VARIANT_TRUE;
    // Only a geometry without its own reference is prepared; one that already matches is left
    // untouched.
    return own ? S_OK : PrepareGeometry(geometry);
  }
  // Two different objects can describe the same system, so they are compared by value. Neither is
  // null at this point.
  const auto comparable = query<IClone>(own);
  return comparable ? comparable->IsEqual(query<IClone>(wanted).get(), matches) : E_NOINTERFACE;
}

}  // namespace vorn

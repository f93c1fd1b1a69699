#include "core/schema/shape_fitting.h"

#include <vorn/errors.h>
#include <vorn/geometry_editing.h>
#include <vorn/row_owner.h>

#include "core/schema/geometry_types.h"
#include "platform/answer.h"

namespace vorn {
namespace {

bool acceptsPoints(IFeatureClass& featureClass) noexcept {
  Ref<IUnknown> extension;
  VARIANT_BOOL accepts = VARIANT_FALSE;
  if (failed(featureClass.get_Extension(extension.out()))) return false;
  const auto acceptance = query<IAcceptsPoints>(extension);
  return acceptance && succeeded(acceptance->get_AcceptsPoints(&accepts)) && accepts;
}

}  // namespace

bool isZAware(IGeometry* shape) noexcept {
  VARIANT_BOOL aware = VARIANT_FALSE;
  const auto z = query<IZAware>(shape);
  return z && succeeded(z->get_ZAware(&aware)) && aware;
}

bool isMAware(IGeometry* shape) noexcept {
  VARIANT_BOOL aware = VARIANT_FALSE;
  const auto m = query<IMAware>(shape);
  return m && succeeded(m->get_MAware(&aware)) && aware;
}

void requireFits(IGeometry& shape, IFeatureClass& featureClass, bool classHasZ) {
  const vornGeometryType wanted = ask(featureClass, &IFeatureClass::get_ShapeType);
  if (takesAnyShape(wanted)) return;
  const vornGeometryType type = ask(shape, &IGeometry::get_GeometryType);
  if (type != wanted && !(type == vornGeometryPoint && acceptsPoints(featureClass))) {
    const char16_t* const name = nameOf(kGeometryTypeNames, wanted);
    throw Failure(error::GeometryTypeUnsupported, name ? u"The class accepts only " + std::u16string(name) : u"");
  }
  requireZs(shape, classHasZ);
}

void requireZs(IGeometry& shape, bool classHasZ) {
  const bool isAware = isZAware(&shape);
  if (classHasZ && !isAware) throw Failure(error::GeometryHasNoZ);
  if (!classHasZ && isAware) throw Failure(error::GeometryMustNotHaveZ);
  if (isAware && !ask(*query<IZAware>(&shape), &IZAware::get_HasAllZs)) throw Failure(error::GeometryHasNullZ);
}

HRESULT fitToReference(IGeometry& shape, ISpatialReference* reference) noexcept {
  if (!reference) return S_OK;
  Ref<ISpatialReference> own;
  RETURN_IF_FAILED(shape.get_SpatialReference(own.out()));
  if (own.get() != reference && !sameObject(own.get(), reference)) RETURN_IF_FAILED(shape.Project(reference));
  VARIANT_BOOL snaps = VARIANT_FALSE;
  RETURN_IF_FAILED(reference->get_HasXYPrecision(&snaps));
  return snaps ? shape.SnapToSpatialReference() : S_OK;
}

HRESULT fitMeasures(IGeometry& shape, IGeometryDef& field) noexcept {
  vornGeometryType type{};
  VARIANT_BOOL hasM = VARIANT_FALSE;
  RETURN_IF_FAILED(field.get_GeometryType(&type));
  RETURN_IF_FAILED(field.get_HasM(&hasM));
  if (takesAnyShape(type)) return S_OK;
  if (const auto m = query<IMAware>(&shape)) RETURN_IF_FAILED(m->put_MAware(hasM));
  if (!hasM) return S_OK;
  Ref<ISpatialReference> reference;
  RETURN_IF_FAILED(shape.get_SpatialReference(reference.out()));
  if (!reference) return S_OK;
  VARIANT_BOOL snaps = VARIANT_TRUE;
  if (const auto capability = query<IMCapability>(reference)) RETURN_IF_FAILED(capability->get_HasM(&snaps));
  if (snaps) RETURN_IF_FAILED(reference->get_HasMPrecision(&snaps));
  const auto snapping = query<IMSnap>(&shape);
  return snaps && snapping ? snapping->SnapMsToSpatialReference() : S_OK;
}

}  // namespace vorn

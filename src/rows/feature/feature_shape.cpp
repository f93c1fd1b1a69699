// A feature's shape. The row hands out the object that it holds, so callers may change it in place;
// what it was and where it lay is noted before they get it.
#include <utility>

#include <vorn/row_owner.h>

#include "core/errors.h"
#include "framework/cloning/cloning.h"
#include "rows/feature/feature.h"
#include "rows/feature/refusals.h"

namespace vorn {
namespace {

void resetChangeMark(IGeometry* shape) noexcept {
  if (const auto mark = query<IChangeMark>(shape)) static_cast<void>(mark->put_IsModified(VARIANT_FALSE));
}

bool sameSystem(ISpatialReference* a, ISpatialReference* b) noexcept {
  if (a == b) return true;
  const auto clone = query<IClone>(a);
  VARIANT_BOOL equal = VARIANT_FALSE;
  return clone && succeeded(clone->IsEqual(query<IClone>(b).get(), &equal)) && equal;
}

}  // namespace

HRESULT Feature::get_Shape(IGeometry** shape) noexcept {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  if (!shapeSlot_) return refuse<IFeature>(E_FAIL, u"The feature was read without its shape.");
  IGeometry* held = this->shape();
  if (!held) return S_OK;
  RETURN_IF_FAILED(keepExtent(held));
  if (held != watchedShape_) watchShape(held);
  return answer(shape, held);
}

// What callers do to the shape from here on is a change.
void Feature::watchShape(IGeometry* shape) noexcept {
  resetChangeMark(shape);
  watchedShape_ = shape;
}

HRESULT Feature::get_ShapeCopy(IGeometry** shape) noexcept {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  Ref<IGeometry> held, copy;
  RETURN_IF_FAILED(get_Shape(held.out()));
  if (!held) return S_OK;
  RETURN_IF_FAILED(copyObject(held.get(), copy));
  resetChangeMark(copy.get());
  *shape = copy.detach();
  return S_OK;
}

// Tables look there for what has to be drawn or indexed anew, so it is kept in their own system.
HRESULT Feature::keepExtent(IGeometry* shape) noexcept {
  if (!extent_.IsEmpty()) return S_OK;
  Ref<ISpatialReference> own, tables;
  static_cast<void>(shape->get_SpatialReference(own.out()));
  if (const auto dataset = query<IGeoDataset>(owner_)) static_cast<void>(dataset->get_SpatialReference(tables.out()));
  Ref<IGeometry> projected(shape);
  if (own && tables && !sameSystem(own.get(), tables.get())) {
    RETURN_IF_FAILED(copyObject(shape, projected));
    if (failed(projected->Project(tables.get()))) return S_OK;  // it lies where that system has no place
  }
  if (const auto bounds = query<IEnvelopeQuery>(projected)) static_cast<void>(bounds->QueryWKSEnvelope(&extent_));
  return S_OK;
}

HRESULT Feature::putref_Shape(IGeometry* shape) noexcept {
  Ref<IField> field;
  if (!fields_ || failed(fields_->get_Field(shapeField_, field.out()))) return refuse<IFeature>(error::FieldNotFound);
  VARIANT_BOOL editable = VARIANT_FALSE;
  if (failed(field->get_Editable(&editable)) || !editable) return refuse<IFeature>(error::FieldNotEditable);
  if (shape)
    if (const HRESULT refused = checkShapeForField(shape); refused != S_OK) return refuse<IFeature>(refused);
  if (IGeometry* replaced = this->shape()) static_cast<void>(keepExtent(replaced));
  return SetShape(shape);
}

HRESULT Feature::SetShape(IGeometry* shape) noexcept {
  if (deleted_) return refuse<IFeatureBuffer>(E_FAIL, u"The feature is deleted.");
  if (!shapeSlot_) return E_FAIL;
  if (shape) {
    RETURN_IF_FAILED(PrepareGeometry(shape));
    RETURN_IF_FAILED(prepareShapeMeasures(shape));
  }
  // Many change the shape that they got and put it back: the same object, but another value.
  VARIANT_BOOL changedInPlace = VARIANT_FALSE;
  static_cast<void>(ShapeGeometryChanged(&changedInPlace));
  if (changedInPlace) unchanged_ = false;

  const Variant before(shapeSlot_->value);
  RETURN_IF_FAILED(replaceValue(shapeField_, *shapeSlot_, shape ? Variant(Ref<IGeometry>(shape)) : Variant::null()));
  if (const HRESULT updated = UpdateAreaAndLength(shape); failed(updated)) {
    static_cast<void>(replaceValue(shapeField_, *shapeSlot_, Variant(before)));
    return chainError<IFeatureBuffer>(updated);
  }
  watchedShape_ = shape;
  if (const auto holder = query<IRedrawAreaHolder>(owner_); holder && shape) {
    Ref<IRedrawArea> area;
    if (succeeded(holder->get_RedrawArea(area.out())) && area) static_cast<void>(area->AddGeometry(shape));
  }
  return S_OK;
}

HRESULT Feature::get_ShapeFieldIndex(int32_t* index) noexcept { return answer(index, shapeField_); }

HRESULT Feature::get_Extent(IEnvelope** extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  Ref<IEnvelope> envelope;
  RETURN_IF_FAILED(create(CLSID_Envelope, envelope));
  if (IGeometry* held = shape()) RETURN_IF_FAILED(held->QueryEnvelope(envelope.get()));
  *extent = envelope.detach();
  return S_OK;
}

HRESULT Feature::get_FeatureType(int32_t* type) noexcept {
  constexpr int32_t kSimple = 1;
  RETURN_IF_FAILED(answer(type, kSimple));
  if (const auto featureClass = query<IFeatureClass>(owner_)) static_cast<void>(featureClass->get_FeatureType(type));
  return S_OK;
}

HRESULT Feature::UpdateAreaAndLength(IGeometry* shape) noexcept {
  const auto featureClass = query<IFeatureClassImpl>(owner_);
  if (!featureClass) return S_FALSE;
  int32_t areaField = -1, lengthField = -1;
  RETURN_IF_FAILED(featureClass->get_AreaFieldIndex(&areaField));
  RETURN_IF_FAILED(featureClass->get_LengthFieldIndex(&lengthField));
  for (const int32_t field : {areaField, lengthField})
    if (field != -1 && !slotOf(field)) return error::AreaOrLengthNotUpdated;

  double area = 0, length = 0;
  if (const auto measured = query<IArea>(shape)) RETURN_IF_FAILED(measured->get_Area(&area));
  if (const auto measured = query<ICurve>(shape)) RETURN_IF_FAILED(measured->get_Length(&length));
  const Variant areaValue(area), lengthValue(length);
  if (areaField != -1) RETURN_IF_FAILED(WriteValue(areaField, &areaValue));
  return lengthField != -1 ? WriteValue(lengthField, &lengthValue) : S_OK;
}

}  // namespace vorn

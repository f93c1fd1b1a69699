/*
 * Reads, replaces and measures the geometry in one slot of the row's record. SetShapeFieldIndex
 * chooses the slot and must run again after the record's slots are replaced; without it getShape,
 * getShapeCopy and SetShape fail. Reads pass through heldShape. A put goes from putShape, which
 * checks the field and guards the tracking state, to SetShape, which prepares the geometry, stores
 * it and updates the area and length fields. ShapeChanges keeps track of ownership and changes,
 * and ValueAccess does the writing to the slots.
 */
#include "rows/feature/feature_shape.h"

#include <vorn/row_owner.h>

#include "core/errors.h"
#include "core/schema/field_in_row.h"
#include "framework/cloning/cloning.h"
#include "rows/feature/feature.h"

namespace vorn {

HRESULT FeatureShape::SetShapeFieldIndex(int32_t index) noexcept {
  slot_ = record().slotOf(index);
  field_ = slot_ ? index : -1;
  // A table that builds its shapes point by point leaves them marked.
  if (const auto held = heldShape(); isModified(held.get()))
    if (!entry<ShapeChanges>().isForeign(query<IOwnedGeometry>(held).get())) resetChangeMark(held.get());
  return S_OK;
}

Ref<IGeometry> FeatureShape::heldShape(bool isForCaller) noexcept {
  if (!slot_) return nullptr;
  // Must come before the slot is read, because it receives the slot by reference and may alter
  // what is in it.
  entry<ShapeChanges>().takeBackLent(*slot_, isForCaller);
  return objectIn<IGeometry>(slot_->value);
}

// Tells two cases apart: a record without a shape slot is an error, while a slot without a
// geometry succeeds with a null shape.
HRESULT FeatureShape::readShape(Ref<IGeometry>& held, bool isForCaller) noexcept {
  if (!slot_) return refuse<IFeature>(E_FAIL, u"The feature was read without its shape.");
  held = heldShape(isForCaller);
  return held ? entry<ShapeChanges>().cacheExtent(held.get()) : S_OK;
}

HRESULT FeatureShape::getShape(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  Ref<IGeometry> held;
  RETURN_IF_FAILED(readShape(held, true));
  // The caller receives the held object and may change it in place, so ShapeChanges has to learn
  // of it before it leaves the row.
  RETURN_IF_FAILED(entry<ShapeChanges>().own(held, true));
  return answer(shape, held);
}

HRESULT FeatureShape::getShapeCopy(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  Ref<IGeometry> held, copy;
  RETURN_IF_FAILED(readShape(held));
  if (!held) return S_OK;
  RETURN_IF_FAILED(copyObject(held.get(), copy));
  // The copy would otherwise start out with the change mark of the held shape and look edited to
  // its new owner.
  resetChangeMark(copy.get());
  *shape = copy.detach();
  return S_OK;
}

// The checks come first, so a shape that is refused leaves both the row and its tracking state
// untouched.
HRESULT FeatureShape::putShape(IGeometry* shape) noexcept {
  Ref<IField> field;
  if (failed(record().findField(field_, field))) return refuse<IFeature>(error::FieldNotFound);
  VARIANT_BOOL editable = VARIANT_FALSE;
  if (failed(field->get_Editable(&editable)) || !editable) return refuse<IFeature>(error::FieldNotEditable);
  if (shape) RETURN_IF_FAILED(checkShapeForField(shape));
  auto& changes = entry<ShapeChanges>();
  // Saved before forgetLent, so that a failed SetShape can put the tracking state back as it was.
  const ShapeChanges::State before = changes.shapeState();
  changes.forgetLent();
  // The extent of the old shape has to be taken now, while the row still holds it. Failing to get
  // it doesn't stop the put.
  if (const auto replaced = heldShape()) static_cast<void>(changes.cacheExtent(replaced.get()));
  const HRESULT result = SetShape(shape);
  if (failed(result)) changes.restoreShapeState(before);
  return result;
}

HRESULT FeatureShape::SetShape(IGeometry* shape) noexcept {
  RETURN_IF_FAILED(entry<RowStore>().requireNotDeleted());
  if (!slot_) return E_FAIL;
  Ref<IGeometry> own(shape);
  RETURN_IF_FAILED(entry<ShapeChanges>().copyForeign(own));
  // Tells own() below whether the row now has a copy or the caller's object. The preparation that
  // follows works in place, so without a copy it changes the caller's geometry.
  const bool isCopy = own != shape;
  shape = own.get();
  if (shape) {
    RETURN_IF_FAILED(PrepareGeometry(shape));
    RETURN_IF_FAILED(prepareShapeMeasures(shape));
  }
  // Callers often modify the shape in place and put the same object back, which a comparison cannot detect.
  VARIANT_BOOL changedInPlace = VARIANT_FALSE;
  // Has to run before replaceValue, while the previously held shape can still be asked.
  static_cast<void>(entry<ShapeChanges>().ShapeGeometryChanged(&changedInPlace));
  if (changedInPlace) entry<ReplicaTracking>().noteChange();

  // Keeps the old value, and with it the old geometry, available for the rollback below.
  const Variant before(slot_->value);
  RETURN_IF_FAILED(
      entry<ValueAccess>().replaceValue(field_, *slot_, shape ? Variant(Ref<IGeometry>(shape)) : Variant::null()));
  if (const HRESULT updated = UpdateAreaAndLength(shape); failed(updated)) {
    // Puts the old shape back, so that the row doesn't hold a new shape after reporting a failure.
    static_cast<void>(entry<ValueAccess>().replaceValue(field_, *slot_, Variant(before)));
    return chainError<IFeatureBuffer>(updated);
  }
  // Read again from the slot, so that what gets registered is the object the row really holds.
  own = heldShape();
  static_cast<void>(entry<ShapeChanges>().own(own, isCopy));
  // The shape is already stored at this point, so problems with the redraw area are ignored. A
  // null shape adds nothing to it.
  if (const auto holder = query<IRedrawAreaHolder>(record().owner()); holder && shape) {
    Ref<IRedrawArea> area;
    if (succeeded(holder->get_RedrawArea(area.out())) && area) static_cast<void>(area->AddGeometry(shape));
  }
  return S_OK;
}

// A row without a shape gives a new envelope with nothing set in it, not null. If the query fails,
// the caller's pointer stays null.
HRESULT FeatureShape::getExtent(IEnvelope** extent) noexcept {
  RETURN_IF_FAILED(clearOut(extent));
  Ref<IEnvelope> envelope;
  RETURN_IF_FAILED(create(CLSID_Envelope, envelope));
  if (const auto held = heldShape()) RETURN_IF_FAILED(held->QueryEnvelope(envelope.get()));
  *extent = envelope.detach();
  return S_OK;
}

HRESULT FeatureShape::UpdateAreaAndLength(IGeometry* shape) noexcept {
  const auto featureClass = query<IFeatureClassImpl>(record().owner());
  // S_FALSE is not a failure, so SetShape goes on for owners that keep no such fields.
  if (!featureClass) return S_FALSE;
  int32_t areaField = -1, lengthField = -1;
  RETURN_IF_FAILED(featureClass->get_AreaFieldIndex(&areaField));
  RETURN_IF_FAILED(featureClass->get_LengthFieldIndex(&lengthField));
  if (areaField == -1 && lengthField == -1) return S_OK;
  // The class gives positions in the table's own fields, which must be translated to positions in
  // this row. The -1 checks further down skip a field that has none.
  RETURN_IF_FAILED(guard([&] {
    const Ref<IFields> fields = ask(*record().owner(), &ITable::get_Fields);
    for (int32_t* field : {&areaField, &lengthField}) *field = indexInRow(*row(), *fields, *field);
  }));
  // Both slots are checked before either value is written, so a missing length slot can't leave
  // just the area updated.
  for (const int32_t field : {areaField, lengthField})
    if (field != -1 && !record().slotOf(field)) return error::AreaOrLengthNotUpdated;

  // A shape that lacks the interface gets 0. For a curve of length 12.5 that doesn't offer IArea,
  // the area field becomes 0 and the length field 12.5; for a null shape both become 0.
  const auto update = [&]<class I>(int32_t field, HRESULT (I::*getter)(double*) noexcept) -> HRESULT {
    if (field == -1) return S_OK;
    double measure = 0;
    if (const auto measured = query<I>(shape)) RETURN_IF_FAILED((measured.get()->*getter)(&measure));
    const Variant value(measure);
    return entry<ValueAccess>().WriteValue(field, &value);
  };
  RETURN_IF_FAILED(update(areaField, &IArea::get_Area));
  return update(lengthField, &ICurve::get_Length);
}

}  // namespace vorn

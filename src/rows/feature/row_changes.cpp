/*
 * Answers which fields of a row have changed and what they held before, and decides which geometry
 * object the row holds once callers have got, put or changed it. An old value starts in
 * editOriginals_, moves to readOriginals_ when the row is marked unchanged, and to firstOriginals_
 * when the row is read again. ShapeChanges relies on these maps for a replaced shape and on the
 * geometry's own mark for a change in place. Ownership is recorded inside the geometry, where
 * other rows see it too, while state_ keeps this row's side.
 */
#include "rows/feature/row_changes.h"

#include <algorithm>

#include <vorn/row_owner.h>

#include "core/schema/field_in_row.h"
#include "core/tables/held_row.h"
#include "framework/cloning/cloning.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {

void resetChangeMark(IGeometry* shape) noexcept {
  if (const auto mark = query<IChangeMark>(shape)) static_cast<void>(mark->put_IsModified(VARIANT_FALSE));
}

// A geometry without IChangeMark, or one that fails to answer, counts as unmodified.
bool isModified(IGeometry* shape) noexcept {
  VARIANT_BOOL modified = VARIANT_FALSE;
  const auto mark = query<IChangeMark>(shape);
  return mark && succeeded(mark->get_IsModified(&modified)) && modified;
}

// Projects the geometry in place, and `stored` still refers to it, so the returned value holds the
// projected shape. Without a geometry on both sides, or a spatial reference on both, nothing is
// projected.
Variant shapeLike(Variant stored, const VARIANT& replaced) {
  const auto shape = objectIn<IGeometry>(stored), old = objectIn<IGeometry>(replaced);
  const auto system = shape && old ? ask(*old, &IGeometry::get_SpatialReference) : nullptr;
  const auto own = system ? ask(*shape, &IGeometry::get_SpatialReference) : nullptr;
  if (own && own != system && !equalObjects(own.get(), system.get())) {
    check(shape->Project(system.get()));
    // The projection is no edit by a caller, so isModified must not report it as one.
    resetChangeMark(shape.get());
  }
  return stored;
}

namespace {

// Callers may change the objects that they get, but the row needs its original values.
HRESULT answerCopy(VARIANT* value, const VARIANT& original) noexcept {
  return guard([&] { *value = ownCopy(original).detach(); });
}

}  // namespace

HRESULT RowChanges::get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept {
  if (!changed) return E_POINTER;
  if (!record().hasField(index)) return E_INVALIDARG;
  return answer(changed, editOriginals_.contains(index));
}

// Goes back only to the last Store, unlike get_ReadOriginalValue. If a field was read as 1, stored
// as 2 and then set to 3, this returns 2 and the other returns 1. A field without an unsaved
// change yields its current value.
HRESULT RowChanges::get_OriginalValue(int32_t index, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!record().hasField(index)) return E_INVALIDARG;
  const auto original = editOriginals_.find(index);
  if (original != editOriginals_.end()) return answerCopy(value, original->second);
  Variant current;
  RETURN_IF_FAILED(entry<ValueAccess>().readValue(index, &current, false));
  return answerCopy(value, current);
}

// Marking saves the current value as the old one, so it must happen before the new value is
// written. Unmarking drops the old value and leaves the current one in the row.
HRESULT RowChanges::put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept {
  const int32_t field = static_cast<int32_t>(index);
  const RowValueSlot* slot = record().slotOf(field);
  if (!slot) return S_OK;
  if (!changed) {
    editOriginals_.erase(field);
    return S_OK;
  }
  // A second mark must not replace the value from before the first change.
  if (editOriginals_.contains(field)) return S_OK;
  // For an object, VariantCopy only adds a reference, so the map and the slot share it until the
  // slot gets another value.
  Variant current;
  RETURN_IF_FAILED(VariantCopy(&current, &slot->value));
  return guard([&] { editOriginals_.emplace(field, std::move(current)); });
}

// Unmarking moves the old values to readOriginals_, as a Store does, whereas put_ValueChanged
// drops them. Marking stops at the first failure, and the fields before it stay marked.
HRESULT RowChanges::put_AllChanged(VARIANT_BOOL changed) noexcept {
  if (!changed) markAllUnchanged();
  for (int32_t index = 0; changed && index < record().fieldCount(); ++index)
    RETURN_IF_FAILED(put_ValueChanged(index, changed));
  return S_OK;
}

HRESULT RowChanges::get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept {
  // The oldest map comes first, because a field that was changed again after a Store or a new read
  // has an element in several of them.
  for (const Values* originals : {&firstOriginals_, &readOriginals_, &editOriginals_})
    if (const auto original = originals->find(index); original != originals->end())
      return answerCopy(value, original->second);
  const RowValueSlot* slot = record().slotOf(index);
  return answer(value, slot ? slot->value : VARIANT{});
}

// Returns S_FALSE and null if there is no shape field or if its original value holds no geometry.
HRESULT RowChanges::get_OriginalShape(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  if (entry<FeatureShape>().fieldIndex() == -1) return S_FALSE;
  Variant original;
  RETURN_IF_FAILED(get_ReadOriginalValue(entry<FeatureShape>().fieldIndex(), &original));
  *shape = objectIn<IGeometry>(original).detach();
  return *shape ? S_OK : S_FALSE;
}

bool RowChanges::isStillStoredIn(IRow& row) {
  const RowPeek given(row);
  const int32_t shapeField = entry<FeatureShape>().fieldIndex();
  const auto featureClass = query<IFeatureClassImpl>(record().owner());
  const int32_t areaField = featureClass ? ask(*featureClass, &IFeatureClassImpl::get_AreaFieldIndex) : -1;
  const int32_t lengthField = featureClass ? ask(*featureClass, &IFeatureClassImpl::get_LengthFieldIndex) : -1;
  // Covers just the fields that were changed and then stored, so the answer is true if there are
  // none.
  return std::ranges::all_of(readOriginals_, [&](const auto& changed) {
    const int32_t index = changed.first, field = indexInRow(row, *record().fields(), index);
    const RowValueSlot* const slot = record().slotOf(index);
    if (!slot || field < 0) return true;  // the field was deleted
    // The table computes these values itself.
    if (field == areaField || field == lengthField) return true;
    if (!ask(*fieldAt(*record().fields(), index), &IField::get_Editable)) return true;
    // With an unsaved change, the slot is already ahead of the table. If 2 was stored and the
    // field was then set to 3, the slot has 3 and editOriginals_ has 2, and the table must still
    // have 2.
    const auto unsaved = editOriginals_.find(index);
    const VARIANT& value = unsaved == editOriginals_.end() ? slot->value : unsaved->second;
    if (index == shapeField && value.vt == VT_UNKNOWN) {
      // Without checksums, a shape that was changed in place since cannot be compared.
      const uint32_t checksum = entry<ShapeChanges>().checksumIn(row);
      const bool isChangedInPlace = unsaved == editOriginals_.end() && entry<ShapeChanges>().hasChanged();
      // Equal checksums settle the matter if they are not 0. Two zeros mean that both are unknown,
      // which is accepted only for a shape changed in place. Otherwise the values are compared
      // below.
      if (checksum == slot->checksum && (checksum || isChangedInPlace)) return true;
    }
    const Variant now = given.value(field);
    // The row may have a date that another program had stored, and that was rounded only when it was written again.
    if (now.vt == VT_DATE && value.vt == VT_DATE)
      return roundedDate(now.date, DateParts::All) == roundedDate(value.date, DateParts::All);
    return equalValues(now, value);
  });
}

void RowChanges::copyUnsavedObjects() noexcept {
  for (const auto& [index, original] : editOriginals_) {
    RowValueSlot* const slot = record().slotOf(index);
    // The shape is left out, because lend decides whether the row keeps a copy of it.
    if (!slot || slot->value.vt != VT_UNKNOWN || index == entry<FeatureShape>().fieldIndex()) continue;
    static_cast<void>(keepingErrorInfo([&] {  // without memory, the row keeps the caller's object
      return guard([&] {
        Variant copy = ownCopy(slot->value);
        // The swap comes after the copying has succeeded, and the caller's object is released with
        // `copy`.
        std::swap(slot->value, static_cast<VARIANT&>(copy));
      });
    }));
  }
}

void RowChanges::revertUnsaved() noexcept {
  for (auto& [index, original] : editOriginals_)
    if (RowValueSlot* const slot = record().slotOf(index)) {
      // The swap leaves the rejected value in the map, and the clear below releases it.
      std::swap(slot->value, static_cast<VARIANT&>(original));
      slot->changed = 0;
    }
  editOriginals_.clear();
}

HRESULT ShapeChanges::get_HasShapeChanged(VARIANT_BOOL* changed) noexcept {
  if (changed && entry<FeatureShape>().fieldIndex() < 0) return E_INVALIDARG;
  return answer(changed, hasChanged());
}

bool ShapeChanges::hasChanged() noexcept {
  return entry<RowChanges>().isUnsaved(entry<FeatureShape>().fieldIndex()) ||
         isModified(entry<FeatureShape>().heldShape().get());
}

uint32_t ShapeChanges::checksumIn(IRow& row) {
  Feature* const other = implementationOfRow(&row);
  const int32_t field = entry<FeatureShape>().fieldIndex();
  const RowValueSlot* const slot = other ? other->slotOf(indexInRow(row, *record().fields(), field)) : nullptr;
  return slot ? slot->checksum : 0;
}

HRESULT ShapeChanges::ShapeGeometryChanged(VARIANT_BOOL* changed) noexcept {
  return answer(changed, isModified(entry<FeatureShape>().heldShape().get()));
}

// Goes back to the last Store, whereas get_OriginalShape returns the shape as first read. A
// missing shape is null with S_OK here.
HRESULT ShapeChanges::get_ShapeBeforeChange(IGeometry** shape) noexcept {
  RETURN_IF_FAILED(clearOut(shape));
  Variant original;
  RETURN_IF_FAILED(entry<RowChanges>().get_OriginalValue(entry<FeatureShape>().fieldIndex(), &original));
  *shape = objectIn<IGeometry>(original).detach();
  return S_OK;
}

HRESULT ShapeChanges::TrackShapeChange(VARIANT_BOOL on) noexcept {
  // An index of -1 becomes 4294967295 in this cast and -1 again in put_ValueChanged.
  return entry<RowChanges>().put_ValueChanged(static_cast<uint32_t>(entry<FeatureShape>().fieldIndex()), on);
}

HRESULT ShapeChanges::get_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = extent_;
  return S_OK;
}

HRESULT ShapeChanges::put_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  extent_ = *extent;
  return S_OK;
}

HRESULT ShapeChanges::PutShapeBeforeChange(IGeometry* stored) noexcept {
  return guard([&] {
    const int32_t field = entry<FeatureShape>().fieldIndex();
    const RowValueSlot* const slot = record().slotOf(field);
    if (!slot) return;
    // The old shape is brought into the system of the shape now in the row, so that the two can be
    // compared.
    Variant before = shapeLike(stored ? Variant(Ref<IGeometry>(stored)) : Variant::null(), slot->value);
    // This must come before replaceOriginal, which needs an existing element: its `at` would throw
    // out of a noexcept method and end the process.
    entry<RowChanges>().markChanged(field);
    entry<RowChanges>().replaceOriginal(field, std::move(before));
  });
}

bool ShapeChanges::isForeign(IOwnedGeometry* shape) const noexcept {
  // A lent shape is free to take, although its mark still names the lender.
  return shape && shape->owner().row && shape->owner().row != this && !shape->owner().isLent;
}

HRESULT ShapeChanges::copyForeign(Ref<IGeometry>& shape) noexcept {
  if (!isForeign(query<IOwnedGeometry>(shape).get())) return S_OK;
  Ref<IGeometry> copy;
  RETURN_IF_FAILED(copyObject(shape.get(), copy));
  shape = std::move(copy);
  return S_OK;
}

bool ShapeChanges::isStored() noexcept {
  const RowValueSlot* const slot = record().slotOf(entry<FeatureShape>().fieldIndex());
  // hasStored alone is false for a row that has no stored change yet.
  return slot && (slot->checksum || entry<RowChanges>().hasStored());
}

HRESULT ShapeChanges::own(Ref<IGeometry>& shape, bool isOwn) noexcept {
  auto geometry = query<IOwnedGeometry>(shape);
  const bool isLent = geometry && geometry->owner().isLent;  // by another row, which must not follow this one
  // A shape that is already own stays own when it is put back as given. Only a new shape, a lent
  // one, or the step from given to own needs the work below.
  if (shape == state_.shape && !isLent && (state_.isOwn || !isOwn)) return S_OK;
  if (isForeign(geometry.get())) {  // a table has given two rows the same shape
    RETURN_IF_FAILED(copyForeign(shape));
    resetChangeMark(shape.get());
    Variant copy(shape);
    std::swap(record().slotOf(entry<FeatureShape>().fieldIndex())->value, static_cast<VARIANT&>(copy));
    // The earlier pointer still refers to the other row's geometry, whose mark must stay as it is.
    geometry = query<IOwnedGeometry>(shape);
  }
  // This must precede the new mark: if the old and the new shape are the same object, disown would
  // erase it.
  disown(state_.shape);
  // A given shape in a row that was never stored gets no owner, so further new rows can share it.
  // Assigning the whole mark also ends a loan by another row.
  if (geometry) geometry->owner() = {.row = isOwn || isStored() ? this : nullptr};
  state_.shape = shape;
  state_.isOwn = isOwn;
  return S_OK;
}

void ShapeChanges::disown(Ref<IGeometry>& shape) noexcept {
  // Another row may have taken the shape since, and its mark must survive.
  if (const auto geometry = query<IOwnedGeometry>(shape); geometry && geometry->owner().row == this)
    geometry->owner() = {};
  shape = nullptr;
}

void ShapeChanges::lend() noexcept {
  RowValueSlot* const slot = record().slotOf(entry<FeatureShape>().fieldIndex());
  const auto geometry = query<IOwnedGeometry>(state_.shape);
  // isStored comes first, because it also makes sure that `slot` is not null.
  if (!isStored() || !geometry || objectIn<IGeometry>(slot->value) != state_.shape) return;
  const bool isFree = !isForeign(geometry.get());  // a new row does not own its shape, so another may have taken it
  if (state_.isOwn && isFree) {
    geometry->owner() = {.row = this};
    return;
  }
  Ref<IGeometry> copy;
  // Without a copy, the row keeps the given shape and nothing is lent.
  if (failed(keepingErrorInfo([&] { return copyObject(state_.shape.get(), copy); }))) return;
  Variant value(copy);
  std::swap(slot->value, static_cast<VARIANT&>(value));
  // The slot now holds a private copy, and the caller's object is merely remembered. If a loader
  // then puts that object into row B, B does not find it foreign and replaces the mark, and this
  // row drops it at the next takeBackLent.
  state_.lent = std::exchange(state_.shape, nullptr);
  if (isFree) geometry->owner() = {.row = this, .isLent = true};
}

void ShapeChanges::takeBackLent(RowValueSlot& slot, bool isWanted) noexcept {
  const auto geometry = query<IOwnedGeometry>(state_.lent);
  if (!geometry) return;
  // Taking the lent shape back would lose the changes made to the row's own copy.
  if (geometry->owner().row != this || isModified(objectIn<IGeometry>(slot.value).get())) return disown(state_.lent);
  if (!isWanted && !isModified(state_.lent.get())) return;
  disown(state_.shape);
  // From here on, other rows find the shape foreign again and copy it.
  geometry->owner().isLent = false;
  Variant value(state_.lent);
  std::swap(slot.value, static_cast<VARIANT&>(value));
  state_.shape = std::exchange(state_.lent, nullptr);
  state_.isOwn = false;
}

ShapeChanges::State ShapeChanges::shapeState() noexcept {
  static_cast<void>(entry<FeatureShape>().heldShape());  // forgets a lent shape that another row has taken
  return state_;
}

void ShapeChanges::restoreShapeState(const State& saved) noexcept {
  // The state must refer to the object that the row holds now, which need not be the saved one, so
  // restore the row's values first.
  Ref<IGeometry> shape = saved.shape ? entry<FeatureShape>().heldShape() : nullptr;
  static_cast<void>(own(shape, saved.isOwn));
  // own may return early and leave a shape own that was given when the state was saved.
  state_.isOwn = saved.isOwn;
  state_.lent = saved.lent;
  // Renews the loan only if no row has claimed the shape meanwhile.
  if (const auto geometry = query<IOwnedGeometry>(state_.lent); geometry && !geometry->owner().row)
    geometry->owner() = {.row = this, .isLent = true};
}

HRESULT ShapeChanges::readExtent(IGeometry* shape, WKSEnvelope& extent) noexcept {
  Ref<ISpatialReference> own, ofTable;
  static_cast<void>(shape->get_SpatialReference(own.out()));
  // Shapes that were just read are in the system of their field, unless the search has chosen another. The table takes
  // longer to return its own, because it looks for schema changes.
  if (Ref<IGeometryDef> field; own && !isHandedOut(shape) && succeeded(entry<FeatureShape>().findDefinition(field)))
    static_cast<void>(keepingErrorInfo([&] { return field->get_SpatialReference(ofTable.out()); }));
  // The table is asked only if the field did not yield the very same system object. A shape
  // without a system skips this and is measured as it is.
  if (const auto dataset = own == ofTable ? nullptr : query<IGeoDataset>(record().owner()))
    static_cast<void>(dataset->get_SpatialReference(ofTable.out()));
  Ref<IGeometry> projected(shape);
  if (own && ofTable && own != ofTable && !equalObjects(own.get(), ofTable.get())) {
    // Project works in place, and the caller's shape must keep its coordinates.
    RETURN_IF_FAILED(copyObject(shape, projected));
    const HRESULT result = projected->Project(ofTable.get());
    if (failed(result)) return result == E_OUTOFMEMORY ? result : S_OK;  // the table's system cannot represent it
  }
  if (const auto bounds = query<IEnvelopeQuery>(projected)) static_cast<void>(bounds->QueryWKSEnvelope(&extent));
  return S_OK;
}

}  // namespace vorn

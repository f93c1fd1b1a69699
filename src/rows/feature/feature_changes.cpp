// What values were before they were changed: since the last store, and since the row was read.
#include "rows/feature/feature.h"

namespace vorn {

// Values already in readOriginals_ win, because merge moves over just the fields that are absent
// there, and clear drops the rest. Say a field was read as 10, stored as 20 and then edited to 30:
// readOriginals_ has 10, editOriginals_ has 20, and after the merge 10 remains.
void Feature::mergeOriginalValues() noexcept {
  if (editOriginals_.empty()) return;
  readOriginals_.merge(editOriginals_);
  editOriginals_.clear();
}

HRESULT Feature::get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept {
  if (!changed) return E_POINTER;
  if (!hasField(index)) return E_INVALIDARG;
  return answer(changed, editOriginals_.contains(index));
}

// A field without a recorded change answers with its current value, so success doesn't tell
// whether it changed.
HRESULT Feature::get_OriginalValue(int32_t index, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!hasField(index)) return E_INVALIDARG;
  const auto original = editOriginals_.find(index);
  return original == editOriginals_.end() ? get_Value(index, value) : answer(value, original->second);
}

// Marking a field saves its present value as the original, so this must run before the new value
// is written. A field without a slot is passed over with S_OK.
HRESULT Feature::put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept {
  const int32_t field = static_cast<int32_t>(index);
  const RowValueSlot* slot = slotOf(field);
  if (!slot) return S_OK;
  if (!changed) {
    // Unmarking forgets the original; the current value stays as it is.
    editOriginals_.erase(field);
    return S_OK;
  }
  // The first original since the last store is kept, so a second edit can't overwrite it with an
  // intermediate value.
  if (editOriginals_.contains(field)) return S_OK;
  Variant current;
  // For an object VariantCopy adds a reference and doesn't clone, so the saved original is the
  // same object that the slot holds.
  RETURN_IF_FAILED(VariantCopy(&current, &slot->value));
  return guard([&] { editOriginals_.emplace(field, std::move(current)); });
}

// False moves the originals into the history since reading, where put_ValueChanged would discard
// them. True saves the current value of the fields that have none saved yet.
HRESULT Feature::put_AllChanged(VARIANT_BOOL changed) noexcept {
  if (!changed) mergeOriginalValues();
  for (int32_t index = 0; changed && index < fieldCount(); ++index) RETURN_IF_FAILED(put_ValueChanged(index, changed));
  return S_OK;
}

// The search runs from oldest to newest: originals from before the last store, then those since
// it, then the current value. A field without a slot gives an empty VARIANT.
HRESULT Feature::get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept {
  for (const Values* originals : {&readOriginals_, &editOriginals_})
    if (const auto original = originals->find(index); original != originals->end())
      return answer(value, original->second);
  const RowValueSlot* slot = slotOf(index);
  return answer(value, slot ? slot->value : VARIANT{});
}

HRESULT Feature::get_OriginalShape(IGeometry** shape) noexcept {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  if (shapeField_ == -1) return S_FALSE;
  Variant original;
  RETURN_IF_FAILED(get_ReadOriginalValue(shapeField_, &original));
  // A null shape is stored with another type than VT_UNKNOWN and so ends as S_FALSE.
  if (original.vt == VT_UNKNOWN) *shape = query<IGeometry>(original.punkVal).detach();
  return *shape ? S_OK : S_FALSE;
}

HRESULT Feature::get_HasShapeChanged(VARIANT_BOOL* changed) noexcept {
  RETURN_IF_FAILED(get_ValueChanged(shapeField_, changed));
  // An edit made directly on the geometry leaves no entry in editOriginals_, so the geometry's own
  // change mark is asked as well.
  if (!*changed) static_cast<void>(ShapeGeometryChanged(changed));
  return S_OK;
}

HRESULT Feature::ShapeGeometryChanged(VARIANT_BOOL* changed) noexcept {
  RETURN_IF_FAILED(answer(changed, false));
  if (const auto mark = query<IChangeMark>(shape())) static_cast<void>(mark->get_IsModified(changed));
  return S_OK;
}

// Goes back to the last store, while get_OriginalShape goes back to the reading of the row.
// Without a recorded change this is the current shape.
HRESULT Feature::get_ShapeBeforeChange(IGeometry** shape) noexcept {
  if (!shape) return E_POINTER;
  *shape = nullptr;
  Variant original;
  RETURN_IF_FAILED(get_OriginalValue(shapeField_, &original));
  if (original.vt == VT_UNKNOWN) *shape = query<IGeometry>(original.punkVal).detach();
  return S_OK;
}

HRESULT Feature::TrackShapeChange(VARIANT_BOOL on) noexcept {
  return put_ValueChanged(static_cast<uint32_t>(shapeField_), on);
}

HRESULT Feature::get_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  *extent = extent_;
  return S_OK;
}

HRESULT Feature::put_CachedExtent(WKSEnvelope* extent) noexcept {
  if (!extent) return E_POINTER;
  extent_ = *extent;
  return S_OK;
}

}  // namespace vorn

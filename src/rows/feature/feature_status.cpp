// Flags and marks that tables, replicas and drawing code keep on a row.
#include <vorn/query.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/workspace/system_tables.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {

// --- Which fields the row wrote ------------------------------------------------------------------

HRESULT Feature::changeState(int32_t index, uint32_t*& state) const noexcept {
  // There are three outcomes: an error for an index outside the row, S_FALSE and a null pointer
  // for a field without a slot, and S_OK with a pointer into the slot. The error leaves `state` as
  // it was, which is why both callers start with null.
  if (!hasField(index)) return error::IndexOutOfRange;
  RowValueSlot* slot = slotOf(index);
  state = slot ? &slot->changed : nullptr;
  return slot ? S_OK : S_FALSE;
}

HRESULT Feature::put_FieldChangeState(int32_t index, uint32_t state) noexcept {
  uint32_t* kept = nullptr;
  const HRESULT found = changeState(index, kept);
  if (kept) *kept = state;
  return found;
}

HRESULT Feature::get_FieldChangeState(int32_t index, uint32_t* state) noexcept {
  // The answer is set to 0 first, so a field without a slot reads as 0 along with S_FALSE.
  RETURN_IF_FAILED(answer(state, 0));
  uint32_t* kept = nullptr;
  const HRESULT found = changeState(index, kept);
  if (kept) *state = *kept;
  return found;
}

HRESULT Feature::ResetFieldChangeStates() noexcept {
  // Only the marks go. The values, the kept originals and unchanged_ stay as they are.
  forEachSlot([](RowValueSlot& slot) { slot.changed = 0; });
  return S_OK;
}

HRESULT Feature::get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept {
  bool any = false;
  // Just the state 1 counts, which is what the writing methods set. A field given the state 2
  // through put_FieldChangeState is not reported here.
  forEachSlot([&](const RowValueSlot& slot) { any |= slot.changed == 1; });
  return answer(changed, any);
}

// --- The bits of the validation status -------------------------------------------------------------

HRESULT Feature::readValidationStatus(int32_t& field, int64_t& status) noexcept {
  field = -1;
  // The search's own result is ignored because the index tells enough: still -1 means not found,
  // and so does a row without an owner.
  if (owner_) static_cast<void>(fields_->FindField(BString(c_fnValidationStatus), &field));
  if (field == -1) return error::FieldNotFound;
  Variant value;
  RETURN_IF_FAILED(get_Value(field, &value));
  // Null counts as no bit set. A value that is no whole number becomes -1, which both callers
  // recognize as outside 0 to 7.
  status = value.isNull() ? 0 : wholeNumberOf(value).value_or(-1);
  return S_OK;
}

HRESULT Feature::readValidationBit(int16_t bit, VARIANT_BOOL* value) noexcept {
  RETURN_IF_FAILED(answer(value, false));
  int32_t field = -1;
  int64_t status = 0;
  RETURN_IF_FAILED(readValidationStatus(field, status));
  // Only three bits are in use. With status 6, bit 2 reads as true and bit 1 as false; status 8 is
  // an error.
  if (status < 0 || status > 7) return error::ValueOutsideDomain;
  return answer(value, (status & bit) != 0);
}

HRESULT Feature::writeValidationBit(int16_t bit, VARIANT_BOOL value) noexcept {
  int32_t field = -1;
  int64_t status = 0;
  RETURN_IF_FAILED(readValidationStatus(field, status));
  const bool isSet = (status & bit) != 0;
  // Unlike the reader, this passes over a status outside 0 to 7 with S_OK and leaves it alone. It
  // also skips a bit that already has the wanted value, so the field isn't marked as changed for
  // nothing.
  if (status < 0 || status > 7 || isSet == (value != VARIANT_FALSE)) return S_OK;
  // Flipping is enough, since the bit is known to differ here: status 5 with bit 2 to be set gives
  // 7, and status 7 with bit 2 to be cleared gives 5.
  const Variant changed(static_cast<int16_t>(status ^ bit));
  // WriteValue doesn't ask whether the field is editable, as put_Value would.
  return WriteValue(field, &changed);
}

// --- The others --------------------------------------------------------------------------------------

HRESULT Feature::MarkUnchanged() noexcept {
  // The mark lasts until ClearUnchanged, or until replaceValue puts a different value into a slot.
  unchanged_ = true;
  return S_OK;
}
HRESULT Feature::ClearUnchanged() noexcept {
  unchanged_ = false;
  return S_OK;
}
HRESULT Feature::get_IsUnchanged(VARIANT_BOOL* unchanged) noexcept { return answer(unchanged, unchanged_); }

HRESULT Feature::put_IsRestored(VARIANT_BOOL restored) noexcept {
  restored_ = restored != VARIANT_FALSE;
  return S_OK;
}
HRESULT Feature::get_IsRestored(VARIANT_BOOL* restored) noexcept { return answer(restored, restored_); }

HRESULT Feature::put_OwnerFlagA(VARIANT_BOOL value) noexcept {
  ownerFlagA_ = value;
  return S_OK;
}
HRESULT Feature::put_OwnerFlagB(VARIANT_BOOL value) noexcept {
  ownerFlagB_ = value;
  return S_OK;
}
HRESULT Feature::get_OwnerFlagA(VARIANT_BOOL* value) noexcept { return answer(value, ownerFlagA_); }
HRESULT Feature::get_OwnerFlagB(VARIANT_BOOL* value) noexcept { return answer(value, ownerFlagB_); }

WKSEnvelope* Feature::SetTileEnvelope(const WKSEnvelope& envelope) noexcept {
  tileEnvelope_ = envelope;
  // The pointer leads into the row itself: it is valid only as long as the row lives, and the next
  // call overwrites what it shows.
  return &tileEnvelope_;
}

HRESULT Feature::ProjectTimeOffsets(ITimeOffset* offset) noexcept {
  if (!offset || !fields_) return S_FALSE;
  for (int32_t index = 0; index < fieldCount(); ++index) {
    Ref<IField> field;
    vornFieldType type{};
    int16_t minutes = 0;
    RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
    // A field whose type can't be read is skipped like one of another type, while a failing
    // get_Field ends the loop with the earlier fields already done.
    if (failed(field->get_Type(&type)) || type != vornFieldTypeTimestampOffset) continue;
    if (offset->get_OffsetMinutes(&minutes) != S_OK) continue;
    Variant value;
    RETURN_IF_FAILED(get_Value(index, &value));
    // A null timestamp has no object whose offset could be set.
    if (value.vt != VT_UNKNOWN) continue;
    // The offset is set on the object inside the value. Nothing goes through WriteValue, so this
    // method doesn't mark the field as changed.
    if (const auto timestamp = query<ITimestampOffset>(value.punkVal))
      RETURN_IF_FAILED(timestamp->put_OffsetMinutes(minutes));
  }
  return S_OK;
}

}  // namespace vorn

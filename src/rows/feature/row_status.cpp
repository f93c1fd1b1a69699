/*
 * Keeps small pieces of state on a row for its table and other callers, and moves timestamps to
 * another UTC offset. The change marks live in the value slots of the record, so they are lost or
 * replaced together with the slots, while the other flags are members of their entries.
 * ProjectTimeOffsets is the only method here that works on the field values themselves.
 */
#include "rows/feature/row_status.h"

#include <vorn/query.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "rows/feature/feature.h"

namespace vorn {

HRESULT FieldChangeStates::findChangeState(int32_t index, uint32_t*& state) noexcept {
  if (!record().hasField(index)) return error::IndexOutOfRange;
  RowValueSlot* slot = record().slotOf(index);
  // Three outcomes: an error for an index out of range, S_FALSE with null for a field without a
  // slot, and S_OK with a pointer into the slot array, which is valid only until the next Setup.
  state = slot ? &slot->changed : nullptr;
  return slot ? S_OK : S_FALSE;
}

HRESULT FieldChangeStates::put_FieldChangeState(int32_t index, uint32_t state) noexcept {
  uint32_t* kept = nullptr;
  const HRESULT found = findChangeState(index, kept);
  if (kept) *kept = state;
  return found;
}

HRESULT FieldChangeStates::get_FieldChangeState(int32_t index, uint32_t* state) noexcept {
  // The result is set to 0 first, so a field that was not fetched reads as 0 together with
  // S_FALSE.
  RETURN_IF_FAILED(answer(state, 0));
  uint32_t* kept = nullptr;
  const HRESULT found = findChangeState(index, kept);
  if (kept) *state = *kept;
  return found;
}

HRESULT FieldChangeStates::ResetFieldChangeStates() noexcept {
  record().forEachSlot([](RowValueSlot& slot) { slot.changed = 0; });
  return S_OK;
}

HRESULT FieldChangeStates::get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept {
  bool any = false;
  // Only the exact value 1 counts. A state of 2 set through put_FieldChangeState is returned by
  // the getter but not reported here.
  record().forEachSlot([&](const RowValueSlot& slot) { any |= slot.changed == 1; });
  return answer(changed, any);
}

HRESULT ReplicaTracking::MarkUnchanged() noexcept {
  isUnchanged_ = true;
  return S_OK;
}
HRESULT ReplicaTracking::ClearUnchanged() noexcept {
  isUnchanged_ = false;
  return S_OK;
}

HRESULT RestoredRow::put_IsRestored(VARIANT_BOOL restored) noexcept {
  isRestored_ = restored != VARIANT_FALSE;
  return S_OK;
}

WKSEnvelope* TileSupport::SetTileEnvelope(const WKSEnvelope& envelope) noexcept {
  tileEnvelope_ = envelope;
  return &tileEnvelope_;
}

HRESULT TimeOffsetProjection::ProjectTimeOffsets(ITimeOffset* offset) noexcept {
  if (!offset || !record().fields()) return S_FALSE;
  for (int32_t index = 0; index < record().fieldCount(); ++index) {
    Ref<IField> field;
    vornFieldType type{};
    int16_t minutes = 0;
    // An error ends the loop at once, and the timestamps of earlier fields keep the new offset.
    RETURN_IF_FAILED(record().findField(index, field));
    if (failed(field->get_Type(&type)) || type != vornFieldTypeTimestampOffset) continue;
    if (offset->get_OffsetMinutes(&minutes) != S_OK) continue;
    Variant value;
    RETURN_IF_FAILED(row()->get_Value(index, &value));
    // A null timestamp holds no object and is passed over.
    if (value.vt != VT_UNKNOWN) continue;
    const auto timestamp = query<ITimestampOffset>(value.punkVal);
    // In the first and the last hours of the calendar, some offsets lead to no date. The timestamp then keeps its own.
    const HRESULT moved = timestamp ? keepingErrorInfo([&] { return timestamp->put_OffsetMinutes(minutes); }) : S_OK;
    if (moved != E_INVALIDARG) RETURN_IF_FAILED(moved);
  }
  return S_OK;
}

}  // namespace vorn

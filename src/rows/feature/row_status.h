// Small entries for the flags and values that tables, replicas and drawing code set on a row.
#pragma once

#include <vorn/geometry.h>

#include "rows/feature/feature_entry.h"

namespace vorn {

// Accesses the `changed` flag of each slot, which marks the fields that the table must write.
class FieldChangeStates : public FeatureEntry<FieldChangeStates, IRowStatusImpl> {
 public:
  HRESULT put_FieldChangeState(int32_t index, uint32_t state) noexcept override;
  HRESULT get_FieldChangeState(int32_t index, uint32_t* state) noexcept override;
  HRESULT ResetFieldChangeStates() noexcept final;
  HRESULT get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept override;

 private:
  // Returns S_FALSE and null for a field that was not fetched.
  HRESULT findChangeState(int32_t index, uint32_t*& state) noexcept;
};

class ReplicaTracking : public FeatureEntry<ReplicaTracking, IRowReplicaTracking> {
 public:
  HRESULT MarkUnchanged() noexcept override;
  HRESULT get_IsUnchanged(VARIANT_BOOL* unchanged) noexcept override { return answer(unchanged, isUnchanged_); }
  HRESULT ClearUnchanged() noexcept override;

  bool isUnchanged() const noexcept { return isUnchanged_; }
  void noteChange() noexcept { isUnchanged_ = false; }

 private:
  // Set by MarkUnchanged. A write clears it only if the new value differs from the old one.
  bool isUnchanged_ = false;
};

class RestoredRow : public FeatureEntry<RestoredRow, IRestoredRowImpl> {
 public:
  HRESULT put_IsRestored(VARIANT_BOOL restored) noexcept override;
  HRESULT get_IsRestored(VARIANT_BOOL* restored) noexcept override { return answer(restored, isRestored_); }

 private:
  bool isRestored_ = false;
};

class TileSupport : public FeatureEntry<TileSupport, IFeatureTileSupportNative> {
 public:
  WKSEnvelope* TileEnvelope() noexcept override { return &tileEnvelope_; }
  WKSEnvelope* SetTileEnvelope(const WKSEnvelope& envelope) noexcept override;

 private:
  WKSEnvelope tileEnvelope_;  // callers keep pointers to it
};

// Changes the UTC offset of the row's timestamps in place.
class TimeOffsetProjection : public FeatureEntry<TimeOffsetProjection, ITimeOffsetProject> {
 public:
  HRESULT ProjectTimeOffsets(ITimeOffset* offset) noexcept override;
};

}  // namespace vorn

// Tracks which values of a row have changed, and what they were before.
#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include <vorn/geometry.h>

#include "core/tables/changed_shape.h"
#include "core/tables/owned_geometry.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

struct ITableWriteHistory;

class RowChanges : public FeatureEntry<RowChanges, IRowChanges, IRowChangesImpl> {
 public:
  HRESULT get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept override;
  HRESULT get_OriginalValue(int32_t index, VARIANT* value) noexcept override;
  HRESULT put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept override;
  HRESULT put_AllChanged(VARIANT_BOOL changed) noexcept override;
  HRESULT get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept override;
  HRESULT get_OriginalShape(IGeometry** shape) noexcept override;

  // Marks a field as changed. On its first change, returns the place where the caller must put the old
  // value; otherwise returns null. Throws if memory runs out.
  Variant* markChanged(int32_t index) {
    const auto [original, isFirstChange] = editOriginals_.try_emplace(index);
    return isFirstChange ? &original->second : nullptr;
  }
  // Marks every field as unchanged. The values that the row was read with are kept.
  void mergeOriginalValues() noexcept {
    if (editOriginals_.empty()) return;
    readOriginals_.merge(editOriginals_);
    editOriginals_.clear();
  }
  bool hasUnsaved() const noexcept { return !editOriginals_.empty(); }
  // Whether this row object has stored changes since it was read.
  bool hasStored() const noexcept { return !readOriginals_.empty() || !writes_.empty(); }
  bool isUnsaved(int32_t index) const noexcept { return editOriginals_.contains(index); }
  // For a field with an unsaved change, whose old value was taken back.
  void replaceOriginal(int32_t index, Variant&& value) noexcept { editOriginals_.at(index) = std::move(value); }
  // Gives the fields with unsaved changes their old values.
  void revertUnsaved() noexcept;
  // Forgets the write (see ITableWriteHistory) in which this row object last stored the field, if that was taken back.
  // Returns whether a Store may repeat the write. The values that an edit has computed don't count: one piece of a
  // split must not be stored again without the others. A table without a history may have taken back any write, so none
  // is forgotten then.
  bool forgetTakenBack(int32_t index, ITableWriteHistory* history) noexcept;
  void reserveWrites() { writes_.reserve(writes_.size() + editOriginals_.size() + 1); }  // onWritten then cannot fail
  // Call it before mergeOriginalValues. `changedShape` is the field of a shape that was changed, also in place, or -1.
  void onWritten(int64_t number, int32_t changedShape);
  // Callers may reuse the blobs and timestamps that they have put into the row, so it keeps copies of those that were
  // stored. A later Store may have to repeat them. Shapes are copied by ShapeChanges::lend. Call it before
  // mergeOriginalValues.
  void copyWrittenObjects() noexcept;
  void onComputed() noexcept {
    for (Write& write : writes_) write.isComputed = true;
  }
  // The field has got a value that this row object has not stored.
  void forgetStored(int32_t index) noexcept {
    readOriginals_.erase(index);
    std::erase_if(writes_, [&](const Write& write) { return write.field == index; });
  }
  void clearOriginalValues() noexcept {
    if (!editOriginals_.empty()) editOriginals_.clear();
    if (!readOriginals_.empty()) readOriginals_.clear();
    if (!writes_.empty()) writes_.clear();
  }

  using Values = std::map<int32_t, Variant>;  // by field index
  struct Write {
    int32_t field;
    int64_t number;  // 0 if the table has no history
    bool isComputed = false;
  };
  // A copy of this entry's state, for a change that may be rolled back.
  struct Originals {
    Values edit, read;
    std::vector<Write> writes;
  };
  Originals originals() const { return {editOriginals_, readOriginals_, writes_}; }
  void restoreOriginals(Originals saved) noexcept {
    editOriginals_ = std::move(saved.edit);
    readOriginals_ = std::move(saved.read);
    writes_ = std::move(saved.writes);
  }

 private:
  // The value of each field before its first change since the last Setup or Store. A field counts as
  // changed exactly when it has an element here.
  Values editOriginals_;
  // The value that a field was read with, for fields that changed before the last Store. An element is
  // never overwritten.
  Values readOriginals_;
  std::vector<Write> writes_;
};

// Also tracks changes that a caller makes to the shape in place, which bypass RowChanges.
class ShapeChanges : public FeatureEntry<ShapeChanges, IFeatureChanges, IFeatureChangesImpl, IReplacedShape> {
 public:
  HRESULT get_HasShapeChanged(VARIANT_BOOL* changed) noexcept override;
  HRESULT get_ShapeBeforeChange(IGeometry** shape) noexcept override;
  HRESULT TrackShapeChange(VARIANT_BOOL on) noexcept override;
  HRESULT get_CachedExtent(WKSEnvelope* extent) noexcept override;
  HRESULT put_CachedExtent(WKSEnvelope* extent) noexcept override;
  HRESULT PutShapeBeforeChange(IGeometry* stored) noexcept override;

  // Reports whether the shape object was modified in place.
  HRESULT ShapeGeometryChanged(VARIANT_BOOL* changed) noexcept;

  // Caches the shape's extent unless one is cached already. Call it before the shape can change.
  HRESULT cacheExtent(IGeometry* shape) noexcept { return extent_.IsEmpty() ? readExtent(shape, extent_) : S_OK; }
  // Whether this is the checksum (see RowValueSlot) of a shape that others have stored since the row was read. An undo
  // may also have restored the shape that this row object had replaced. That one is not the others'.
  bool isOthers(uint32_t checksum) noexcept;
  // Notes the stored shape that the row has now, and the write (see ITableWriteHistory) in which this row object has
  // stored it. That is 0 if the row object has only read the shape, or if the table has no history.
  void noteStored(int64_t write);
  bool hasChanged() noexcept;  // also if it was changed in place

  // Whether it belongs to another row. May be null.
  bool isForeign(IOwnedGeometry* shape) const noexcept;
  // Replaces a shape of another row by a copy.
  HRESULT copyForeign(Ref<IGeometry>& shape) noexcept;
  // Must be called with the row's shape before a caller gets it, and after a caller has put it into the feature. Marks
  // it as this row's, or replaces it by a copy if it is another row's. State::shape is then the row's shape.
  HRESULT own(Ref<IGeometry>& shape, bool isOwn) noexcept;
  // Must be called before another shape replaces the row's.
  void forgetLent() noexcept { disown(state_.lent); }
  // Whether callers may hold this shape of the row.
  bool isHandedOut(const IGeometry* shape) const noexcept { return shape && shape == state_.shape.get(); }
  // The caller was an edit, which has made the shape for this feature alone.
  void adoptShape() noexcept { state_.isOwn = true; }
  // The row was stored. A shape that a caller has made and put is now free for the next row, so the row keeps a copy.
  void lend() noexcept;
  // Makes the lent shape the row's shape again if a caller has changed it in place, or, if `isWanted`, as long as the
  // row still has the shape that was lent. Only ends the loan if another row took it, or the row's copy was changed.
  void takeBackLent(RowValueSlot& slot, bool isWanted) noexcept;
  // Takes a stored shape over. If it returns true, the feature's own shape has got the coordinates, so that later
  // changes by callers who hold it still change the feature. Otherwise the stored shape must replace it.
  bool assignOwn(const VARIANT& stored) noexcept;
  // Must be called when the row gets other values.
  void forgetShape() noexcept {
    extent_ = {};
    stored_.clear();
    for (Ref<IGeometry>* shape : {&state_.shape, &state_.lent}) disown(*shape);
  }

  struct State {
    // The shape that callers may hold, and the one that the row has lent. They are marked as this row's while they are
    // here; see IOwnedGeometry.
    Ref<IGeometry> shape, lent;
    uint32_t lentChecksum = 0;  // of the lent shape, as it was stored; see RowValueSlot
    bool isOwn = false;         // callers have got `shape` from the row; otherwise one has put it there
  };
  // For a change that may be rolled back.
  State shapeState() noexcept;
  void restoreShapeState(const State& saved) noexcept;

 private:
  // Whether the row owns a shape that a caller has put into it. New rows and buffers share it with the caller, and
  // perhaps with each other, until somebody gets it from one of them.
  bool isStored() noexcept;
  void disown(Ref<IGeometry>& shape) noexcept;
  // The number of noted shapes up to the last one that was not taken back.
  size_t countHeld() noexcept;
  // Returns the shape's extent in the table's spatial reference. Leaves `extent` empty if that cannot represent it.
  HRESULT readExtent(IGeometry* shape, WKSEnvelope& extent) noexcept;

  // The extent of the shape before any change, or empty. Tables use it to find what to redraw or reindex,
  // so it is in the table's spatial reference.
  WKSEnvelope extent_;
  struct StoredShape {
    uint32_t checksum;
    int64_t write;
  };
  std::vector<StoredShape> stored_;  // the latest ones that noteStored has noted
  State state_;
};

// Projects a stored shape into the coordinate system of the one that it replaces, which a search may have chosen.
Variant shapeLike(Variant stored, const VARIANT& replaced);

// Clears the flag that a geometry sets when it is modified.
void resetChangeMark(IGeometry* shape) noexcept;
bool isModified(IGeometry* shape) noexcept;

}  // namespace vorn

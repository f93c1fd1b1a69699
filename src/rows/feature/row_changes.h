// Tracks which values of a row have changed, and what they were before.
#pragma once

#include <map>

#include <vorn/geometry.h>

#include "core/tables/changed_shape.h"
#include "core/tables/owned_geometry.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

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
  void markAllUnchanged() noexcept {
    if (editOriginals_.empty()) return;
    readOriginals_.merge(editOriginals_);
    editOriginals_.clear();
  }
  // Whether this row object has stored changes since it was read. Each Store ends with markAllUnchanged, which moves
  // the old values to `readOriginals_`.
  bool hasStored() const noexcept { return !readOriginals_.empty(); }
  // Whether `row`, which the table has just returned, still has the values that this row object has stored. Throws on a
  // failure.
  bool isStillStoredIn(IRow& row);
  // Replaces the blobs and timestamps that callers have put into the row by copies. Call it once they are stored:
  // callers may reuse them for other rows, and isStillStoredIn would then find a difference.
  void copyUnsavedObjects() noexcept;
  bool isUnsaved(int32_t index) const noexcept { return editOriginals_.contains(index); }
  // For a field with an unsaved change, whose stored value is another one now.
  void replaceOriginal(int32_t index, Variant&& value) noexcept { editOriginals_.at(index) = std::move(value); }
  // Gives the fields with unsaved changes their old values.
  void revertUnsaved() noexcept;
  // The row has been read again, so isStillStoredIn has nothing to compare until the next Store.
  void onReadAgain() noexcept {
    firstOriginals_.merge(readOriginals_);
    readOriginals_.clear();
  }
  void clearOriginalValues() noexcept {
    if (!editOriginals_.empty()) editOriginals_.clear();
    if (!readOriginals_.empty()) readOriginals_.clear();
    if (!firstOriginals_.empty()) firstOriginals_.clear();
  }

  using Values = std::map<int32_t, Variant>;  // by field index
  // A copy of this entry's state, for a change that may be rolled back.
  struct Originals {
    Values edit, read, first;
  };
  Originals originals() const { return {editOriginals_, readOriginals_, firstOriginals_}; }
  void restoreOriginals(Originals saved) noexcept {
    editOriginals_ = std::move(saved.edit);
    readOriginals_ = std::move(saved.read);
    firstOriginals_ = std::move(saved.first);
  }

 private:
  // The value of each field before its first change since the last Setup or Store. A field counts as
  // changed exactly when it has an element here.
  Values editOriginals_;
  // The value that a field was read with, for fields that changed before the last Store. An element is
  // never overwritten.
  Values readOriginals_;
  // The elements that readOriginals_ had before the row was read again, as it is by each move and split. They are kept
  // apart, because others may have changed these fields since, and isStillStoredIn would take that for a rollback.
  Values firstOriginals_;
};

// Also tracks changes that a caller makes to the shape in place, which bypass RowChanges. Callers may hold the row's
// shape, change it, and put it into other rows:
//
//   the shape  callers have             their change in place  another row that they put it into
//   private    no shape of this row
//   own        got it from this row     changes this row       keeps a copy
//   given      put it into this row     changes this row       keeps a copy, or shares it if this row is new
//   lent       put it into this row,    makes it given again   takes it, and the copy becomes private
//              which keeps a copy now
//
// getShape makes the shape own, and putShape makes it given. Store then lends it, because loaders put one geometry into
// many rows in turn. New rows share a given shape until a caller gets it from one of them. The mark in the geometry
// says which row it belongs to; see IOwnedGeometry.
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
  // The checksum of the shape (see RowValueSlot) in another row object of the same row. Returns 0 if it is not known.
  uint32_t checksumIn(IRow& row);
  bool hasChanged() noexcept;  // also if it was changed in place

  // Whether it belongs to another row. May be null.
  bool isForeign(IOwnedGeometry* shape) const noexcept;
  // Replaces a shape of another row by a copy.
  HRESULT copyForeign(Ref<IGeometry>& shape) noexcept;
  // Makes the row's shape own or given. Must be called before a caller gets the shape, and after a caller has put it
  // into the feature. If it is another row's, a copy replaces it.
  HRESULT own(Ref<IGeometry>& shape, bool isOwn) noexcept;
  // Must be called before another shape replaces the row's.
  void forgetLent() noexcept { disown(state_.lent); }
  // Whether this shape is own or given.
  bool isHandedOut(const IGeometry* shape) const noexcept { return shape && shape == state_.shape.get(); }
  // Whether the shape is given or lent.
  bool hasSharedShape() const noexcept { return state_.lent || (state_.shape && !state_.isOwn); }
  void setShapeShared(bool isShared) noexcept { state_.isOwn = !isShared; }
  // The row was stored, so a given shape becomes lent.
  void lend() noexcept;
  // Makes a lent shape given again if a caller has changed it in place, or if `isWanted`. Ends the loan instead if
  // another row took the shape, or the row's copy was changed.
  void takeBackLent(RowValueSlot& slot, bool isWanted) noexcept;
  // Must be called when the row gets other values.
  void forgetShape() noexcept {
    extent_ = {};
    for (Ref<IGeometry>* shape : {&state_.shape, &state_.lent}) disown(*shape);
  }

  struct State {
    Ref<IGeometry> shape, lent;  // `shape` is own or given. Both are null if the row's shape is private.
    bool isOwn = false;
  };
  // For a change that may be rolled back.
  State shapeState() noexcept;
  void restoreShapeState(const State& saved) noexcept;

 private:
  bool isStored() noexcept;
  void disown(Ref<IGeometry>& shape) noexcept;
  // Returns the shape's extent in the table's spatial reference. Leaves `extent` empty if that cannot represent it.
  HRESULT readExtent(IGeometry* shape, WKSEnvelope& extent) noexcept;

  // The extent of the shape before any change, or empty. Tables use it to find what to redraw or reindex,
  // so it is in the table's spatial reference.
  WKSEnvelope extent_;
  State state_;
};

// Projects a stored shape into the coordinate system of the one that it replaces, which a search may have chosen.
Variant shapeLike(Variant stored, const VARIANT& replaced);

// Clears the flag that a geometry sets when it is modified.
void resetChangeMark(IGeometry* shape) noexcept;
bool isModified(IGeometry* shape) noexcept;

}  // namespace vorn

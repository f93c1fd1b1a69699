/*
 * Keeps the values, originals, shape state and flags of a row object and puts them back when a
 * change ends without a commit. AtomicRowChange opens the workspace change first and saves the row
 * second. Its destructor undoes the stored rows first, then the object.
 */
#include "rows/split/row_change.h"

#include "core/errors.h"
#include "core/workspace/workspaces.h"
#include "rows/feature/feature.h"

namespace vorn {

SavedRow::SavedRow(Feature& row)
    : row_(&row),
      originals_(row.originals()),
      shape_(row.shapeState()),
      wasNew_(row.isNew()),
      wasDeleted_(row.isDeleted()) {
  slots_.reserve(row.fieldCount());
  row.forEachSlot([&](const RowValueSlot& slot) {
    slots_.push_back({Variant(slot.value), slot.checksum, slot.changed});
  });
}

void SavedRow::restore() noexcept {
  auto saved = slots_.begin();
  row_->forEachSlot([&](RowValueSlot& slot) {
    if (saved == slots_.end()) return;
    // A swap needs no copy that could fail. It leaves the newer value in the saved slot, so
    // restore works only once.
    std::swap(slot.value, static_cast<VARIANT&>(saved->value));
    slot.checksum = saved->checksum;
    slot.changed = saved->changed;
    ++saved;
  });
  row_->restoreOriginals(std::move(originals_));
  row_->restoreShapeState(shape_);
  row_->setNew(wasNew_);
  if (!wasDeleted_) static_cast<void>(row_->ClearDeleted());
  // The table takes the row for stored since it was first written, so the row needs a new ObjectID.
  if (wasNew_) static_cast<void>(keepingErrorInfo([&] { return row_->renewObjectId(); }));
}

AtomicRowChange::AtomicRowChange(Feature& row) : change_(workspaceOfTable(row.owner().get()).get()), saved_(row) {}

AtomicRowChange::~AtomicRowChange() {
  if (!isOpen_ || !isAtomic()) return;
  change_.rollBack();
  restoreRowObject();
}

void AtomicRowChange::restoreRowObject() noexcept {
  isOpen_ = false;
  saved_.restore();
}

void AtomicRowChange::commit() {
  // If this throws, isOpen_ stays true and the destructor still rolls back.
  change_.commit();
  isOpen_ = false;
}

}  // namespace vorn

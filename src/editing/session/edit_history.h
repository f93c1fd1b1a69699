// The edit operations of a session, and what it takes to undo and redo them.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "editing/session/delta_table.h"

namespace vorn {

// What an operation has changed in a row, as it was at another time.
struct DeltaImage {
  std::optional<bool> isDeleted;  // has no value if the operation neither inserted nor deleted the row
  // By field. A field without a value was as it is stored.
  std::map<int32_t, std::optional<Variant>> values;
};
using DeltaImages = std::map<int64_t, DeltaImage>;  // by ObjectID

class EditHistory {
 public:
  // Each image is as it was before the operation or, once that is undone, after it.
  using Operation = DeltaImages;

  bool isInOperation() const noexcept { return isOpen_; }
  bool hasUndos() const noexcept { return done_ > 0; }
  bool hasRedos() const noexcept { return done_ < operations_.size(); }
  // Null unless an operation is open.
  const Operation* openOperation() const noexcept { return isOpen_ ? &operations_.back() : nullptr; }
  void start();
  // Ends the open operation, and forgets those that were undone before it.
  void stop() noexcept {
    isOpen_ = false;
    undone_.clear();
  }
  // Ends the open operation and forgets it.
  void drop() noexcept;
  void clear() noexcept { *this = {}; }
  // Keeps the operations that are in effect, but leaves nothing to undo in them, except in the first ones.
  void forgetImages(size_t except) noexcept {
    for (size_t i = except; i < done_; ++i) operations_[i].clear();
  }

  // Gives each field in the images its new index, and forgets those whose index is -1.
  void moveFields(const std::vector<int32_t>& indexes) noexcept;

  // Adds images to the open operation, if there is one. What it already knows of a row is older, and stays.
  void remember(DeltaImages&& before) noexcept;

  // The operation to undo or redo next; null if there is none.
  Operation* toUndo() noexcept { return done_ ? &operations_[done_ - 1] : nullptr; }
  Operation* toRedo() noexcept { return done_ < operations_.size() ? &operations_[done_] : nullptr; }
  void onUndone() noexcept { --done_; }
  void onRedone() noexcept { ++done_; }

 private:
  std::vector<Operation> operations_;
  size_t done_ = 0;      // how many operations are in effect; the others were undone
  bool isOpen_ = false;  // the last operation is open; none in the list is undone then
  // Those that were undone when the open operation started. They can be redone if it is aborted.
  std::vector<Operation> undone_;
};

}  // namespace vorn

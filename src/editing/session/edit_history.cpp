#include "editing/session/edit_history.h"

namespace vorn {

void EditHistory::start() {
  operations_.resize(done_);
  operations_.emplace_back();
  done_ = operations_.size();
  isOpen_ = true;
}

void EditHistory::remember(DeltaImages&& before) noexcept {
  if (!isOpen_) return;
  Operation& operation = operations_.back();
  operation.merge(before);
  // The image of a deletion has no values. If the row can still be updated, the deletion was rolled back, and undoing
  // the update needs the values.
  for (auto& [id, image] : before)
    if (DeltaImage& first = operation.find(id)->second; !first.isDeleted && first.values.empty()) {
      first.values = std::move(image.values);
      first.changed = std::move(image.changed);
    }
}

void EditHistory::drop() noexcept {
  operations_.pop_back();
  done_ = operations_.size();
  isOpen_ = false;
}

}  // namespace vorn

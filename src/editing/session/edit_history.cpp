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
  for (auto& [id, image] : before) {
    DeltaImage& first = operation.find(id)->second;
    if (!first.isDeleted) first.isDeleted = image.isDeleted;
    first.values.merge(image.values);
  }
}

void EditHistory::drop() noexcept {
  operations_.pop_back();
  done_ = operations_.size();
  isOpen_ = false;
}

}  // namespace vorn

#include "editing/session/edit_history.h"

namespace vorn {

void EditHistory::start() {
  operations_.resize(done_);
  operations_.emplace_back();
  done_ = operations_.size();
  isOpen_ = true;
}

void EditHistory::remember(DeltaImages&& before) noexcept {
  if (isOpen_) operations_.back().merge(before);
}

void EditHistory::drop() noexcept {
  operations_.pop_back();
  done_ = operations_.size();
  isOpen_ = false;
}

}  // namespace vorn

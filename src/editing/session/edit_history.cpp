/*
 * Keeps all operations in one list, where done_ parts those in effect from the undone tail. start
 * sets that tail aside, remember fills the open operation at the end, and drop puts the tail back.
 */
#include "editing/session/edit_history.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace vorn {

void EditHistory::start() {
  std::vector<Operation> undone(std::make_move_iterator(operations_.begin() + done_),
                                std::make_move_iterator(operations_.end()));
  // With five operations and done_ at 3, two move to undone_, and the new one makes done_ 4.
  operations_.resize(done_);
  operations_.emplace_back();
  undone_ = std::move(undone);
  done_ = operations_.size();
  isOpen_ = true;
}

void EditHistory::remember(DeltaImages&& before) noexcept {
  if (!isOpen_) return;
  Operation& operation = operations_.back();
  operation.merge(before);
  // The merge leaves behind only rows that the operation already has, so find succeeds.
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
  std::ranges::move(std::exchange(undone_, {}), std::back_inserter(operations_));
}

void EditHistory::moveFields(const std::vector<int32_t>& indexes) noexcept {
  for (std::vector<Operation>* const list : {&operations_, &undone_})
    for (Operation& operation : *list)
      for (auto& [id, image] : operation) {
        // Emptied first, because a new index may equal an old one: {1, 0} swaps two fields.
        auto old = std::exchange(image.values, {});
        while (!old.empty()) {
          auto value = old.extract(old.begin());
          value.key() = indexes[value.key()];
          if (value.key() >= 0) image.values.insert(std::move(value));
        }
      }
}

}  // namespace vorn

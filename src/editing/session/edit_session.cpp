/*
 * Binds the session to a table through new PendingEdits, which continue the operations of earlier
 * ones if there are any.
 */
#include "editing/session/edit_session.h"

namespace vorn {

void EditSession::bind(ITable& table, const SharedEdits& earlier) {
  const auto edits = std::make_shared<PendingEdits>(table);
  events_.connect(table, edits);
  if (earlier) edits->continueFrom(*earlier);
  edits->takeOverEarlierEdits();
  if (edits_) edits_->onReplaced();
  edits_ = edits;
  released_ = nullptr;
}

void EditSession::bind(ITable& table) {
  // Edits of another table are not continued; released_ may be null, and the history then starts
  // empty.
  const bool isSameTable = edits_ && &edits_->table().table == &table;
  bind(table, isSameTable ? edits_ : released_);
}

void EditSession::releaseTable() noexcept {
  if (!edits_) return;
  events_.disconnect();
  edits_->delta().close();
  released_ = std::exchange(edits_, nullptr);
}

const SharedEdits& EditSession::edits() {
  if (!edits_) throw Failure(E_UNEXPECTED, u"The session has no table.");
  // This replaces edits_, so callers should ask again rather than keep the old object.
  if (!edits_->table().isCurrent()) bind(edits_->table().table, edits_);
  return edits_;
}

}  // namespace vorn

#include "editing/session/edit_session.h"

namespace vorn {

void EditSession::bind(ITable& table) {
  const auto edits = std::make_shared<PendingEdits>(table);
  events_.connect(table, edits);
  edits_ = edits;
}

const SharedEdits& EditSession::edits() {
  if (!edits_) throw Failure(E_UNEXPECTED, u"The session has no table.");
  if (!edits_->table().isCurrent()) bind(edits_->table().table);
  return edits_;
}

}  // namespace vorn

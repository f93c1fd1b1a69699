// An edit session. Each interface is implemented by an entry of its own; see session_entry.h.
#pragma once

#include "editing/session/session_entry.h"
#include "editing/session/stored_row_events.h"

namespace vorn {

class EditSession final : public Implements<EditSession, SessionEditing, Also<IDatasetEditImpl, IEditSession>,
                                            Also<IDatasetEdit, IEditSession>, SessionTable, Also<IClass, ITable>,
                                            SessionWriteCounts, SessionUndoReport, SessionChanges, OwnedSession> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EditSession, .name = u"EditSession"};

  void bind(ITable& table);
  // Keeps the operations for the next call to bind.
  void releaseTable() noexcept;
  // Throws E_UNEXPECTED before bind. Throws if the fields of the table have changed while edits are pending.
  const SharedEdits& edits();
  // Null while the session has no table.
  PendingEdits* peekEdits() const noexcept { return edits_.get(); }
  // Also returns the edits that releaseTable has kept. Their table may be gone, so use only the operations.
  PendingEdits* keptEdits() const noexcept { return edits_ ? edits_.get() : released_.get(); }

 private:
  void bind(ITable& table, const SharedEdits& earlier);

  SharedEdits edits_;
  SharedEdits released_;  // the edits from before releaseTable; their table object may be gone
  StoredRowEvents events_;
};

template <class Entry, class I>
const SharedEdits& SessionEntry<Entry, I>::edits() {
  return session().edits();
}

}  // namespace vorn

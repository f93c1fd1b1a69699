// The cursors of an edit session. Their rows belong to the edited table.
#pragma once

#include <memory>
#include <set>
#include <tuple>
#include <vector>

#include "core/tables/cursors.h"
#include "editing/session/edit_notices.h"
#include "editing/session/session_rows.h"
#include "editing/session/session_search.h"

namespace vorn {

using SharedEdits = std::shared_ptr<PendingEdits>;

// Returns the stored rows without records, and the rows of the records. If the filter has an order, an offset or a
// limit, the two are merged in the order that the rows will have once the edits are saved. Otherwise, and if a DISTINCT
// search has no order, the rows of the records come last.
//
// Further edits may be made while the cursor is open. Like a search of a stored table, it then returns each row once,
// with the values that the row has when the cursor reaches it. But the edited rows, and those behind them, may be out
// of order, and a page is short if rows on it are deleted. The cursor fails once the next generation of edits has
// begun.
class EditSearchCursor final : public Implements<EditSearchCursor, ReadingCursor, When<FeatureCursor>, CursorState> {
 public:
  static constexpr ClassInfo about{.name = u"EditCursor"};
  EditSearchCursor(SharedEdits edits, IQueryFilter* filter, bool recycling, int32_t which);

  IFields* fields() const noexcept { return edits_->table().fields.get(); }
  Ref<IRow> nextRow();

 private:
  // The version of the edits, the number of rollbacks, and the writes of all clients to the table. If any of them has
  // changed, a row that was read may be outdated.
  using State = std::tuple<uint64_t, std::optional<uint64_t>, TableWriteCounts>;
  // One of the two searches.
  struct Source {
    Ref<ICursor> rows;            // null after the last row, or if there is nothing to search for
    Ref<IRow> next;               // the row that was read last, unless it was returned
    std::optional<State> readAt;  // a state from before `next` was read, if a row of the other search comes first
  };

  State state() const;

  bool readAhead(Source& source);
  bool isLeftOut(const Source& source);
  Source* nextSource();
  Ref<IRow> take(Source& source);
  void requireRecords();
  Ref<IRow> rowOf(IRow& record);
  bool isRepeated(IRow& row);

  const SharedEdits edits_;
  const uint64_t generation_ = edits_->generation();
  const Ref<ITable> table_;
  const bool recycles_;
  SessionSearch search_;
  const uint64_t openedAt_ = edits_->version();
  State latestState_;  // the latest result of state(); calling it for every row would slow down sorted searches

  Source stored_;    // the stored rows without records
  Source recorded_;  // the records
  bool isAtEnd_ = false;
  std::optional<SessionRows> rows_;
  std::set<std::vector<SqlValue>> returned_;  // the values of the rows of a DISTINCT search
};

// Makes records of the rows that it finds, and edits those.
class EditUpdateCursor final : public Implements<EditUpdateCursor, ReadingCursor, When<FeatureCursor>, CursorState> {
 public:
  static constexpr ClassInfo about{.name = u"EditUpdateCursor"};
  EditUpdateCursor(SharedEdits edits, IQueryFilter* filter, bool recycling);
  void FinalRelease() noexcept override { close(); }

  IFields* fields() const noexcept { return edits_->table().fields.get(); }
  Ref<IRow> nextRow();
  HRESULT UpdateRow(IRow* row) noexcept override;
  HRESULT DeleteRow() noexcept override;

  HRESULT StartListener() noexcept override;
  HRESULT SetState(uint32_t state) noexcept override;

 private:
  void makeRecords(IQueryFilter* filter);
  void close() noexcept;
  void requireValid() const;
  void requireCurrent();
  void requireAccess(HRESULT (IRowAccessControl::*may)(IRowBuffer*, VARIANT_BOOL*) noexcept, const char16_t* refusal);
  template <class Write>
  void writeAndNotify(Write&& write);

  const SharedEdits edits_;
  const uint64_t generation_ = edits_->generation();
  const Ref<ITable> table_;
  EditNotices notices_;
  SessionRows rows_;
  Ref<IRowAccessControl> access_;  // null unless it applies
  Ref<ICursor> records_;
  Ref<IRow> record_;     // of the current row
  uint64_t readAt_ = 0;  // the version of the edits for which record_ is right
  Ref<IRow> current_;    // null if there is no current row
};

// Inserts rows into the edited table and records them as new.
class EditInsertCursor final : public Implements<EditInsertCursor, InsertingCursor, When<FeatureCursor>, CursorState> {
 public:
  static constexpr ClassInfo about{.name = u"EditInsertCursor"};
  EditInsertCursor(SharedEdits edits, bool buffered);
  void FinalRelease() noexcept override { close(); }

  IFields* fields() const noexcept { return edits_->table().fields.get(); }
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override { return insert(buffer, oid, false); }
  HRESULT Flush() noexcept override;

  HRESULT InsertRowWithIDs(IRowBuffer*) noexcept override { return refuse<ICursor>(E_NOTIMPL); }
  HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return insert(buffer, oid, true);
  }
  HRESULT StartListener() noexcept override;
  HRESULT SetState(uint32_t state) noexcept override;

 private:
  void close() noexcept;
  void requireValid() const;
  HRESULT insert(IRowBuffer* buffer, VARIANT* oid, bool keepsGlobalId) noexcept;
  void notifyLater(int64_t id);
  void flush();

  const SharedEdits edits_;
  const uint64_t generation_ = edits_->generation();
  const Ref<ITable> table_;
  const bool isBuffered_;
  EditNotices notices_;
  Ref<ICursor> stored_;
  std::vector<int64_t> waitingIds_;  // of which the table's IBatchedFeatures has not been notified yet
};

}  // namespace vorn

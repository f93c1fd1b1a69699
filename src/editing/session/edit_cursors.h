// The cursors of an edit session. Their rows belong to the edited table.
#pragma once

#include <memory>
#include <string>
#include <unordered_set>

#include "core/tables/cursors.h"
#include "editing/session/edit_notices.h"
#include "editing/session/session_rows.h"
#include "editing/session/session_search.h"

namespace vorn {

using SharedEdits = std::shared_ptr<PendingEdits>;

// Returns the stored rows without records, and then the rows of the records. An ORDER BY clause orders each of the two.
// With an offset or a limit, the rows of the records are among the others; see SessionSearch::keepsPlaces.
//
// Further edits may be made while the cursor is open. Like a search of a stored table, it then returns each row once,
// with the values that the row has when the cursor reaches it. It fails once the next generation of edits has begun.
class EditSearchCursor final : public Implements<EditSearchCursor, ReadingCursor, When<FeatureCursor>, CursorState> {
 public:
  static constexpr ClassInfo about{.name = u"EditCursor"};
  EditSearchCursor(SharedEdits edits, IQueryFilter* filter, bool recycling, int32_t which);

  IFields* fields() const noexcept { return edits_->table().fields.get(); }
  Ref<IRow> nextRow();

 private:
  // The records that match the filter among some that follow each other, for rowInPlace.
  struct RecordsAhead {
    using State = std::pair<uint64_t, std::optional<uint64_t>>;  // the version of the edits, and the rollbacks
    Ref<ICursor> records;                                        // in the order of their ids
    Ref<IRow> record;                                            // the last one read
    int64_t id = INT64_MIN;                                      // its ObjectID, or INT64_MAX after the last record
    int64_t asked = INT64_MIN;                                   // the last ObjectID that rowInPlace was called for
    size_t count = 1;                                            // how many ids the search has
    int64_t last = INT64_MIN;                                    // the greatest of them
    State readAt;
  };

  Ref<IRow> nextOfAll();
  Ref<IRow> nextStored();
  Ref<IRow> rowInPlace(int64_t id);
  void skipUnmatched();
  void readAhead(int64_t id, const RecordsAhead::State& state);
  Ref<IRow> rowOfNew(IRow& record);
  Ref<ICursor> openRecorded();
  IdSet findUnplaced();
  Ref<ICursor> searchRecords(IFIDSet* ids);
  Ref<IRow> nextRecorded();
  void requireRecords();
  Ref<IRow> rowOf(IRow& record);
  bool isRepeated(IRow& row);

  const SharedEdits edits_;
  const uint64_t generation_ = edits_->generation();
  const Ref<ITable> table_;
  const bool recycles_;
  SessionSearch search_;
  const uint64_t openedAt_ = edits_->version();

  Ref<ICursor> stored_;    // over the stored rows without records; null after the last one
  Ref<ICursor> recorded_;  // over the records; null until then, and at the end
  int64_t fetched_ = 0;    // the number of rows that stored_ has returned
  int64_t unmatched_ = 0;  // how many records did not match; goes on when skipUnmatched starts the search anew
  IdSet placed_;           // the edited rows that were returned in the places of their stored rows
  RecordsAhead ahead_;
  std::optional<SessionRows> rows_;
  std::unordered_set<std::string> returned_;  // the values of the rows of a DISTINCT search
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

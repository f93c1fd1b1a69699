// Splits a search of an edit session into a search of the stored rows and one of the delta table.
#pragma once

#include "editing/session/pending_edits.h"

namespace vorn {

// Returns the ids that are in both sets.
IdSet idsAmong(const IdSet& ids, IFIDSet& among);

struct SessionSearch {
  // A null filter matches every row. Throws NotSupported for GROUP BY if there are records.
  SessionSearch(PendingEdits& edits, IQueryFilter* given, int32_t which = vornEditSearchAll);

  // A copy of the filter, without what `offset` and `limit` hold.
  Ref<IQueryFilter> filter;
  // Finds the stored rows that have no record, and those in `skippedIds`, which the reader leaves out or replaces. Null
  // if there are none to search for.
  Ref<IQueryFilter> storedFilter;
  SharedIds skippedIds = std::make_shared<const IdSet>();
  // The rows that have a record, and the search among their records, which is null if they are not searched. If the
  // filter has many ids, `skippedIds` and `recordedIds` also have rows that are not among them.
  SharedIds recordedIds = skippedIds;
  Ref<IQueryFilter> recordFilter;
  // These apply to the rows of both searches together. The limit is -1 if there is none. Unless `distinctFields` is
  // empty, a row is left out if an earlier one has the same values in these fields.
  std::vector<int32_t> distinctFields;
  int64_t offset = 0;
  int64_t limit = -1;
  // Whether the rows in `skippedIds` must be returned in the places of their stored rows, if their records match. Then
  // rows can be edited page by page. True for the searches with an offset or a limit that can do it.
  bool keepsPlaces = false;

  // Lets SQLite skip the rows before the page, and read no more rows than the page may need. For a cursor that keeps
  // the places, and is about to open `storedFilter`.
  void cutStored(PendingEdits& edits);
  int64_t skippedInStore = 0;  // the offset of `storedFilter`, which is no longer part of `offset`
  int64_t storedLimit = -1;    // the limit of `storedFilter`, or -1 if it has none

  // Makes `storedFilter` leave out the rows that do not match as they were edited. Returns false, and changes nothing,
  // if many edited rows do match, or if the table or the filter cannot leave out rows.
  bool skipUnmatched(PendingEdits& edits) const;
  // Makes `storedFilter` leave out these rows. Returns false if the table or the filter cannot do that.
  bool skipInStore(const EditedTable& table, const SharedIds& ids) const;

  // Returns those of these rows that match as they are stored.
  IdSet findStored(const EditedTable& table, const IdSet& ids) const;

  // Whether both searches may return rows with the same values, only one of which must be returned.
  bool joinsDistinctRows() const noexcept { return recordFilter && !distinctFields.empty(); }

 private:
  // Whether an edit may decide if a row matches.
  bool testsValues() const;
  bool canSkip(const EditedTable& table) const;
  void excludeRecorded(const EditedTable& table, IFIDSet* wanted);
  void excludeRecordedByClause(const EditedTable& table);
  // Returns the rows in `recordedIds` that do not match as they were edited, or null if `most` or more do match.
  SharedIds findUnmatched(PendingEdits& edits, int64_t most = INT64_MAX) const;
};

}  // namespace vorn

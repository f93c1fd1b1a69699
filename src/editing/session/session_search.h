// Splits a search of an edit session into a search of the stored rows and one of the delta table.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "editing/session/pending_edits.h"

namespace vorn {

// Returns the ids that are in both sets.
IdSet idsAmong(const IdSet& ids, IFIDSet& among);

// A value that compares with others of its field as in SQLite. Null comes first.
using SqlValue = std::variant<std::monostate, int64_t, double, std::string>;
// Throws NotSupported for objects other than timestamps.
SqlValue sqlValueOf(const VARIANT& value);

struct SessionSearch {
  // A null filter matches every row. Throws NotSupported if there are records and the filter has GROUP BY, or an order
  // by other values than those of fields.
  SessionSearch(PendingEdits& edits, IQueryFilter* given, int32_t which = vornEditSearchAll);

  // A copy of the filter, without what `offset` and `limit` hold.
  Ref<IQueryFilter> filter;
  // Finds the stored rows that have no record, and those in `skippedIds`, which the reader leaves out. Null if there
  // are none to search for.
  Ref<IQueryFilter> storedFilter;
  SharedIds skippedIds = std::make_shared<const IdSet>();
  // The rows that have a record, and the search among their records, which is null if they are not searched. If the
  // filter has many ids, `skippedIds` and `recordedIds` also have rows that are not among them.
  SharedIds recordedIds = skippedIds;
  Ref<IQueryFilter> recordFilter;
  // The order of both searches, which the reader merges. Unless the search is DISTINCT, it ends with the ObjectID, so
  // that no two rows are equal. If it is empty, the rows of the records follow the others.
  struct OrderField {
    int32_t field;
    bool isDescending = false;
    bool isText = false;
    bool ignoresCase = false;
  };
  std::vector<OrderField> order;
  // These apply to the rows of both searches together. The limit is -1 if there is none. Unless `distinctFields` is
  // empty, a row is left out if an earlier one has the same values in these fields.
  std::vector<int32_t> distinctFields;
  int64_t offset = 0;
  int64_t limit = -1;

  // Whether a row of the records precedes a stored row in `order`.
  bool comesFirst(IRow& record, IRow& stored) const;
  // Whether both searches may return rows with the same values, only one of which must be returned.
  bool joinsDistinctRows() const noexcept { return recordFilter && !distinctFields.empty(); }

 private:
  void readOrder(const EditedTable& table);
  OrderField readOrderTerm(const std::u16string& term, const EditedTable& table) const;
  bool canSkip(const EditedTable& table) const;
  void excludeRecorded(const EditedTable& table, IFIDSet* wanted);
  void excludeRecordedByClause(const EditedTable& table);
  void limitStored(const EditedTable& table);
};

}  // namespace vorn

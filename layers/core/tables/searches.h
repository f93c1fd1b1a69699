// Searches a table for the rows of a selection, in the way that the table supports. All functions throw on a failure.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

#include "platform/failure.h"

namespace vorn::selections {

using Ids = std::vector<int64_t>;
using IdSpan = std::span<const int64_t>;

// Runs the action, and changes the code of its failure to E_FAIL if `applies`. The error information still describes
// the cause. The codes for a lack of memory and for an id beyond 32 bits are kept.
template <class Action>
decltype(auto) failingAsEFail(bool applies, Action&& action) {
  try {
    return action();
  } catch (Failure& failure) {
    if (applies && failure.result != error::ValueTooWide) failure.result = withoutReason(failure.result);
    throw;
  }
}

// The members that are set in a filter.
struct FilterUse {
  explicit FilterUse(IQueryFilter& filter);
  // Whether a row must satisfy any condition.
  bool hasConditions() const noexcept { return hasWhereClause || hasDefinitions || hasIdSet || testsShape; }
  // Whether a search may return fewer rows than it would without the filter.
  bool restrictsRows() const noexcept { return hasConditions() || spansResult; }

  bool hasWhereClause = false;
  bool hasDefinitions = false;
  bool hasIdSet = false;
  bool testsShape = false;
  bool spansResult = false;  // a prefix or postfix clause, an offset or a limit: these act on the result as a whole
  bool projects = false;
  bool shiftsTimes = false;
};

// Returns the filter's FID set, or null if it has none.
Ref<IFIDSet> idSetOfFilter(IQueryFilter& filter);
// Returns a copy that shares nothing with the client's filter, or a new filter for null.
Ref<IQueryFilter> copyOfFilter(IQueryFilter* filter);
// The same, but null for null. For objects that use the filter in later searches.
Ref<IQueryFilter> keptFilter(IQueryFilter* filter);

// Subqueries read only the stored rows. Throws NotSupported if one of the filter's reads a table with pending edits.
void refuseSubqueriesOnEdits(IQueryFilter& filter, const std::function<bool(const std::u16string& table)>& isEdited);

enum class Access : uint8_t { Read, Update, InternalUpdate };

struct RowRequest {
  Ref<ITable> table;
  Ref<IQueryFilter> filter;  // never null; belongs to the request, so a search may change it
  VARIANT_BOOL recycling = VARIANT_TRUE;
  Access access = Access::Read;
};

// Searches the table, and applies the filter's FID set even if the table does not.
Ref<ICursor> searchTable(const RowRequest& request);
// Passes the ids to the table as the filter's FID set, and returns the table's own cursor.
Ref<ICursor> searchWithIdSet(const RowRequest& request, IFIDSet& ids);

struct Batching {
  size_t size = 1000;
  bool failsAsEFail = false;  // applies to NextRow
  // If set, it throws if the request no longer finds the rows of its table. Called before and after each batch.
  std::function<void()> requireSameTable = {};
};
// Returns the matching rows that have one of the ids: in one search if the table evaluates FID sets, or if the rows
// that satisfy the filter's conditions can be tested against the ids, and otherwise in batches.
Ref<ICursor> searchIds(const RowRequest& request, IFIDSet& ids, Batching batching = {});
// Returns the matching rows that satisfy one of the conditions, which must exclude each other. The cursor keeps
// `owner` alive.
Ref<ICursor> searchConditions(const RowRequest& request, std::vector<std::u16string> conditions,
                              std::shared_ptr<void> owner = {});

int64_t objectIdOf(IRow& row);
// Reads the ObjectID of every row, or only of the first for vornSelectionOptionFirst.
Ids readIds(ICursor& cursor, vornSelectionOption option = vornSelectionOptionAll);
Ids readIds(IEnumIDs& ids);
Ids readIds(IFIDSet& ids);  // does not move the position of the set
// Returns the ObjectIDs of the selected rows. The set may belong to the selection, so it must not be changed.
Ref<IFIDSet> readIds(ISelectionSet& selection);
// Makes the filter fetch nothing but the ObjectID.
void fetchOnlyIds(const RowRequest& request);
Variant idArrayOf(IdSpan ids);
Ref<IFIDSet> idSetOf(IdSpan ids);
Ref<IFIDSet> copyOfIdSet(IFIDSet& ids);
// Returns a new selection of the rows with these ids.
Ref<ISelectionSet> selectIds(ITable& table, IdSpan ids, vornSelectionType type = vornSelectionTypeIDs,
                             IWorkspace* container = nullptr);

}  // namespace vorn::selections

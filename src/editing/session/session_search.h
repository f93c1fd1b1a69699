// Splits a search of an edit session into a search of the stored rows and one of the delta table.
#pragma once

#include "editing/session/pending_edits.h"

namespace vorn {

struct SessionSearch {
  // Throws for a filter that cannot be split. A null filter matches every row.
  SessionSearch(PendingEdits& edits, IQueryFilter* filter, int32_t which = vornEditSearchAll);

  // The stored rows that have no record, except for those in `skipped`. Null if there are none to search for.
  Ref<IQueryFilter> stored;
  IdSet skipped;
  // The records. Null if there are none to search for.
  Ref<IQueryFilter> records;
  // The rows that have a record already. Others may get one while their stored rows are read, and must not be found
  // again among the records. Empty unless both are searched.
  std::optional<IdSet> recorded;
  // Apply to the rows of both searches together. The limit is -1 if there is none.
  int64_t offset = 0;
  int64_t limit = -1;
};

}  // namespace vorn

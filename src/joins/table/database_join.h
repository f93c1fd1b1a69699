// Joins two tables by one SQL query.
#pragma once

#include <vorn/query.h>
#include <vorn/ref.h>

#include "joins/join/join_settings.h"

namespace vorn::joins {

// A query that joins the two tables, and the table that it opens.
struct DatabaseJoin {
  Ref<IQueryDefinition> definition;
  Ref<ITable> table;
};

// Whether the workspaces of the two tables allow such a query. Throws on a failure.
bool canJoinInDatabase(const JoinSettings& join);

// Writes and opens the query. `oidField` is the name of the joined table's ObjectID field; empty if it has none. Throws
// if the query cannot be written, as for a nested table that is joined in memory, or cannot be opened.
DatabaseJoin openDatabaseJoin(const JoinSettings& join, std::u16string_view oidField);

}  // namespace vorn::joins

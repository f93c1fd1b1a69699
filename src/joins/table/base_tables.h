// The tables that a joined table is made of in the end.
#pragma once

#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// Returns the table itself or, for a joined table, the base tables of its source and then of its destination. Throws on
// a failure.
std::vector<Ref<ITable>> baseTablesOf(const Ref<ITable>& table);

// Follows the source tables to the first table that is not joined, whose ObjectIDs the joined table has.
Ref<ITable> innermostSourceOf(Ref<ITable> table);

}  // namespace vorn::joins

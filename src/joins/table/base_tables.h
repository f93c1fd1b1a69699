// The tables that a joined table is made of in the end. Functions throw on a failure.
#pragma once

#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// Returns the table itself or, for a joined table, the base tables of its source and then of its destination.
std::vector<Ref<ITable>> baseTablesOf(const Ref<ITable>& table);

// Follows the source tables to the first table that is not joined, whose ObjectIDs the joined table has.
Ref<ITable> innermostSourceOf(const Ref<ITable>& table);

// Whether the table is `part`, or a joined table that contains it at any depth.
bool isMadeOf(const Ref<ITable>& table, ITable& part);

}  // namespace vorn::joins

// The tables that a joined table is made of in the end. Functions throw on a failure.
#pragma once

#include <string>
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

// A field of a joined table, as its base table has it. Unlike the field's name in the joined table, this stays the same
// when a table is renamed.
struct BaseField {
  Ref<ITable> table;
  std::u16string name;
};
BaseField baseFieldOf(const Ref<ITable>& table, int32_t field);
// Returns the position of such a field in the table, or -1.
int32_t findBaseField(const Ref<ITable>& table, const BaseField& field);

}  // namespace vorn::joins

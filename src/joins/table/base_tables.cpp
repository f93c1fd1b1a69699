/*
 * Walks down a tree of joins, in which the source and the destination of a joined table can be
 * joined tables themselves, to list its base tables or to translate a field between a joined table
 * and its base table. The functions call themselves for each level. A Nesting is checked before
 * each step down, so a join nested too deeply ends in a failure and not in an exhausted stack.
 */
#include "joins/table/base_tables.h"

#include "core/schema/field_lookup.h"
#include "core/tables/wrappers.h"
#include "joins/table/rel_query_table.h"
#include "platform/answer.h"
#include "platform/nesting.h"

namespace vorn::joins {

std::vector<Ref<ITable>> baseTablesOf(const Ref<ITable>& table) {
  const auto joined = joinedTable(table);
  if (!joined) return {table};
  const Nesting nesting;
  check(nesting.check());
  std::vector<Ref<ITable>> tables = baseTablesOf(ask(*joined, &IRelQueryTable::get_SourceTable));
  const std::vector<Ref<ITable>> others = baseTablesOf(ask(*joined, &IRelQueryTable::get_DestinationTable));
  tables.insert(tables.end(), others.begin(), others.end());
  return tables;
}

Ref<ITable> innermostSourceOf(const Ref<ITable>& table) {
  const auto joined = joinedTable(table);
  if (!joined) return table;
  const Nesting nesting;
  check(nesting.check());
  return innermostSourceOf(ask(*joined, &IRelQueryTable::get_SourceTable));
}

bool isMadeOf(const Ref<ITable>& table, ITable& part) {
  if (sameObject(table.get(), &part)) return true;
  const auto joined = joinedTable(table);
  if (!joined) return false;
  const Nesting nesting;
  check(nesting.check());
  return isMadeOf(ask(*joined, &IRelQueryTable::get_SourceTable), part) ||
         isMadeOf(ask(*joined, &IRelQueryTable::get_DestinationTable), part);
}

BaseField baseFieldOf(const Ref<ITable>& table, int32_t field) {
  auto* const joined = implementationOf<RelQueryTable>(table.get());
  if (!joined) return {table, ask(*fieldAt(*ask(*table, &ITable::get_Fields), field), &IField::get_Name).str()};
  const Nesting nesting;
  check(nesting.check());
  const JoinSettings& join = joined->currentSettings();
  // The map leads from a field's position in the joined table to its position among all fields,
  // those of the source first. With 5 source fields, an origin of 3 is field 3 of the source, and
  // an origin of 7 is field 2 of the destination.
  const int32_t origin = join.fields->map.at(field), first = join.fields->sourceFieldCount;
  return origin < first ? baseFieldOf(join.source, origin) : baseFieldOf(join.destination, origin - first);
}

int32_t findBaseField(const Ref<ITable>& table, const BaseField& field) {
  if (sameObject(table.get(), field.table.get())) return fieldIndexOf(*ask(*table, &ITable::get_Fields), field.name);
  auto* const joined = implementationOf<RelQueryTable>(table.get());
  if (!joined) return -1;
  const Nesting nesting;
  check(nesting.check());
  const JoinSettings& join = joined->currentSettings();
  // The source is searched first, so a base table that occurs on both sides is found there.
  if (const int32_t index = findBaseField(join.source, field); index >= 0) return positionOf(*join.fields, index);
  const int32_t index = findBaseField(join.destination, field);
  // Reverses the step in baseFieldOf: with 5 source fields, field 2 of the destination is looked
  // up as 7. A failed search must be caught before the addition, or -1 would become 4, a field of
  // the source.
  return index < 0 ? -1 : positionOf(*join.fields, join.fields->sourceFieldCount + index);
}

}  // namespace vorn::joins

#include "joins/table/base_tables.h"

#include "core/tables/wrappers.h"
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

}  // namespace vorn::joins

#include "joins/table/base_tables.h"

#include <vorn/joined_tables.h>

#include "platform/answer.h"

namespace vorn::joins {

std::vector<Ref<ITable>> baseTablesOf(const Ref<ITable>& table) {
  const auto joined = query<IRelQueryTable>(table);
  if (!joined) return {table};
  std::vector<Ref<ITable>> tables = baseTablesOf(ask(*joined, &IRelQueryTable::get_SourceTable));
  const std::vector<Ref<ITable>> others = baseTablesOf(ask(*joined, &IRelQueryTable::get_DestinationTable));
  tables.insert(tables.end(), others.begin(), others.end());
  return tables;
}

Ref<ITable> innermostSourceOf(Ref<ITable> table) {
  while (const auto joined = query<IRelQueryTable>(table)) table = ask(*joined, &IRelQueryTable::get_SourceTable);
  return table;
}

}  // namespace vorn::joins

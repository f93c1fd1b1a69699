/*
 * Converts between the names of fields as clauses and lists write them, their indexes in a table,
 * and the qualified names that a join needs. Names are looked up through FindFieldUnquoted, and
 * qualifyColumns uses the index found to write each column of a clause anew with its table.
 */
#include "joins/join/field_names.h"

#include <algorithm>

#include <vorn/virtual_tables.h>
#include <vorn/workspace.h>

#include "core/schema/field_lookup.h"
#include "core/schema/values.h"
#include "core/sql/sql.h"
#include "core/workspace/workspaces.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

int32_t findField(ITable& table, std::u16string_view name) {
  int32_t index = -1;
  // An empty name is not looked up and counts as not found.
  if (!name.empty()) check(table.FindField(BString(name), &index));
  return index;
}

}  // namespace

std::u16string bareNameOf(ITable& table) {
  const BString name = ask(*queryOrThrow<IDataset>(&table), &IDataset::get_Name);
  BString database, owner, bare;
  if (const auto syntax = query<ISQLSyntax>(workspaceOfTable(&table)))
    check(syntax->ParseTableName(name, database.out(), owner.out(), bare.out()));
  // The full name serves if the workspace has no SQL syntax or the parser finds no table part.
  return bare.empty() ? name.str() : bare.str();
}

std::u16string QualifyFieldName(IUnknown* table, std::u16string_view name) {
  const auto syntax = query<ISQLSyntax>(workspaceOfTable(table));
  if (!syntax) return std::u16string(name);
  BString database, owner, qualifier, column, qualified;
  check(syntax->ParseColumnName(BString(name), database.out(), owner.out(), qualifier.out(), column.out()));
  if (!qualifier.empty()) return std::u16string(name);
  const BString tableName = ask(*query<IDataset>(table), &IDataset::get_Name);
  check(syntax->QualifyColumnName(tableName, column, qualified.out()));
  return qualified.str();
}

int32_t FindFieldUnquoted(ITable& table, std::u16string_view name) {
  const std::u16string bare = withoutSqlQuotes(name);
  // The whole name is tried first, so that a field whose own name has a point is not split.
  if (const int32_t whole = findField(table, bare); whole >= 0) return whole;
  const auto dataset = query<IDataset>(&table);
  if (!dataset) return -1;
  const BString tableName = ask(*dataset, &IDataset::get_Name);
  const std::u16string_view own = MerivalUtil::GetUnQualifiedNameForServer(tableName.view());
  // Both parts may contain points: the database and the owner precede the table, and a field may be named Shape.area.
  const std::u16string_view whole = bare;
  // Tries each point or colon as the end of the table's name. For table Main.Trees and the name
  // Main.Trees.Shape.area, "Main" is not the table, but "Main.Trees" is, and the rest, Shape.area,
  // is looked up as the field. If that fails, the next separator is tried.
  for (size_t at = 0; (at = whole.find_first_of(u".:", at)) != whole.npos; ++at)
    if (FoldCaseEqual()(MerivalUtil::GetUnQualifiedNameForServer(whole.substr(0, at)), own))
      if (const int32_t field = findField(table, whole.substr(at + 1)); field >= 0) return field;
  return -1;
}

std::optional<std::vector<int32_t>> findListedFields(std::u16string_view list,
                                                     const std::function<int32_t(std::u16string_view name)>& find) {
  const std::vector<std::u16string> names = splitSqlList(list);
  // One entry that means all fields is enough, whatever else the list names.
  if (names.empty() || std::ranges::any_of(names, [](const auto& name) { return isAllFields(name); }))
    return std::nullopt;
  // Keeps the order of first mention: if `find` gives 4, 1, 4, the result is 4, 1. A list of
  // unknown names only gives an empty vector, which is not the same as nullopt.
  std::vector<int32_t> found;
  for (const std::u16string& name : names)
    if (const int32_t field = find(name); field >= 0 && !std::ranges::count(found, field)) found.push_back(field);
  return found;
}

std::u16string listFields(IFields& fields, std::span<const int32_t> indexes) {
  std::u16string list;
  for (const int32_t index : indexes)
    addToSqlList(list, sqlName(ask(*fieldAt(fields, index), &IField::get_Name).view()));
  return list;
}

std::u16string qualifyColumns(ITable& table, std::u16string_view whereClause) {
  const bool isForeign = !takesSqliteClauses(table) && !query<IVirtualTable>(&table);
  // The test decides which names in the clause count as columns.
  const SqlClause clause(whereClause, [&](std::u16string_view name) { return FindFieldUnquoted(table, name) >= 0; });
  const Ref<IFields> fields = ask(table, &ITable::get_Fields);
  return clause.print([&](size_t column) -> std::u16string {
    const int32_t index = FindFieldUnquoted(table, clause.columns()[column]);
    // An empty text leaves the name as the clause has it.
    if (index < 0) return {};
    // The name comes from the table's schema, so quotes and qualifiers in the clause do not get
    // into the new name.
    const std::u16string field = ask(*fieldAt(*fields, index), &IField::get_Name).str();
    const std::u16string qualified = QualifyFieldName(&table, field);
    return isForeign && qualified != field ? tableInClause(table) + u'.' + columnInClause(table, field)
                                           : sqlName(qualified);
  });
}

}  // namespace vorn::joins

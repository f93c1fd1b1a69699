/*
 * Finds the tables that a query names, loads their schemas, and rewrites names whose letters
 * outside ASCII differ in case from the stored ones. The constructor collects the known spellings,
 * and spelled applies them to SQL text. Schemas are cached by name, and schemaOf loads those not
 * met before.
 */
#include "storage/queries/named_tables.h"

#include <algorithm>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "framework/text/utf8.h"

namespace vorn::storage {
namespace {

// SQLite ignores the case of ASCII letters only.
bool isSameInSql(std::u16string_view a, std::u16string_view b) {
  return sqlite3_stricmp(toUtf8(a).c_str(), toUtf8(b).c_str()) == 0;
}

// Two names that differ only in ASCII letters are the same to SQLite.
bool hasOtherLetters(std::u16string_view name) {
  return std::ranges::any_of(name, [](char16_t c) { return c >= 0x80; });
}

}  // namespace

NamedTables::NamedTables(Connection& connection, std::u16string_view sql) : connection_(connection) {
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  // With ASCII names alone spellings_ stays empty, which makes spelled return its text unchanged.
  // Schemas are then loaded only when schemaOf is asked.
  if (std::ranges::none_of(tokens, [](const SqlToken& token) { return token.isName() && hasOtherLetters(token.text); }))
    return;
  for (const SqlSource& source : sourcesInSql(sql))
    if (!source.isAlias) schemaOf(source.name);
  for (const auto& [name, table] : tables_) {
    spellings_.insert(table.name);
    for (const FieldSchema& field : table.fields) spellings_.insert(field.name);
  }
  // Stored names are already in the set, so they win over spellings in the SQL. Of an alias
  // written in several ways, the first is kept.
  for (const SqlToken& token : tokens)
    if (token.isName())
      if (std::u16string alias = withoutSqlQuotes(token.text); !spellings_.contains(alias))
        spellings_.insert(std::move(alias));
}

const TableSchema& NamedTables::schemaOf(const std::u16string& table) {
  // An entry is made even if the table turns out not to exist, so that the search is not repeated.
  // References to entries stay valid because a map does not move them.
  const auto [known, isNew] = tables_.try_emplace(table);
  try {
    if (isNew) known->second = loadTable(connection_, table);
  } catch (const Failure& failure) {
    if (failure.result != error::TableNotFound) throw;  // SQLite's built-in tables have no description
  }
  return known->second;
}

std::u16string NamedTables::spelled(std::u16string_view sql) const {
  if (spellings_.empty()) return std::u16string(sql);
  std::u16string result;
  const char16_t* copied = sql.data();
  for (const SqlToken& token : tokensInSql(sql)) {
    if (!token.isName()) continue;
    const std::u16string name = withoutSqlQuotes(token.text);
    const auto [first, last] = spellings_.equal_range(name);
    // A name that SQLite already matches is left alone. With "Höhe" stored, "höhe" stays and
    // "HÖHE" is replaced.
    if (std::any_of(first, last, [&](const std::u16string& each) { return isSameInSql(each, name); }) || first == last)
      continue;
    // The tokens point into the SQL, so everything since the last replacement, including names
    // left alone, is copied as it was.
    result.append(copied, token.text.data())
        .append(token.kind == SqlToken::Word ? *first : toUtf16(quotedName(*first)));
    copied = token.text.data() + token.text.size();
  }
  return result.append(copied, sql.data() + sql.size());
}

}  // namespace vorn::storage

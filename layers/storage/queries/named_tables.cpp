#include "storage/queries/named_tables.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>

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

// Whether SQL reads columns that it does not name. COUNT(*) and EXISTS (SELECT * ...) do not.
bool readsUnnamedColumns(std::span<const SqlToken> tokens) {
  for (size_t i = 1; i < tokens.size(); ++i) {
    if (tokens[i].isWord(u"NATURAL")) return true;
    const SqlToken& last = tokens[i - 1];
    const bool isExistence = last.isWord(u"SELECT") && i > 2 && tokens[i - 3].isWord(u"EXISTS");
    if (tokens[i].isSymbol(u'*') && !isExistence &&
        (last.isSymbol(u',') || last.isSymbol(u'.') || last.isWord(u"SELECT") || last.isWord(u"DISTINCT") ||
         last.isWord(u"ALL")))
      return true;
  }
  return false;
}

bool holdsBytes(const FieldSchema& field) {
  return field.type == vornFieldTypeBlob || field.type == vornFieldTypeGeometry || field.type == vornFieldTypeRaster ||
         field.type == vornFieldTypeXML;
}

}  // namespace

bool holdsForeignDates(const TableSchema& table) {
  return std::ranges::any_of(table.fields, &FieldSchema::holdsForeignDates);
}

std::string dateSql(const FieldSchema& field, const std::string& column) {
  return fmt::format("vorn_date({}, {})", column, int{field.type});
}

std::string selectWithDates(const TableSchema& table, std::span<const std::u16string_view> rowIds,
                            const SqlNames* read) {
  std::string sql = "SELECT ";
  for (const std::u16string_view name : rowIds)
    if (table.hasRowNumbers && table.find(name) < 0) sql += fmt::format("_rowid_ AS {}, ", toUtf8(name));
  for (const FieldSchema& field : table.fields) {
    if (&field != table.fields.data()) sql += ", ";
    if (read && holdsBytes(field) && !read->contains(field.name)) {
      sql += "NULL AS " + field.sqlName;
    } else if (field.holdsForeignDates()) {
      sql += dateSql(field, field.sqlName) + " AS " + field.sqlName;
    } else {
      sql += field.sqlName;
    }
  }
  return sql + " FROM main." + table.sqlName;
}

NamedTables::NamedTables(Connection& connection, std::u16string_view sql, Find find)
    : connection_(connection), untyped_(find == Find::All ? UntypedColumns::Inferred : UntypedColumns::Blobs) {
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  SqlNames sources;
  for (SqlSource& source : sourcesInSql(sql)) {
    if (source.isAlias) continue;
    ++sources_;
    sources.insert(std::move(source.name));
  }
  const bool mayDiffer =
      std::ranges::any_of(tokens, [](const SqlToken& token) { return token.isName() && hasOtherLetters(token.text); });
  for (const std::u16string& name : sources) {
    if (find != Find::All && !mayDiffer && isOwnTable(connection, name)) continue;
    const TableSchema& table = schemaOf(name);
    if (holdsForeignDates(table)) hidden_.push_back(&table);
  }
  if (!mayDiffer) return;
  for (const auto& [name, table] : tables_) {
    spellings_.insert(table.name);
    for (const FieldSchema& field : table.fields) spellings_.insert(field.name);
  }
  for (const SqlToken& token : tokens)
    if (token.isName())
      if (std::u16string alias = withoutSqlQuotes(token.text); !spellings_.contains(alias))
        spellings_.insert(std::move(alias));
}

const TableSchema& NamedTables::schemaOf(const std::u16string& table) {
  const auto [known, isNew] = tables_.try_emplace(table);
  try {
    if (isNew) known->second = loadTable(connection_, table, untyped_);
  } catch (const Failure& failure) {
    if (failure.result != error::TableNotFound) throw;  // SQLite's built-in tables have no description
  }
  return known->second;
}

bool NamedTables::readCompounds() const {
  return std::ranges::any_of(tables_, [](const auto& each) { return each.second.readsCompounds; });
}

bool NamedTables::isHidden(std::u16string_view table) const {
  return std::ranges::any_of(hidden_, [&](const TableSchema* each) { return FoldCaseEqual()(each->name, table); });
}

bool NamedTables::isForeignDate(std::u16string_view column) const {
  return std::ranges::any_of(hidden_, [&](const TableSchema* table) {
    const int field = table->find(column);
    return field >= 0 && table->fields[field].holdsForeignDates();
  });
}

std::u16string NamedTables::spelled(std::u16string_view sql) const {
  if (spellings_.empty() && hidden_.empty()) return std::u16string(sql);
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  std::u16string result;
  const char16_t* copied = sql.data();
  const auto replace = [&](const char16_t* start, const char16_t* end, std::u16string_view by) {
    result.append(copied, start).append(by);
    copied = end;
  };
  for (size_t i = 0; i < tokens.size(); ++i) {
    if (!tokens[i].isName()) continue;
    const std::u16string name = withoutSqlQuotes(tokens[i].text);
    if (tokens[i + 1].isSymbol(u'.') && isSameInSql(name, u"main") && tokens[i + 2].isName() &&
        isHidden(withoutSqlQuotes(tokens[i + 2].text))) {
      replace(tokens[i].text.data(), tokens[i + 2].text.data(), u"");
      continue;
    }
    // The expressions that replace tables have no indexes of their own.
    if (!hidden_.empty() && tokens[i].isWord(u"INDEXED") && tokens[i + 1].isWord(u"BY") && tokens[i + 2].isName()) {
      replace(tokens[i].text.data(), tokens[i + 2].text.data() + tokens[i + 2].text.size(), u"");
      i += 2;
      continue;
    }
    const auto [first, last] = spellings_.equal_range(name);
    if (std::any_of(first, last, [&](const std::u16string& each) { return isSameInSql(each, name); }) || first == last)
      continue;
    replace(tokens[i].text.data(), tokens[i].text.data() + tokens[i].text.size(),
            tokens[i].kind == SqlToken::Word ? *first : toUtf16(quotedName(*first)));
  }
  return result.append(copied, sql.data() + sql.size());
}

// Whether the SQL compares a foreign date for equality with another column, as in a join of two tables.
bool NamedTables::joinsByDate(std::span<const SqlToken> tokens) const {
  const auto isDate = [&](const SqlToken& token) {
    return token.isName() && isForeignDate(withoutSqlQuotes(token.text));
  };
  for (size_t i = 1; i + 1 < tokens.size(); ++i) {
    if (tokens[i].isWord(u"NATURAL")) return true;
    size_t other = i + 1 + tokens[i + 1].isSymbol(u'=');
    if (tokens[i].isWord(u"USING")) {
      while (tokens[other].kind != SqlToken::End && !tokens[other].isSymbol(u')'))
        if (isDate(tokens[other++])) return true;
    } else if (tokens[i].isSymbol(u'=') && tokens[i - 1].isName()) {
      while (tokens[other].isName() && tokens[other + 1].isSymbol(u'.')) other += 2;
      const bool isColumn = tokens[other].isName() && !tokens[other + 1].isSymbol(u'(');
      if (isColumn && (isDate(tokens[i - 1]) || isDate(tokens[other]))) return true;
    }
  }
  return false;
}

std::string NamedTables::with(std::u16string_view sql) const {
  if (hidden_.empty()) return {};
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  SqlNames names;
  for (const SqlToken& token : tokens)
    if (token.isName()) names.insert(withoutSqlQuotes(token.text));
  // The name may be that of a field in another table.
  std::vector<std::u16string_view> rowIds;
  for (const std::u16string_view name : kRowIdNames)
    if (names.contains(std::u16string(name)) &&
        std::ranges::none_of(tables_, [&](const auto& each) { return each.second.find(name) >= 0; }))
      rowIds.push_back(name);
  // Shapes that nobody reads are not worth copying.
  const bool areCopied = sources_ > 1 && joinsByDate(tokens);
  const SqlNames* const read = areCopied && !readsUnnamedColumns(tokens) ? &names : nullptr;
  std::string result;
  for (const TableSchema* table : hidden_)
    result += fmt::format("{}{} AS {}MATERIALIZED ({})", result.empty() ? "WITH " : ", ", table->sqlName,
                          areCopied ? "" : "NOT ", selectWithDates(*table, rowIds, read));
  return result + ' ';
}

std::vector<TypeOfDates> NamedTables::typesOfDates() const {
  std::vector<TypeOfDates> types;
  for (const TableSchema* table : hidden_)
    for (const FieldSchema& field : table->fields)
      if (field.typeOfDates) types.push_back(field.typeOfDates);
  return types;
}

}  // namespace vorn::storage

#include "storage/schema/compound_selects.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <utility>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "storage/schema/schema.h"

namespace vorn::storage {
namespace {

bool isCompoundOperator(const SqlToken& token) {
  return token.isWord(u"UNION") || token.isWord(u"INTERSECT") || token.isWord(u"EXCEPT");
}

// Replaces NULL as an item, so that SQLite names the stub for it. A column without an alias is named after its SQL, and
// so its name may contain this.
constexpr std::string_view kNull = "(SELECT n FROM vorn$null)";

// Whether an item of a select list may follow.
bool precedesItem(const SqlToken& token) {
  return token.isWord(u"SELECT") || token.isWord(u"ALL") || token.isWord(u"DISTINCT") || token.isSymbol(u',');
}

// Whether a view with this SQL may show several stored columns in one of its own, or NULL.
bool needsStub(std::span<const SqlToken> tokens) {
  for (size_t i = 0; i < tokens.size(); ++i)
    if (isCompoundOperator(tokens[i]) || (i && tokens[i].isWord(u"NULL") && precedesItem(tokens[i - 1]))) return true;
  return false;
}

// Returns the rest of a WITH clause. `token` is the parenthesis that ends one of its tables, which may read later ones.
std::u16string_view laterTables(const SqlToken* token) {
  const char16_t* const start = token->text.data() + 1;
  for (int depth = 1; token->kind != SqlToken::End; ++token) {
    depth += token->isSymbol(u'(') - token->isSymbol(u')');
    if (!depth && (token->isWord(u"SELECT") || token->isWord(u"VALUES"))) break;
  }
  return {start, token->text.data()};
}

}  // namespace

std::vector<ResultColumn> CompoundSelects::describe(const Statement& rows, std::u16string_view select, bool inViews) {
  const std::vector<SqlToken> tokens = tokensInSql(select);
  const SqlToken* token = tokens.data();
  std::vector<ResultColumn> columns;
  if ((inViews && addStubsForViews(select)) || std::ranges::any_of(tokens, isCompoundOperator))
    columns = columnsOf(simplified(token, {}), {});
  if (columns.empty()) addColumns(rows, columns);
  return columns;
}

// Reads a SELECT, or any other SQL in parentheses, up to its end.
CompoundSelects::Select CompoundSelects::simplified(const SqlToken*& token, const Context& context) {
  Select select;
  std::u16string& sql = select.sql;
  const char16_t* copied = token->text.data();
  const auto copy = [&](const char16_t* end) { sql.append(std::exchange(copied, end), end); };
  bool isDefining = token->isWord(u"WITH");
  std::u16string_view defined;  // the name of a common table expression
  size_t definitions = 0;       // the length of those that are complete
  for (const SqlToken* last = token; token->kind != SqlToken::End && !token->isSymbol(u')'); last = token++) {
    copy(token->text.data());
    const char16_t* const end = token->text.data() + token->text.size();
    if (token->isWord(u"SELECT") || token->isWord(u"VALUES")) isDefining = false;
    if (isDefining && (last->isWord(u"WITH") || last->isWord(u"RECURSIVE") || last->isSymbol(u',')))
      defined = token->text;
    if (isCompoundOperator(*token)) select.isCompound = true;
    if (isCompoundOperator(*token) || token->isWord(u"ORDER") || token->isWord(u"LIMIT"))
      select.places.push_back(sql.size());
    if (token->isWord(u"NULL") && precedesItem(*last)) {
      sql += toUtf16(kNull);
      copied = end;
    }
    // Only the view itself has a database.
    if (token[1].isSymbol(u'.') && FoldCaseEqual()(withoutSqlQuotes(token->text), u"main")) {
      const auto view = views_.find(withoutSqlQuotes(token[2].text));
      if (view != views_.end() && view->second.empty()) copied = (++token)->text.data() + 1;
      continue;
    }
    copy(end);
    if (!token->isSymbol(u'(')) continue;

    const bool isDefinition = isDefining && (last->isWord(u"AS") || last->isWord(u"MATERIALIZED"));
    Context around = context;
    if (definitions)
      around = {context.before + sql.substr(0, definitions) + u" SELECT * FROM (", u"\n)" + context.after};
    const Select inner = simplified(++token, around);
    if (isDefinition && inner.isCompound) {
      around = {context.before + sql, u"\n)"};
      around.after.append(laterTables(token)).append(u" SELECT * FROM ").append(defined) += context.after;
    }
    const std::u16string stub = inner.isCompound ? stubFor(inner, around) : inner.sql;
    // Without a stub, it names columns of the SELECT around it. An item of that is then an expression.
    sql += !stub.empty() ? stub : precedesItem(*last) ? u"SELECT 0" : inner.sql;
    if (token->kind == SqlToken::End) break;
    sql += u')';
    copied = token->text.data() + 1;
    if (isDefinition) definitions = sql.size();
  }
  return select;
}

void CompoundSelects::addColumns(const Statement& rows, std::vector<ResultColumn>& columns) const {
  columns.resize(sqlite3_column_count(rows.get()));
  for (int i = 0; i < std::ssize(columns); ++i) {
    const char* const name = sqlite3_column_name(rows.get(), i);
    if (!name) throw std::bad_alloc();
    columns[i].name = name;
    if (const size_t null = columns[i].name.find(kNull); null != std::string::npos)
      columns[i].name.replace(null, kNull.size(), "NULL");
    const char* const table = sqlite3_column_table_name(rows.get(), i);
    const StoredColumn origin = table ? StoredColumn{table, sqlite3_column_origin_name(rows.get(), i)} : StoredColumn();
    const auto stub = shown_.find(origin);
    if (stub != shown_.end())
      columns[i].shown.insert(stub->second.begin(), stub->second.end());
    else  // a common table expression that reads itself has no database
      columns[i].shown.insert(sqlite3_column_database_name(rows.get(), i) ? origin : StoredColumn());
  }
}

std::vector<ResultColumn> CompoundSelects::columnsOf(const Select& select, const Context& context) {
  const std::u16string_view sql = select.sql;
  const std::vector<size_t>& places = select.places;
  std::vector<ResultColumn> columns;
  std::u16string_view first;  // names the columns, and has the WITH clause
  for (size_t i = 0; i < places.size(); ++i) {
    const std::u16string_view part =
        sql.substr(places[i], i + 1 < places.size() ? places[i + 1] - places[i] : sql.npos);
    // EXCEPT and INTERSECT return only rows of the parts before them.
    if (i && !SqlTokenizer(part).next().isWord(u"UNION")) continue;
    std::u16string read = context.before;
    read.append(first).append(part).append(context.after);
    try {
      Statement rows = connection_.prepareForeign(stubs_ + toUtf8(read));
      addColumns(rows, columns);
      rows.finalize();
    } catch (const Failure& failure) {
      const HRESULT refusals[] = {error::InvalidSql, error::TableNotFound, error::ColumnNotFound};
      if (!std::ranges::count(refusals, failure.result)) throw;
      return {};
    }
    if (!i) first = part;
  }
  return columns;
}

std::u16string CompoundSelects::stubFor(const Select& select, const Context& context) {
  const std::vector<ResultColumn> columns = columnsOf(select, context);
  if (columns.empty()) return {};
  const std::string stub = fmt::format("vorn${}", shown_.size());
  std::string names, zeros;
  for (const ResultColumn& column : columns) {
    addToSqlList(names, quotedName(toUtf16(column.name)));
    addToSqlList(zeros, "0");
    shown_[{stub, column.name}] = column.shown;
  }
  stubs_ += fmt::format(", {0}({1}) AS (SELECT {2} UNION ALL SELECT * FROM {0})", stub, names, zeros);
  return u"SELECT * FROM " + toUtf16(stub);
}

// Returns whether the SELECT reads a view that shows a compound one.
bool CompoundSelects::addStubsForViews(std::u16string_view select) {
  if (views_.empty()) {
    Statement views = connection_.prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'view'");
    while (views.step()) views_[views.text(0)] = views.characters(1);
  }
  bool found = false;
  for (const SqlSource& source : sourcesInSql(select))
    if (!source.isAlias && addStubForView(source.name)) found = true;
  return found;
}

bool CompoundSelects::addStubForView(const std::u16string& name) {
  const auto view = views_.find(name);
  if (view == views_.end() || view->second.empty()) return view != views_.end();
  std::string definition = std::exchange(view->second, {});  // SQLite writes the first two words like this
  const std::u16string sql = toUtf16(definition.substr(std::size("CREATE VIEW ") - 1));
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  const SqlToken* token = tokens.data();
  while (!(token++)->isWord(u"AS")) {
  }
  const size_t start = token->text.data() - sql.data();
  if (addStubsForViews(std::u16string_view(sql).substr(start)) || needsStub(tokens)) {
    const std::string stubName = quotedName(view->first);
    const Context context{u", " + sql.substr(0, start) + u"(", u"\n) SELECT * FROM " + toUtf16(stubName)};
    if (const std::u16string stub = stubFor(simplified(token, {}), context); !stub.empty()) {
      stubs_ += fmt::format(", {} AS ({})", stubName, toUtf8(stub));
      return true;
    }
  }
  views_.erase(view);
  return false;
}

}  // namespace vorn::storage

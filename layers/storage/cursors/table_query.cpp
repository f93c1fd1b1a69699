#include "storage/cursors/table_query.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <bit>

#include <vorn/collection_classes.h>
#include <vorn/errors.h>
#include <vorn/id_sets.h>
#include <vorn/time_values.h>

#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "core/tables/cursor_base.h"
#include "core/tables/searches.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "storage/cursors/xml_condition.h"
#include "storage/queries/query_schema.h"
#include "storage/schema/spatial_index.h"

namespace vorn::storage {
namespace {

enum Parameter { kIds = 1, kTest, kLimit, kOffset, kText, kNumbers, kSkippedIds };
constexpr char kTestPointer[] = "vorn_passes", kSkippedPointer[] = "vorn_skips";
// Fetching this many rows takes no longer than a search of the spatial index, which may find millions.
constexpr int64_t kFewIds = 100;
// SQLite is told that a window holds this many features. It then goes by the window, as the filter's search order
// wants, unless the clause names a single row. In a join it must be more, or SQLite would read the whole other table
// for each feature rather than create an index for the search.
constexpr uint64_t kIdsInWindow = 2, kIdsInJoinedWindow = 100;

void passes(sqlite3_context* context, int, sqlite3_value** values) {
  auto* test = static_cast<ISpatialTest*>(sqlite3_value_pointer(values[0], kTestPointer));
  VARIANT_BOOL result = VARIANT_FALSE;
  const void* shape = test ? sqlite3_value_blob(values[1]) : nullptr;
  const auto size = static_cast<uint32_t>(sqlite3_value_bytes(values[1]));
  const HRESULT tested = shape ? test->PassesBytes(shape, size, &result) : S_OK;
  if (succeeded(tested)) return sqlite3_result_int(context, result != VARIANT_FALSE);
  if (tested == E_OUTOFMEMORY) return sqlite3_result_error_nomem(context);
  sqlite3_result_error(context,
                       tested == E_INVALIDARG ? "A stored shape is damaged."
                                              : "The spatial relation cannot be evaluated for a stored shape.",
                       -1);
  sqlite3_result_error_code(context, SQLITE_MISMATCH);  // the default code would be reported as invalid SQL
}

void skips(sqlite3_context* context, int, sqlite3_value** values) {
  const auto* const ids = static_cast<const IdSet*>(sqlite3_value_pointer(values[0], kSkippedPointer));
  sqlite3_result_int(context, ids && ids->contains(sqlite3_value_int64(values[1])));
}

// Returns the index of the field named "Field" or "Table.Field", quoted or not, or -1.
int findField(const TableSchema& table, const std::u16string& item) {
  const std::u16string name = withoutSqlQuotes(item);
  if (const int whole = table.find(name); whole >= 0) return whole;
  const size_t point = name.rfind(u'.');
  const std::u16string_view qualifier = std::u16string_view(name).substr(0, point == name.npos ? 0 : point);
  const bool isOurs = qualifier.empty() || FoldCaseEqual()(qualifier.substr(qualifier.rfind(u'.') + 1), table.name);
  return isOurs ? table.find(std::u16string_view(name).substr(point + 1)) : -1;
}

// Returns the postfix clause without ORDER BY OBJECTID. Any other order is kept.
std::u16string_view withoutIdOrder(const TableSchema& table, std::u16string_view postfix) {
  SqlTokenizer tokenizer(postfix);
  if (table.key < 0 || !tokenizer.next().isWord(u"ORDER") || !tokenizer.next().isWord(u"BY")) return postfix;
  std::u16string field(tokenizer.next().text);
  SqlToken token = tokenizer.next();
  for (; token.isSymbol(u'.'); token = tokenizer.next()) (field += u'.') += tokenizer.next().text;
  if (findField(table, field) != table.key) return postfix;
  if (token.isWord(u"ASC")) token = tokenizer.next();
  if (token.kind == SqlToken::End) return {};
  return token.isWord(u"LIMIT") ? postfix.substr(token.text.data() - postfix.data()) : postfix;
}

// Reads the rest of a clause if it is a list like (1, -2). Returns nullopt for anything else.
std::optional<std::vector<int64_t>> readNumberList(SqlTokenizer& tokens) {
  std::vector<int64_t> numbers;
  SqlToken separator = tokens.next();
  if (!separator.isSymbol(u'(')) return std::nullopt;
  while (!separator.isSymbol(u')')) {
    SqlToken digits = tokens.next();
    const bool isNegative = digits.isSymbol(u'-');
    if (isNegative) digits = tokens.next();
    int64_t number = 0;
    if (digits.kind != SqlToken::Number || failed(readValue(toUtf8(digits.text), number))) return std::nullopt;
    numbers.push_back(isNegative ? -number : number);
    separator = tokens.next();
    if (!separator.isSymbol(u',') && !separator.isSymbol(u')')) return std::nullopt;
  }
  if (tokens.next().kind != SqlToken::End) return std::nullopt;
  return numbers;
}

}  // namespace

SqlClause postfixClause(std::u16string_view text) {
  SqlClause clause(text);
  SqlTokenizer tokenizer(text);
  if (const SqlToken first = SqlTokenizer(text).next();
      !first.isWord(u"ORDER") && !first.isWord(u"GROUP") && !first.isWord(u"LIMIT"))
    throw Failure(error::InvalidSql, u"It must begin with ORDER, GROUP or LIMIT: " + std::u16string(text));
  int depth = 0;
  for (SqlToken token = tokenizer.next(); token.kind != SqlToken::End; token = tokenizer.next()) {
    depth += token.text == u"(" ? 1 : token.text == u")" ? -1 : 0;
    if (depth == 0 && (token.isWord(u"UNION") || token.isWord(u"INTERSECT") || token.isWord(u"EXCEPT")))
      throw Failure(error::InvalidSql, std::u16string(text));
  }
  return clause;
}

bool isDistinctPrefix(std::u16string_view text) {
  SqlTokenizer tokenizer(text);
  const SqlToken word = tokenizer.next();
  if (tokenizer.next().kind == SqlToken::End) {
    if (word.kind == SqlToken::End || word.isWord(u"ALL")) return false;
    if (word.isWord(u"DISTINCT")) return true;
  }
  throw Failure(error::InvalidSql, std::u16string(text));
}

TableQuery::TableQuery(const TableSchema& table, IQueryFilter* filter, Connection& connection)
    : connection_(connection), table_(table.sqlName) {
  readFields(table, filter);
  if (filter) readFilter(table, filter);
  locateId(table);
}

TableQuery::TableQuery(const QuerySchema& result, IQueryFilter* filter, Connection& connection)
    : connection_(connection), result_(&result), table_(result.sqlName), timeLimit_(result.timeLimit) {
  if (!result.condition.empty()) addCondition(result.condition);
  readFields(result, filter);
  if (filter) readFilter(result, filter);
}

TableQuery::TableQuery(const QuerySchema& result, std::vector<int64_t> ids, Connection& connection)
    : TableQuery(result, nullptr, connection) {
  ids_ = std::move(ids);
  table_ = fmt::format("vorn_ids(?{}) CROSS JOIN {}", int{kIds}, table_);
  addCondition(objectId() + " = vorn$id");
}

int TableQuery::requireField(const TableSchema& table, const std::u16string& name) const {
  const int field = result_ ? result_->resolve(name) : findField(table, name);
  if (field < 0) throw Failure(error::ColumnNotFound, name);
  return field;
}

std::string TableQuery::column(const TableSchema& table, int field) const {
  return result_ ? table.fields[field].sqlName : table_ + '.' + table.fields[field].sqlName;
}

std::string TableQuery::objectId() const {
  if (!result_) return table_ + '.' + kRowId;
  const int field = result_->key >= 0 ? result_->key : result_->idField;
  if (field < 0) throw Failure(error::NoOidField);
  return column(*result_, field);
}

SqlClause TableQuery::clauseOf(std::u16string_view text) const {
  if (!result_) return SqlClause(text);
  return SqlClause(text, [&](std::u16string_view name) { return result_->resolve(name) >= 0; });
}

// Replaces the names of fields by their SQL, because SQLite ignores the case of ASCII letters only. Other names may
// still be columns of a query's tables. The names of a table's rowid are qualified, because SQLite recognizes them
// alone only if there is no other table.
std::string TableQuery::print(const TableSchema& table, const SqlClause& clause) const {
  return toUtf8(withFileFunctions(clause.print([&](size_t index) -> std::u16string {
    const std::u16string& name = clause.columns()[index];
    const int field = result_ ? result_->resolve(name) : findField(table, name);
    if (field >= 0) return toUtf16(column(table, field));
    const auto isName = [&](std::u16string_view other) { return FoldCaseEqual()(name, other); };
    const bool isRowId = !result_ && std::ranges::any_of(std::array{u"rowid", u"oid", u"_rowid_"}, isName);
    return isRowId ? toUtf16(objectId()) : std::u16string();
  })));
}

void TableQuery::readFilter(const TableSchema& table, IQueryFilter* filter) {
  const BString clause = ask(*filter, &IQueryFilter::get_WhereClause);
  const bool hasClause = !isBlankClause(clause.view());
  readIds(table, filter);
  if (const auto skipping = result_ ? nullptr : query<ISkippedIds>(filter))
    skippedIds_ = ask(*skipping, &ISkippedIds::get_SkippedIDs);
  if (const int32_t limit = timeLimitOf(filter)) timeLimit_ = limit;
  const size_t before = rest_.size();
  if (hasClause && !readComparison(table, clause.view())) addCondition(print(table, clauseOf(clause.view())));
  if (const auto spatial = query<ISpatialFilter>(filter)) readShape(table, spatial.get(), hasClause);
  const auto definition = query<IQueryFilterDefinition>(filter);
  const BString end = definition ? ask(*definition, &IQueryFilterDefinition::get_PostfixClause) : BString();
  std::u16string_view postfix = end.view();
  if (const auto more = query<IQueryFilterDefinition2>(filter))
    distinct_ = isDistinctPrefix(ask(*more, &IQueryFilterDefinition2::get_PrefixClause).view());
  const auto paged = query<IQueryFilterDefinition3>(filter);
  if (paged) check(paged->GetOffsetAndLimit(&offset_, &limit_));
  offset_ = std::max(offset_, 0);
  limit_ = std::max(limit_, -1);
  if (idSet_ || !spatialIndex_.empty()) {
    // Pages are ordered by ObjectID anyway, and with that clause, the first one would take the whole window.
    const std::u16string_view unordered = withoutIdOrder(table, postfix);
    if (!result_ && table.hasRowNumbers && !distinct_ && isPageWithoutOrder(unordered)) postfix = unordered;
    addCandidates(table, rest_.size() > before, postfix);
  }
  if (spatialTest_) addCondition(fmt::format("vorn_passes(?{}, {})", int{kTest}, column(table, table.shape)));
  if (definition) readDefinition(table, definition.get(), postfix);
  if (table.shape >= 0)
    check(filter->get_OutputSpatialReference(BString(table.fields[table.shape].name), output_.out()));
  if (const auto timed = query<IQueryFilter3>(filter))
    if (const auto offset = ask(*timed, &IQueryFilter3::get_OutputTimeOffset))
      outputTimeOffset_ = ask(*offset, &ITimeOffset::get_OffsetMinutes);
}

// Binds the values of clauses like Name = 'Oak' and ParkID IN (1, 2), so that searches for other values find the
// statement in the connection's cache. Preparing it again would take longer than finding a few rows. Returns false for
// any other clause.
bool TableQuery::readComparison(const TableSchema& table, std::u16string_view clause) {
  SqlTokenizer tokenizer(clause);
  const SqlToken name = tokenizer.next(), comparison = tokenizer.next();
  const int field = result_ || name.kind != SqlToken::Word ? -1 : table.find(name.text);
  if (field < 0) return false;
  if (comparison.isWord(u"IN")) {
    auto numbers = readNumberList(tokenizer);
    if (!numbers) return false;
    comparedNumbers_ = *std::move(numbers);
    // The plus sign removes the column's type, so that the numbers compare like literals.
    addCondition(fmt::format("{} IN (SELECT +vorn$id FROM vorn_ids(?{}))", column(table, field), int{kNumbers}));
    return true;
  }
  const SqlToken text = tokenizer.next();
  if (comparison.text != u"=" || text.kind != SqlToken::Text || tokenizer.next().kind != SqlToken::End) return false;
  const std::u16string_view value = text.text.substr(1, text.text.size() - 2);
  if (value.find(u'\'') != value.npos || value.find(u'\0') != value.npos) return false;
  comparedText_ = toUtf8(value);
  addCondition(fmt::format("{} = ?{}", column(table, field), int{kText}));
  return true;
}

void TableQuery::addField(const TableSchema& table, int field) {
  if (field < 0 || std::ranges::find(fields_, field) != fields_.end()) return;
  if (!fields_.empty()) fieldColumns_ += ", ";
  fieldColumns_ += column(table, field);
  fields_.push_back(field);
}
void TableQuery::addFieldsForEditing(const TableSchema& table) {
  if (distinct_) return;
  addField(table, table.key);
  if (std::ranges::count(fields_, table.shape))
    for (const int measure : {table.length, table.area}) addField(table, measure);
  locateId(table);
}
void TableQuery::narrow(const TableSchema& table, const std::vector<std::u16string>& names) {
  if (names.empty()) return;
  fieldColumns_.clear();
  for (const int field : std::exchange(fields_, {}))
    if (std::ranges::find(names, table.fields[field].name) != names.end()) addField(table, field);
  if (fields_.empty()) throw Failure(error::ColumnNotFound, u"The table's query definition excludes these fields.");
  locateId(table);
}
void TableQuery::locateId(const TableSchema& table) {
  const auto key = std::ranges::find(fields_, table.key);
  const bool areRows = table.hasRowNumbers && (!distinct_ || key != fields_.end());
  idColumn_ = !areRows ? -1 : static_cast<int>(key - fields_.begin());
}

void TableQuery::readFields(const TableSchema& table, IQueryFilter* filter) {
  BString list;
  if (filter) check(filter->get_SubFields(list.out()));
  std::optional<FieldSelection>& last = (list.empty() ? table.wholeSelection : table.lastSelection).value;
  if (!result_ && last && last->list == list.view()) {
    fields_ = last->fields;
    fieldColumns_ = last->columns;
    return;
  }
  const std::vector<std::u16string> items = splitSqlList(list.view());
  const std::u16string_view name = result_ ? std::u16string_view() : table.name;
  const auto isAll = [&](const std::u16string& item) { return isAllFields(item, name); };
  if (items.empty() || std::ranges::any_of(items, isAll))
    for (size_t i = 0; i < table.fields.size(); ++i) addField(table, static_cast<int>(i));
  else
    for (const std::u16string& item : items) addField(table, requireField(table, item));
  if (!result_) last = {.list = list.str(), .fields = fields_, .columns = fieldColumns_};
}

void TableQuery::addCondition(std::string_view condition) {
  rest_ += rest_.empty() ? " WHERE (" : " AND (";
  rest_ += condition;
  rest_ += ')';
}

void TableQuery::readIds(const TableSchema& table, IQueryFilter* filter) {
  const auto holder = query<IQueryFilterFIDSet>(filter);
  Ref<IFIDSet> set;
  if (holder) check(holder->get_FIDSet(set.out()));
  if (!set) return;
  if (!result_ && !table.hasRowNumbers) throw Failure(error::NoOidField, table.name);
  int64_t first = 0, second = 0;
  const Ref<IEnumIDs> ids = ask(*set, &IFIDSet::get_IDs);
  hasOneId_ = fetched(ids->Next(&first)) && !fetched(ids->Next(&second));
  if (hasOneId_) {  // finding one row through a set takes several times as long
    ids_ = {first};
    addCondition(fmt::format("{} = ?{}", objectId(), int{kIds}));
    return;
  }
  idCount_ = ask(*set, &IFIDSet::Count);
  idSet_ = selections::copyOfIdSet(*set);  // the set may change while the rows are read
}

bool TableQuery::isPageWithoutOrder(std::u16string_view postfix) const {
  return isBlankClause(postfix) ? isPaged() : SqlTokenizer(postfix).next().isWord(u"LIMIT");
}

// Adds the condition that a row is in the filter's id set or window; see CandidateIds. For a page of those trees in a
// window that are higher than 5, the statement is:
//
//   SELECT ... FROM vorn_ids(?1, 2), Trees
//   WHERE (Trees.Height > 5) AND (Trees._rowid_ = vorn$id) AND ... ORDER BY vorn$id LIMIT ?3 OFFSET ?4
//
// SQLite steps through the ids, so that the first rows cost no more than the others. If Height has an index, SQLite may
// find the trees by that and test them against the ids instead, whichever takes less time. The pages of a table, and
// those of a query that steps through a set, are ordered by the ids, so that they fit together either way.
//
// If the filter has another order, SQLite gets a list of ids, or it would have to sort the rows even if that order is
// by ObjectID. With other conditions, a subquery finds the ids. Without them, the statement is:
//
//   SELECT ... FROM Trees WHERE (Trees._rowid_ IN (SELECT vorn$id FROM vorn_ids(?1, 2))) AND ... ORDER BY Trees.Height
//
// In a join, SQLite might look up all ids for each row of another table. So it steps through them only if there are no
// other conditions. Otherwise it tests the rows that it finds by these: the plus sign rules out looking up the ids.
void TableQuery::addCandidates(const TableSchema& table, bool hasConditions, std::u16string_view postfix) {
  const bool isPage = isPageWithoutOrder(postfix), isOrdered = !isPage && !isBlankClause(postfix);
  const bool hasWindow = !spatialIndex_.empty();
  const uint64_t size = !hasWindow ? std::bit_ceil(static_cast<uint64_t>(std::max<int64_t>(idCount_, 1)))
                        : result_  ? kIdsInJoinedWindow
                                   : kIdsInWindow;
  const std::string id = result_ && !idSet_ ? result_->shapeRowId : objectId();
  const std::string ids = fmt::format("vorn_ids(?{}, {})", int{kIds}, size);
  const bool isJoin = result_ && idSet_ && result_->key < 0;
  if (isJoin && hasConditions && !hasWindow) {
    addCondition(fmt::format("+{} IN (SELECT vorn$id FROM {})", id, ids));
  } else if (isJoin || ((result_ || table.hasRowNumbers) && !isOrdered)) {
    if (result_)
      table_ += ", " + ids;  // at the end, because a RIGHT JOIN also returns rows that match nothing before it
    else
      before_ = ids + (hasConditions || hasWindow ? ", " : " CROSS JOIN ");
    addCondition(id + " = vorn$id");
    // Without other conditions, a join could start with any of its tables.
    isOrderedById_ = !isOrdered && (isPage || (isJoin && !hasConditions && !hasWindow));
  } else if (hasConditions && !(result_ && hasWindow)) {
    // Without the second SELECT, SQLite would count the depth of the conditions twice, and refuse long ones.
    rest_ = fmt::format(" WHERE {0} IN (SELECT * FROM (SELECT {0} FROM {1}, {2}{3} AND {0} = vorn$id))", id, table_,
                        ids, rest_);
  } else {
    addCondition(fmt::format("{} IN (SELECT vorn$id FROM {})", id, ids));
  }
}

// The spatial index preselects the candidates, unless the filter names only a few ids or asks to search by its where
// clause first.
void TableQuery::readShape(const TableSchema& table, ISpatialFilter* filter, bool hasClause) {
  spatialTest_ = spatialTestOf(filter, table.reference.get());
  if (!spatialTest_) return;
  const BString name = ask(*filter, &ISpatialFilter::get_GeometryField);
  if (table.shape < 0) throw Failure(error::ColumnNotFound, u"A spatial filter needs a shape field.");
  if (!name.empty() && requireField(table, name.str()) != table.shape) throw Failure(error::ColumnNotFound, name.str());

  const vornSearchOrder order = ask(*filter, &ISpatialFilter::get_SearchOrder);
  const bool isBounded = spatialTest_->QuerySearchBounds(&bounds_) == S_OK;
  bounds_ = widenedForIndex(bounds_);
  const int32_t classId = result_ ? result_->shapeClassId : table.id;
  const bool hasFewIds = hasOneId_ || (idSet_ && idCount_ <= kFewIds);
  if (!isBounded || classId < 0 || hasFewIds || (hasClause && order == vornSearchOrderAttribute)) return;
  spatialIndex_ = spatialIndexName(classId);
}

// Adds a condition for each filter definition. Only XML definitions are supported.
void TableQuery::readConditions(const TableSchema& table, IFilterDefs& definitions) {
  int32_t count = 0;
  check(definitions.get_Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IFilterDef> definition;
    check(definitions.get_Element(i, definition.out()));
    const auto xml = query<IXMLFilterDef>(definition);
    // Ignoring a definition would return rows that the caller meant to exclude.
    if (!xml) throw Failure(error::NotSupported, u"The workspace supports only XML filter definitions.");
    BString name, expression;
    check(xml->get_FieldName(name.out()));
    check(xml->get_Expression(expression.out()));
    addCondition(fmt::format("vorn_xpath({}, {})", column(table, requireField(table, name.str())),
                             toUtf8(sqlText(expression.view()))));
  }
}

void TableQuery::readDefinition(const TableSchema& table, IQueryFilterDefinition* definition,
                                std::u16string_view postfix) {
  Ref<IFilterDefs> definitions;
  check(definition->get_FilterDefs(definitions.out()));
  if (definitions) readConditions(table, *definitions);

  std::string end;
  if (isOrderedById_ && (!result_ || idSet_)) end = " ORDER BY vorn$id";
  // Otherwise the first rows of a table would depend on the call: SQLite reads only an index if that has all columns
  // that the call needs. With conditions, this order could take a scan of the whole table.
  if (rest_.empty() && !result_ && table.hasRowNumbers && !distinct_ && isPageWithoutOrder(postfix))
    end = " ORDER BY " + objectId();
  if (!isBlankClause(postfix)) end += ' ' + print(table, postfixClause(postfix));
  if (isPaged()) end += fmt::format(" LIMIT ?{} OFFSET ?{}", int{kLimit}, int{kOffset});
  const bool hasCandidates = idSet_ || !spatialIndex_.empty();  // CandidateIds leaves out the skipped ids itself
  onlySkips_ = skippedIds_ && rest_.empty() && end.empty();
  if (skippedIds_ && !hasCandidates) addCondition(fmt::format("NOT vorn_skips(?{}, {})", int{kSkippedIds}, objectId()));
  rest_ += end;
}

bool TableQuery::testsEachRowAlone() const {
  if (!spatialIndex_.empty()) return false;
  const std::u16string sql = toUtf16(rest_);
  SqlTokenizer tokenizer(sql);
  for (SqlToken token = tokenizer.next(); token.kind != SqlToken::End; token = tokenizer.next()) {
    if (token.isWord(u"GROUP") || token.isWord(u"LIMIT")) return false;
    // Only a list of numbers begins like this; see readComparison.
    if (token.isWord(u"SELECT") && !(tokenizer.next().isSymbol(u'+') && tokenizer.next().text == u"vorn$id"))
      return false;
  }
  return true;
}

std::string TableQuery::from(std::string_view columns) const {
  return fmt::format("SELECT {} FROM {}{}{}", columns, before_, table_, rest_);
}
std::string TableQuery::columns() const {
  const bool hasId = idColumn_ < std::ssize(fields_);
  return hasId ? fieldColumns_ : fmt::format("{}, {}.{}", fieldColumns_, table_, kRowId);
}
std::string TableQuery::select() const { return from((distinct_ ? "DISTINCT " : "") + columns()); }
std::string TableQuery::selectIds() const { return from(fmt::format("{}.{}", table_, kRowId)); }
std::string TableQuery::selectWholeTable() const { return fmt::format("SELECT {} FROM {}", columns(), table_); }
int64_t TableQuery::count() const {
  const std::string sql =
      isWholeTable() && !distinct_ ? from("count(*)") : fmt::format("SELECT count(*) FROM ({})", select());
  Statement counting = result_ ? connection_.prepareForeign(sql) : connection_.prepare(sql);
  bind(counting, false);  // the number does not depend on the order
  return counting.number();
}

CandidateSources TableQuery::candidateSources(bool needsOrder, bool isForWriting) const {
  CandidateSources sources{.set = idSet_, .skipped = skippedIds_, .isForWriting = isForWriting && needsOrder};
  if (spatialIndex_.empty()) return sources;
  sources.window = connection_.prepare(fmt::format(
      "SELECT vorn$id FROM {} WHERE vorn$x1 >= ? AND vorn$x0 <= ? AND vorn$y1 >= ? AND vorn$y0 <= ?", spatialIndex_));
  sources.window.bind(1, bounds_.XMin);
  sources.window.bind(2, bounds_.XMax);
  sources.window.bind(3, bounds_.YMin);
  sources.window.bind(4, bounds_.YMax);
  // The R-tree has this table to find the node of a rowid.
  if (needsOrder && !idSet_)
    sources.all = connection_.prepare(fmt::format("SELECT rowid FROM {}_rowid", spatialIndex_));
  return sources;
}

void TableQuery::bind(Statement& statement, bool needsOrder) const {
  statement.limitTime(timeLimit_);
  // Binding a parameter that the statement does not use has no effect.
  idList_ = ids_;
  if (hasOneId_) {
    statement.bind(kIds, ids_.front());
  } else if (idSet_ || !spatialIndex_.empty()) {
    candidates_ = CandidateIds(candidateSources(needsOrder, !statement.isReadOnly()));
    bindIds(statement, kIds, candidates_);
  } else {
    bindIds(statement, kIds, idList_);
  }
  statement.bindPointer(kTest, spatialTest_.get(), kTestPointer);
  statement.bindPointer(kSkippedIds, const_cast<IdSet*>(skippedIds_.get()), kSkippedPointer);
  statement.bind(kLimit, limit_);
  statement.bind(kOffset, offset_);
  if (comparedText_) statement.bindText(kText, *comparedText_);
  comparedNumberList_ = comparedNumbers_;
  bindIds(statement, kNumbers, comparedNumberList_);
}

void registerSearchFunctions(sqlite3* database) {
  registerIdLists(database);
  registerXmlConditions(database);
  if (sqlite3_create_function_v2(database, "vorn_passes", 2, SQLITE_UTF8 | SQLITE_DIRECTONLY, nullptr, passes, nullptr,
                                 nullptr, nullptr) ||
      sqlite3_create_function_v2(database, "vorn_skips", 2, SQLITE_UTF8 | SQLITE_DIRECTONLY, nullptr, skips, nullptr,
                                 nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

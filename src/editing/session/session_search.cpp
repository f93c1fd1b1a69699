#include "editing/session/session_search.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <span>

#include <vorn/errors.h>
#include <vorn/time_values.h>

#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/sql/sql_values.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// Comparing more ids than this with the records would take longer than many a search.
constexpr int64_t kFewIds = 1000;

int64_t limitNumber(const SqlToken& token) {
  int64_t number = 0;
  const std::string digits = toUtf8(token.text);
  const auto [end, problem] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (token.kind != SqlToken::Number || problem != std::errc() || end != digits.data() + digits.size())
    throw Failure(error::NotSupported, u"An edit session needs plain numbers after LIMIT and OFFSET.");
  return number;
}

// Returns where the LIMIT of a postfix clause begins, or the clause's end.
size_t startOfLimit(std::u16string_view postfix) {
  const std::vector<SqlToken> tokens = tokensInSql(postfix);
  size_t at = 0;
  for (int depth = 0; tokens[at].kind != SqlToken::End && (depth || !tokens[at].isWord(u"LIMIT")); ++at)
    depth += tokens[at].isSymbol(u'(') - tokens[at].isSymbol(u')');
  return tokens[at].text.data() - postfix.data();
}

// Moves a LIMIT at the end of the postfix clause to `search`.
std::u16string takeLimit(const std::u16string& postfix, SessionSearch& search) {
  if (tokensInSql(postfix)[0].isWord(u"GROUP"))
    throw Failure(error::NotSupported, u"The rows of a table with pending edits cannot be grouped.");
  const size_t start = startOfLimit(postfix);
  SqlTokenizer tokenizer(std::u16string_view(postfix).substr(start));
  if (tokenizer.next().kind == SqlToken::End) return postfix;
  search.limit = limitNumber(tokenizer.next());
  SqlToken token = tokenizer.next();
  if (token.isWord(u"OFFSET")) {
    search.offset = limitNumber(tokenizer.next());
  } else if (token.text == u",") {
    search.offset = std::exchange(search.limit, limitNumber(tokenizer.next()));
  } else if (token.kind != SqlToken::End) {
    throw Failure(error::InvalidSql, postfix);
  }
  return postfix.substr(0, start);
}

// Moves the filter's offset and limit to `search`.
void takeLimits(IQueryFilter& filter, ITable& table, SessionSearch& search) {
  const auto limits = query<IQueryFilterDefinition3>(&filter);
  if (limits) {
    int32_t offset = 0, limit = 0;
    check(limits->GetOffsetAndLimit(&offset, &limit));
    search.offset = std::max(offset, 0);
    search.limit = std::max(limit, -1);
  }
  if (const auto definition = query<IQueryFilterDefinition>(&filter)) {
    const BString postfix = ask(*definition, &IQueryFilterDefinition::get_PostfixClause);
    check(definition->put_PostfixClause(BString(takeLimit(postfix.str(), search))));
  }
  if (limits) check(limits->SetOffsetAndLimit(-1, search.offset || search.limit >= 0 ? limitOfPagedSearch(table) : -1));
}

// Returns the terms of ORDER BY Species, Height DESC, and none for any other clause.
std::vector<std::u16string> orderTerms(std::u16string_view clause) {
  const std::vector<SqlToken> tokens = tokensInSql(clause);
  if (!tokens[0].isWord(u"ORDER")) return {};
  const std::u16string_view by = tokens[1].text;
  return splitSqlList(clause.substr(by.data() + by.size() - clause.data()));
}

// Returns the column with which a term begins, or an empty string for an expression.
std::u16string columnOfTerm(const std::u16string& term) {
  const SqlClause clause(term);
  return clause.columns().empty() || !term.starts_with(clause.columns()[0]) ? u"" : clause.columns()[0];
}

// Adds the ObjectID to an order, so that rows with equal values keep their places while others are edited. It gets the
// direction of the last term, because SQLite can read that order from an index of the last field. A page without an
// order is ordered by ObjectID.
void orderById(IQueryFilter& filter, const EditedTable& table) {
  const auto definition = query<IQueryFilterDefinition>(&filter);
  if (!definition) return;
  int32_t offset = 0, limit = -1;
  if (const auto paged = query<IQueryFilterDefinition3>(&filter)) check(paged->GetOffsetAndLimit(&offset, &limit));
  const std::u16string clause = ask(*definition, &IQueryFilterDefinition::get_PostfixClause).str();
  const size_t end = startOfLimit(clause);
  std::u16string order = clause.substr(0, end);
  bool isDescending = false;
  if (const std::vector<std::u16string> terms = orderTerms(order); !terms.empty()) {
    if (findColumn(*table.fields, columnOfTerm(terms.back())) == table.oidField) return;
    for (const SqlToken& token : tokensInSql(terms.back())) isDescending |= token.isWord(u"DESC");
    order += u", ";
  } else if (isBlankClause(order) && (offset > 0 || limit >= 0 || end < clause.size())) {
    order = u"ORDER BY ";
  } else {
    return;
  }
  order += columnInClause(table.table, table.oidName.view()) + (isDescending ? u" DESC " : u" ");
  check(definition->put_PostfixClause(BString(order + clause.substr(end))));
}

// Returns the fields of a DISTINCT search. Returns none for any other one, and for all fields, since ids are distinct.
std::vector<int32_t> distinctFieldsOf(IQueryFilter& filter, const EditedTable& table) {
  if (!isDistinct(filter)) return {};
  std::vector<int32_t> fields;
  for (const std::u16string& item : splitSqlList(ask(filter, &IQueryFilter::get_SubFields).view())) {
    if (isAllFields(item)) return {};
    fields.push_back(findColumn(*table.fields, item));
    if (fields.back() < 0) throw Failure(error::ColumnNotFound, item);
  }
  return fields;
}

int compareValues(const SqlValue& a, const SqlValue& b, bool ignoresCase) {
  const auto *textA = std::get_if<std::string>(&a), *textB = std::get_if<std::string>(&b);
  if (ignoresCase && textA && textB) return MerivalUtil::CompareFoldCase(toUtf16(*textA), toUtf16(*textB));
  return a < b ? -1 : a > b;
}

}  // namespace

IdSet idsAmong(const IdSet& ids, IFIDSet& among) {
  IdSet found;
  if (ids.count() > ask(among, &IFIDSet::Count)) {
    for (const int64_t id : selections::readIds(among))
      if (ids.contains(id)) found.add(id);
    return found;
  }
  int64_t id = 0;
  for (IdWalk walk; walk.next(ids, id);) {
    VARIANT_BOOL isAmong = VARIANT_FALSE;
    check(among.Find(id, &isAmong));
    if (isAmong) found.add(id);
  }
  return found;
}

SqlValue sqlValueOf(const VARIANT& value) {
  if (const auto whole = wholeNumberOf(value)) return *whole;
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return {};
    case VT_R4:
      return double{value.fltVal};
    case VT_R8:
      return value.dblVal;
    case VT_DATE:
      return sqlDate(value.date);
    case VT_BSTR:
      return toUtf8(view(value.bstrVal));
  }
  const auto timestamp = objectIn<ITimestampOffset>(value);
  if (!timestamp)
    throw Failure(error::NotSupported, u"A DISTINCT search of a table with pending edits cannot return objects.");
  return toUtf8(ask(*timestamp, &ITimestampOffset::get_Text).view());
}

SessionSearch::SessionSearch(PendingEdits& edits, IQueryFilter* given, int32_t which)
    : filter(selections::copyOfFilter(given)) {
  const EditedTable& table = edits.table();
  selections::refuseSubqueriesOnEdits(*filter, [&](const auto& name) { return edits.delta().isEdited(name); });
  distinctFields = distinctFieldsOf(*filter, table);
  if (distinctFields.empty()) {
    check(filter->AddField(table.oidName));  // the rows may get records later
    orderById(*filter, table);
  }
  const bool readsStored = which != vornEditSearchTouched && which != vornEditSearchInserted;
  if (readsStored) storedFilter = filter;
  if (!edits.delta().open()) return;

  const auto ids = query<IQueryFilterFIDSet>(filter);
  const Ref<IFIDSet> wanted = ids ? ask(*ids, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
  const bool onlyInserts = which == vornEditSearchInserted;
  recordedIds = onlyInserts ? std::make_shared<const IdSet>(edits.delta().findIds(kIsNewRecord)) : edits.recorded();
  const bool hasManyIds =
      wanted && recordedIds->count() > kFewIds && ask(*wanted, &IFIDSet::Count) > kFewIds && canSkip(table);
  if (wanted && !hasManyIds) recordedIds = std::make_shared<const IdSet>(idsAmong(*recordedIds, *wanted));
  if (!recordedIds->count() && which != vornEditSearchUntouched) return;
  takeLimits(*filter, table.table, *this);
  if (which == vornEditSearchAll) readOrder(table);
  // The client may change its set before the records are searched.
  if (wanted) check(ids->putref_FIDSet((hasManyIds ? selections::copyOfIdSet(*wanted) : fidSetOf(*recordedIds)).get()));
  if (which != vornEditSearchUntouched)
    recordFilter = edits.delta().filterFor(filter.get(), onlyInserts ? kIsShownInsert : kIsShownRecord);
  if (readsStored) excludeRecorded(table, hasManyIds ? nullptr : wanted.get());
  if (storedFilter && !order.empty() && (offset || limit >= 0)) limitStored(table);
}

void SessionSearch::readOrder(const EditedTable& table) {
  const auto definition = query<IQueryFilterDefinition>(filter);
  if (!definition) return;
  for (const std::u16string& term : orderTerms(ask(*definition, &IQueryFilterDefinition::get_PostfixClause).view()))
    order.push_back(readOrderTerm(term, table));
}

// Throws NotSupported for an order that comesFirst does not have.
SessionSearch::OrderField SessionSearch::readOrderTerm(const std::u16string& term, const EditedTable& table) const {
  if (const std::u16string column = columnOfTerm(term); !column.empty()) {
    const int32_t field = findColumn(*table.fields, column);
    if (field < 0) throw Failure(error::ColumnNotFound, column);
    const vornFieldType type = ask(*fieldAt(*table.fields, field), &IField::get_Type);
    const std::string_view sqlType = sqlColumnType(type);
    const bool isConverted = type == vornFieldTypeTimestampOffset && selections::FilterUse(*filter).shiftsTimes;
    const bool isFetched = distinctFields.empty() || std::ranges::count(distinctFields, field);

    const std::vector<SqlToken> tokens = tokensInSql(std::u16string_view(term).substr(column.size()));
    const bool collates = tokens[0].isWord(u"COLLATE") && !sqlCollation(tokens[1]).empty();
    const std::span<const SqlToken> rest = std::span(tokens).subspan(collates ? 2 : 0);
    const bool isDescending = rest[0].isWord(u"DESC");
    const bool isPlain = rest.size() == 1 || (rest.size() == 2 && (isDescending || rest[0].isWord(u"ASC")));
    if (isPlain && !isConverted && isFetched && sqlType != "BLOB") {
      check(filter->AddField(BString(column)));
      return {.field = field,
              .isDescending = isDescending,
              .isText = sqlType.starts_with("TEXT"),
              .ignoresCase = collates ? tokens[1].isWord(u"NOCASE") : sqlType.ends_with("NOCASE")};
    }
  }
  throw Failure(error::NotSupported,
                u"The rows of a table with pending edits cannot be ordered by " + term +
                    u", but only by fields with numbers, strings or dates, and by timestamps that are not converted. A "
                    u"DISTINCT search must also return these fields.");
}

bool SessionSearch::comesFirst(IRow& record, IRow& stored) const {
  for (const OrderField& each : order) {
    const SqlValue ofRecord = sqlValueOf(valueAt(record, each.field)),
                   ofStored = sqlValueOf(valueAt(stored, each.field));
    if (const int compared = compareValues(ofRecord, ofStored, each.ignoresCase))
      return (compared < 0) != each.isDescending;
  }
  return false;
}

// Whether the rows can be skipped while they are read. That is impossible if the results have no ids, or if reading a
// row makes the table share an object with its stored values.
bool SessionSearch::canSkip(const EditedTable& table) const {
  return distinctFields.empty() && !query<IRowPoolOwner>(&table.table);
}

void SessionSearch::excludeRecorded(const EditedTable& table, IFIDSet* wanted) {
  storedFilter = selections::copyOfFilter(filter.get());
  if (wanted) {
    Ref<IFIDSet> rest;
    check(queryOrThrow<IFIDSetOperator>(Ref(wanted))->Difference(fidSetOf(*recordedIds).get(), rest.out()));
    check(queryOrThrow<IQueryFilterFIDSet>(storedFilter)->putref_FIDSet(rest.get()));
    if (ask(*rest, &IFIDSet::Count) == 0) storedFilter = nullptr;
    return;
  }
  const auto skipping = takesSqliteClauses(table.table) ? query<ISkippedIds>(storedFilter) : nullptr;
  // Testing each row against an empty set would take time, too.
  if (skipping)
    check(skipping->put_SkippedIDs(recordedIds->count() ? recordedIds : nullptr));
  else if (canSkip(table))
    skippedIds = recordedIds;
  else
    excludeRecordedByClause(table);
}

void SessionSearch::excludeRecordedByClause(const EditedTable& table) {
  std::vector<int64_t> ids(recordedIds->count());
  if (!recordedIds->copyFrom(INT64_MIN, ids)) return;
  const BString clause = ask(*storedFilter, &IQueryFilter::get_WhereClause);
  const std::u16string isOther =
      columnInClause(table.table, table.oidName.view()) + toUtf16(fmt::format(" NOT IN ({})", fmt::join(ids, ",")));
  check(storedFilter->put_WhereClause(BString(bothClauses(clause.view(), isOther))));
}

// Limits the stored search to the rows that the page may need. Of the rows before the page, at least `offset` minus the
// number of records are stored ones, so SQLite can skip that many. Two kinds of searches must read them all the same:
// - Those ordered by text, which includes dates, in a table that was created with plain SQL. Its columns may have other
//   collations, and then pages fit together only if each is merged from the first row on.
// - DISTINCT ones, which leave out a record that is equal to a stored row.
void SessionSearch::limitStored(const EditedTable& table) {
  const auto paged = query<IQueryFilterDefinition3>(storedFilter);
  if (!paged || skippedIds->count() || !takesSqliteClauses(table.table)) return;
  const bool skipsInSql =
      distinctFields.empty() && (std::ranges::none_of(order, &OrderField::isText) || table.isRegistered());
  const int64_t skipped = skipsInSql ? std::clamp<int64_t>(offset - recordedIds->count(), 0, INT32_MAX) : 0;
  offset -= skipped;
  const bool hasEnd = limit >= 0 && limit < kLimitForOrderOfPages - offset;
  check(paged->SetOffsetAndLimit(static_cast<int32_t>(skipped),
                                 hasEnd ? static_cast<int32_t>(offset + limit) : kLimitForOrderOfPages));
}

}  // namespace vorn

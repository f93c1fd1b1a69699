#include "editing/session/session_search.h"

#include <fmt/format.h>

#include <charconv>

#include <vorn/errors.h>

#include "core/schema/column_lookup.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// Comparing more ids than this with the records would take longer than many a search.
constexpr int64_t kFewIds = 1000;
// Finding so many matching records takes no longer than reading a page.
constexpr int64_t kFewMatches = 50;
// Reading a row before the page takes as long as testing this many records.
constexpr int64_t kRecordsPerSkippedRow = 10;

int64_t limitNumber(const SqlToken& token) {
  int64_t number = 0;
  const std::string digits = toUtf8(token.text);
  const auto [end, problem] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (token.kind != SqlToken::Number || problem != std::errc() || end != digits.data() + digits.size())
    throw Failure(error::NotSupported, u"An edit session needs plain numbers after LIMIT and OFFSET.");
  return number;
}

// Moves a LIMIT at the end of the postfix clause to `search`.
std::u16string takeLimit(const std::u16string& postfix, SessionSearch& search) {
  SqlTokenizer tokenizer(postfix);
  int depth = 0;
  SqlToken token = tokenizer.next();
  for (; token.kind != SqlToken::End && (depth || !token.isWord(u"LIMIT")); token = tokenizer.next()) {
    if (!depth && token.isWord(u"GROUP"))
      throw Failure(error::NotSupported, u"The rows of a table with pending edits cannot be grouped.");
    depth += token.text == u"(" ? 1 : token.text == u")" ? -1 : 0;
  }
  if (token.kind == SqlToken::End) return postfix;
  const size_t start = token.text.data() - postfix.data();
  search.limit = limitNumber(tokenizer.next());
  token = tokenizer.next();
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

// For the rows that match only since they were edited. In this order, another edit does not move them to another page.
Ref<IQueryFilter> withIdOrder(IQueryFilter& filter, const EditedTable& table) {
  const Ref<IQueryFilter> copy = selections::copyOfFilter(&filter);
  if (const auto definition = query<IQueryFilterDefinition>(copy))
    check(definition->put_PostfixClause(BString(u"ORDER BY " + columnInClause(table.table, table.oidName.view()))));
  return copy;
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

SessionSearch::SessionSearch(PendingEdits& edits, IQueryFilter* given, int32_t which)
    : filter(selections::copyOfFilter(given)) {
  selections::refuseSubqueriesOnEdits(*filter, [&](const auto& table) { return edits.delta().isEdited(table); });
  distinctFields = distinctFieldsOf(*filter, edits.table());
  if (distinctFields.empty()) check(filter->AddField(edits.table().oidName));  // the rows may get records later
  const bool readsStored = which != vornEditSearchTouched && which != vornEditSearchInserted;
  if (readsStored) storedFilter = filter;
  if (!edits.delta().open()) return;

  const auto ids = query<IQueryFilterFIDSet>(filter);
  const Ref<IFIDSet> wanted = ids ? ask(*ids, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
  const bool onlyInserts = which == vornEditSearchInserted;
  recordedIds = onlyInserts ? std::make_shared<const IdSet>(edits.delta().findIds(kIsNewRecord)) : edits.recorded();
  const bool hasManyIds =
      wanted && recordedIds->count() > kFewIds && ask(*wanted, &IFIDSet::Count) > kFewIds && canSkip(edits.table());
  if (wanted && !hasManyIds) recordedIds = std::make_shared<const IdSet>(idsAmong(*recordedIds, *wanted));
  if (!recordedIds->count() && which != vornEditSearchUntouched) return;
  takeLimits(*filter, edits.table().table, *this);
  // The client may change its set before the records are searched.
  if (wanted) check(ids->putref_FIDSet((hasManyIds ? selections::copyOfIdSet(*wanted) : fidSetOf(*recordedIds)).get()));
  keepsPlaces = which == vornEditSearchAll && (offset || limit >= 0) && canSkip(edits.table());
  if (which != vornEditSearchUntouched)
    recordFilter = edits.delta().filterFor((keepsPlaces ? withIdOrder(*filter, edits.table()) : filter).get(),
                                           onlyInserts ? kIsShownInsert : kIsShownRecord);
  if (readsStored) excludeRecorded(edits.table(), hasManyIds ? nullptr : wanted.get());
}

// Whether the rows can be skipped while they are read. That is impossible if the results have no ids, or if reading a
// row makes the table share an object with its stored values.
bool SessionSearch::canSkip(const EditedTable& table) const {
  return distinctFields.empty() && !query<IRowPoolOwner>(&table.table);
}

void SessionSearch::excludeRecorded(const EditedTable& table, IFIDSet* wanted) {
  storedFilter = selections::copyOfFilter(filter.get());
  if (wanted && !keepsPlaces) {
    Ref<IFIDSet> rest;
    check(queryOrThrow<IFIDSetOperator>(Ref(wanted))->Difference(fidSetOf(*recordedIds).get(), rest.out()));
    check(queryOrThrow<IQueryFilterFIDSet>(storedFilter)->putref_FIDSet(rest.get()));
    if (ask(*rest, &IFIDSet::Count) == 0) storedFilter = nullptr;
    return;
  }
  if (wanted) check(queryOrThrow<IQueryFilterFIDSet>(storedFilter)->putref_FIDSet(wanted));
  if (!keepsPlaces && skipInStore(table, recordedIds)) return;
  if (canSkip(table))
    skippedIds = recordedIds;
  else
    excludeRecordedByClause(table);
}

bool SessionSearch::skipInStore(const EditedTable& table, const SharedIds& ids) const {
  const auto skipping = takesSqliteClauses(table.table) ? query<ISkippedIds>(storedFilter) : nullptr;
  // Testing each row against an empty set would take time, too.
  if (skipping) check(skipping->put_SkippedIDs(ids->count() ? ids : nullptr));
  return skipping != nullptr;
}

void SessionSearch::excludeRecordedByClause(const EditedTable& table) {
  std::vector<int64_t> ids(recordedIds->count());
  if (!recordedIds->copyFrom(INT64_MIN, ids)) return;
  const BString clause = ask(*storedFilter, &IQueryFilter::get_WhereClause);
  const std::u16string isOther =
      columnInClause(table.table, table.oidName.view()) + toUtf16(fmt::format(" NOT IN ({})", fmt::join(ids, ",")));
  check(storedFilter->put_WhereClause(BString(bothClauses(clause.view(), isOther))));
}

bool SessionSearch::testsValues() const {
  const selections::FilterUse use(*filter);
  return use.hasWhereClause || use.hasDefinitions || use.testsShape;
}

IdSet SessionSearch::findStored(const EditedTable& table, const IdSet& ids) const {
  IdSet found;
  if (!ids.count()) return found;
  const Ref<IQueryFilter> asStored = filterForIds(filter.get(), table.oidName.view());
  check(queryOrThrow<IQueryFilterFIDSet>(asStored)->putref_FIDSet(fidSetOf(ids).get()));
  for (const int64_t id : selections::readIds(*table.search(asStored.get()))) found.add(id);
  return found;
}

SharedIds SessionSearch::findUnmatched(PendingEdits& edits, int64_t most) const {
  if (!testsValues()) return std::make_shared<const IdSet>(recordedIds->combined(vornSetIntersection, edits.deleted()));
  const IdSet matches = edits.delta().findIds(recordFilter.get(), most);
  if (matches.count() == most) return nullptr;
  return std::make_shared<const IdSet>(recordedIds->combined(vornSetDifference, matches));
}

bool SessionSearch::skipUnmatched(PendingEdits& edits) const {
  const SharedIds unmatched = findUnmatched(edits, kFewMatches);
  return unmatched && skipInStore(edits.table(), unmatched);
}

void SessionSearch::cutStored(PendingEdits& edits) {
  const auto definition = query<IQueryFilterDefinition3>(storedFilter);
  if (!keepsPlaces || !definition || !takesSqliteClauses(edits.table().table)) return;
  int64_t mostUnmatched = recordedIds->count();
  const bool isWorthIt = !testsValues() || offset > recordedIds->count() / kRecordsPerSkippedRow;
  if (isWorthIt && offset <= INT32_MAX && skipInStore(edits.table(), findUnmatched(edits))) {
    mostUnmatched = 0;
    skippedInStore = std::exchange(offset, 0);
  }
  if (limit >= 0 && limit < kLimitForOrderOfPages - offset - mostUnmatched)
    storedLimit = offset + limit + mostUnmatched;
  check(definition->SetOffsetAndLimit(static_cast<int32_t>(skippedInStore),
                                      storedLimit < 0 ? kLimitForOrderOfPages : static_cast<int32_t>(storedLimit)));
}

}  // namespace vorn

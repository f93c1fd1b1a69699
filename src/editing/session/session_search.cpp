#include "editing/session/session_search.h"

#include <fmt/format.h>

#include <charconv>

#include <vorn/errors.h>

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The most ids in a NOT IN list, except for DISTINCT. Further rows are skipped while they are read, which costs less
// than a longer list.
constexpr int64_t kMostExcluded = 1000;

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
void takeLimits(IQueryFilter& filter, SessionSearch& search) {
  if (const auto limits = query<IQueryFilterDefinition3>(&filter)) {
    int32_t offset = 0, limit = 0;
    check(limits->GetOffsetAndLimit(&offset, &limit));
    check(limits->SetOffsetAndLimit(-1, -1));
    search.offset = std::max(offset, 0);
    search.limit = std::max(limit, -1);
  }
  if (const auto definition = query<IQueryFilterDefinition>(&filter)) {
    const BString postfix = ask(*definition, &IQueryFilterDefinition::get_PostfixClause);
    check(definition->put_PostfixClause(BString(takeLimit(postfix.str(), search))));
  }
}

// Returns the fields of a DISTINCT search. Returns none for any other one, and for all fields, since ids are distinct.
std::vector<int32_t> distinctFieldsOf(IQueryFilter& filter, const EditedTable& table) {
  const auto definition = query<IQueryFilterDefinition2>(&filter);
  const BString prefix = definition ? ask(*definition, &IQueryFilterDefinition2::get_PrefixClause) : BString();
  if (!SqlTokenizer(prefix.view()).next().isWord(u"DISTINCT")) return {};
  std::vector<int32_t> fields;
  for (const std::u16string& item : splitSqlList(ask(filter, &IQueryFilter::get_SubFields).view())) {
    if (isAllFields(item)) return {};
    const std::u16string name = withoutSqlQuotes(item);
    const int32_t whole = fieldIndexOf(*table.fields, name);
    fields.push_back(whole >= 0 ? whole : fieldIndexOf(*table.fields, name.substr(name.rfind(u'.') + 1)));
    if (fields.back() < 0) throw Failure(error::ColumnNotFound, item);
  }
  return fields;
}

// Removes up to `most` ids from the set, and returns a condition that excludes them.
std::u16string excludeIds(const EditedTable& table, IdSet& ids, int64_t most) {
  std::vector<int64_t> some(most);
  some.resize(ids.copyFrom(INT64_MIN, some));
  for (const int64_t id : some) ids.remove(id);
  if (some.empty()) return {};
  return columnInClause(table.table, table.oidName.view()) + toUtf16(fmt::format(" NOT IN ({})", fmt::join(some, ",")));
}

}  // namespace

SessionSearch::SessionSearch(PendingEdits& edits, IQueryFilter* given, int32_t which)
    : filter(selections::copyOfFilter(given)) {
  distinctFields = distinctFieldsOf(*filter, edits.table());
  if (distinctFields.empty()) check(filter->AddField(edits.table().oidName));  // the rows may get records later
  const bool readsStored = which != vornEditSearchTouched && which != vornEditSearchInserted;
  if (readsStored) stored = filter;
  if (!edits.delta().open()) return;

  const auto ids = query<IQueryFilterFIDSet>(filter);
  const Ref<IFIDSet> wanted = ids ? ask(*ids, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
  const bool onlyInserts = which == vornEditSearchInserted;
  recorded = edits.delta().findIds(onlyInserts ? kIsNewRecord : u"", wanted.get());
  if (!recorded.count() && which != vornEditSearchUntouched) return;
  takeLimits(*filter, *this);
  if (wanted) check(ids->putref_FIDSet(fidSetOf(recorded).get()));
  if (which != vornEditSearchUntouched)
    records = edits.delta().filterFor(filter.get(), onlyInserts ? kIsShownInsert : kIsShownRecord);
  if (readsStored) excludeRecorded(edits.table(), wanted.get());
}

void SessionSearch::excludeRecorded(const EditedTable& table, IFIDSet* wanted) {
  stored = selections::copyOfFilter(filter.get());
  if (wanted) {
    Ref<IFIDSet> rest;
    check(queryOrThrow<IFIDSetOperator>(Ref(wanted))->Difference(fidSetOf(recorded).get(), rest.out()));
    check(queryOrThrow<IQueryFilterFIDSet>(stored)->putref_FIDSet(rest.get()));
    if (ask(*rest, &IFIDSet::Count) == 0) stored = nullptr;
    return;
  }
  skipped = recorded;
  // The results of a DISTINCT search have no ids by which to skip them.
  const int64_t most = distinctFields.empty() ? kMostExcluded : skipped.count();
  const BString clause = ask(*stored, &IQueryFilter::get_WhereClause);
  const std::u16string isUntouched = excludeIds(table, skipped, most);
  check(stored->put_WhereClause(BString(bothClauses(clause.view(), isUntouched))));
}

}  // namespace vorn

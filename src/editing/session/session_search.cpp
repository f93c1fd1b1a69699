#include "editing/session/session_search.h"

#include <fmt/format.h>

#include <charconv>

#include <vorn/errors.h>

#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

// The most ids in one NOT IN list. Further rows are skipped while they are read, which costs less than a longer list.
constexpr size_t kMostExcluded = 1000;

bool isWord(const SqlToken& token, std::u16string_view word) {
  return token.kind == SqlToken::Word && FoldCaseEqual()(token.text, word);
}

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
  for (; token.kind != SqlToken::End && (depth || !isWord(token, u"LIMIT")); token = tokenizer.next())
    depth += token.text == u"(" ? 1 : token.text == u")" ? -1 : 0;
  if (token.kind == SqlToken::End) return postfix;
  const size_t start = token.text.data() - postfix.data();
  search.limit = limitNumber(tokenizer.next());
  token = tokenizer.next();
  if (isWord(token, u"OFFSET")) {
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

// Removes up to kMostExcluded ids from the set, and returns a condition that excludes them.
std::u16string excludeIds(std::u16string_view idField, IdSet& ids) {
  std::vector<int64_t> some(kMostExcluded);
  some.resize(ids.copyFrom(INT64_MIN, some));
  for (const int64_t id : some) ids.remove(id);
  return some.empty() ? u"" : sqlName(idField) + toUtf16(fmt::format(" NOT IN ({})", fmt::join(some, ",")));
}

}  // namespace

SessionSearch::SessionSearch(PendingEdits& edits, IQueryFilter* filter, int32_t which) {
  const bool hasRecords = edits.delta().open();
  const bool readsStored = which != vornEditSearchTouched && which != vornEditSearchInserted;
  stored = filter ? queryOrThrow<IQueryFilter>(cloneOf(Ref(filter))) : newFilter(u"*");
  if (hasRecords) {
    takeLimits(*stored, *this);
    if (which != vornEditSearchUntouched) {
      std::u16string condition = kIsShownRecord;
      if (which == vornEditSearchInserted) condition = bothClauses(condition, kIsNewRecord);
      records = edits.delta().filterFor(stored.get(), condition);
    }
  }
  if (!readsStored) stored = nullptr;
  if (!hasRecords || !readsStored) return;

  const auto idFilter = query<IQueryFilterFIDSet>(stored);
  const Ref<IFIDSet> wanted = idFilter ? ask(*idFilter, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
  skipped = edits.delta().findIds({}, wanted.get());
  if (records) recorded = skipped;
  if (wanted) {
    Ref<IFIDSet> rest;
    check(queryOrThrow<IFIDSetOperator>(wanted)->Difference(fidSetOf(skipped).get(), rest.out()));
    check(idFilter->putref_FIDSet(rest.get()));
    if (ask(*rest, &IFIDSet::Count) == 0) stored = nullptr;
    skipped.clear();
    return;
  }
  const BString clause = ask(*stored, &IQueryFilter::get_WhereClause);
  check(
      stored->put_WhereClause(BString(bothClauses(clause.view(), excludeIds(edits.table().oidName.view(), skipped)))));
  if (skipped.count()) check(stored->AddField(edits.table().oidName));
}

}  // namespace vorn

#include "joins/query_table/id_test.h"

#include <algorithm>

#include <vorn/errors.h>

#include "core/relationships/relation_key.h"
#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"

namespace vorn {
namespace {

bool isId(const OpenQuery& open, std::u16string_view column) {
  return FoldCaseEqual()(withoutSqlQuotes(column), open.oidField);
}

bool refersToIds(const OpenQuery& open, std::u16string_view sql) {
  return std::ranges::any_of(SqlClause(sql).columns(), [&](const auto& column) { return isId(open, column); });
}

// Returns the clause if it refers to the ObjectIDs, which are not in the database. Otherwise returns null.
std::unique_ptr<SqlQuery> clauseOnIds(const OpenQuery& open, IQueryFilter& filter) {
  const BString clause = ask(filter, &IQueryFilter::get_WhereClause);
  if (!refersToIds(open, clause.view())) return nullptr;
  return std::make_unique<SqlQuery>(clause.view(),
                                    [&](std::u16string_view name) { return fieldIndexOf(*open.fields, name) >= 0; });
}

// The database may have another column with the name of the ObjectID field, and would sort by that.
void requireNoOrderByIds(const OpenQuery& open, IQueryFilter& filter) {
  const auto definition = query<IQueryFilterDefinition>(&filter);
  if (definition && refersToIds(open, ask(*definition, &IQueryFilterDefinition::get_PostfixClause).view()))
    throw Failure(error::NotSupported, u"The database cannot sort rows by ObjectIDs that it does not have.");
}

// Requests the fields of the key and those of the clause in addition to the caller's. The rows of a DISTINCT search
// have no ids unless the caller asks for them, since the key would make all of them different.
void addFields(const OpenQuery& open, const SqlQuery* clause, IQueryFilter& filter) {
  const std::vector<std::u16string> given = splitSqlList(ask(filter, &IQueryFilter::get_SubFields).view());
  if (given.empty() || std::ranges::count(given, u"*")) return;
  check(filter.put_SubFields(nullptr));
  std::u16string fields;
  const auto add = [&](std::u16string_view field) { addToSqlList(fields, field); };
  bool wantsIds = !isDistinct(filter);
  for (const std::u16string& field : given) {
    wantsIds |= isId(open, field);
    if (!open.hasNumbers() || !isId(open, field)) add(field);
  }
  if (wantsIds)
    for (const KeyField& field : open.ids->key()) add(sqlName(field.name()));
  if (clause)
    for (const std::u16string& column : clause->QueryExpressionColumns())
      if (!isId(open, column)) add(column);
  check(filter.put_SubFields(BString(fields)));
}

// Returns a condition that finds the rows with these ids. If there are too many, the test has to find them among all
// rows that may have one.
std::u16string conditionOn(const KeyIds& keys, IFIDSet& ids) {
  if (ask(ids, &IFIDSet::Count) > keys.mostInCondition())
    return keys.areNumbers() ? u"" : sqlName(keys.key().front().name()) + u" IS NOT NULL";
  const std::u16string condition = keys.condition(selections::readIds(ids));
  return condition.empty() ? u"1 = 0" : condition;
}

}  // namespace

IdTest::IdTest(Ref<IFIDSet> ids, std::unique_ptr<SqlQuery> clause, const OpenQuery& open)
    : ids_(std::move(ids)), clause_(std::move(clause)) {
  if (!clause_) return;
  columns_ = clause_->bindColumns(*open.fields, [&](const std::u16string& column) {
    int32_t index = fieldIndexOf(*open.fields, withoutSqlQuotes(column));
    if (index >= 0) return index;
    check(open.result->FindField(BString(column), &index));  // the result also knows the field by other names
    if (index < 0) throw Failure(error::ColumnNotFound, column);
    return index + 1;
  });
  values_.resize(columns_.size());
}

bool IdTest::accepts(IRow& row) {
  if (ids_) {
    VARIANT_BOOL found = VARIANT_FALSE;
    check(ids_->Find(ask(row, &IRow::get_OID), &found));
    if (!found) return false;
  }
  if (!clause_) return true;
  for (size_t i = 0; i < columns_.size(); ++i) check(row.get_Value(columns_[i], values_[i].out()));
  return clause_->EvaluateExpression(values_);
}

ResultSearch::ResultSearch(const OpenQuery& open, IQueryFilter* given) : filter(given) {
  if (!given || !open.ids) return;
  std::unique_ptr<SqlQuery> clause = open.hasNumbers() ? clauseOnIds(open, *given) : nullptr;
  check(CursorUtil::CloneFilter(given, filter));
  const Ref<IFIDSet> ids = selections::idSetOfFilter(*filter);  // the caller may change its own while rows are read
  addFields(open, clause.get(), *filter);
  if (open.hasNumbers()) requireNoOrderByIds(open, *filter);
  if (!clause && (!ids || open.findsIds)) return;
  // The condition on a few ids is exact if they are the values of a field.
  const bool isExact = !clause && !open.hasNumbers() && ask(*ids, &IFIDSet::Count) <= open.ids->mostInCondition();
  if (!isExact && limitsRows(given))
    throw Failure(error::NotSupported,
                  u"The database cannot limit the rows of a search by so many ObjectIDs, or by "
                  u"ObjectIDs that only the table has.");
  if (clause) check(filter->put_WhereClause(nullptr));
  if (ids) {
    check(query<IQueryFilterFIDSet>(filter)->putref_FIDSet(nullptr));
    check(CursorUtil::AddIDWhereClause(filter.get(), conditionOn(*open.ids, *ids)));
  }
  if (!isExact) test = std::make_unique<IdTest>(ids, std::move(clause), open);
}

}  // namespace vorn

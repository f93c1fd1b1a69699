/*
 * Merges a filter on joined rows with one on the source table, working on a copy so that neither
 * argument changes. A plain source filter is merged as it is: its where clause is added as text,
 * with its columns qualified if names are OfJoin, and its id set is taken over. Any other is run
 * against the source at once, and only the ids found go into the result.
 */
#include "joins/join/filters.h"

#include <vorn/errors.h>
#include <vorn/id_sets.h>

#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "core/tables/searches.h"
#include "joins/join/field_names.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

// Whether the filter restricts rows by more than a where clause and an id set.
bool hasOtherConditions(IQueryFilter& filter) {
  const selections::FilterUse use(filter);
  return use.hasDefinitions || use.testsShape || use.spansResult;
}

Ref<IFIDSet> searchIds(ITable& table, IQueryFilter& filter) {
  if (!ask(table, &ITable::get_HasOID)) throw Failure(error::NoOidField);
  const selections::RowRequest request{.table = &table, .filter = selections::copyOfFilter(&filter)};
  selections::fetchOnlyIds(request);
  return selections::idSetOf(selections::readIds(*selections::searchTable(request)));
}

}  // namespace

Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* filter, IQueryFilter* sourceFilter, ITable& source,
                                      ColumnNames names) {
  if (!filter && !sourceFilter) return nullptr;
  Ref<IQueryFilter> both = selections::copyOfFilter(filter);
  if (!sourceFilter) return both;
  Ref<IFIDSet> ids;
  if (hasOtherConditions(*sourceFilter)) {
    // These ids already reflect the source filter's where clause and id set too, so neither is
    // merged separately.
    ids = searchIds(source, *sourceFilter);
  } else {
    const BString clause = ask(*both, &IQueryFilter::get_WhereClause);
    const BString written = ask(*sourceFilter, &IQueryFilter::get_WhereClause);
    const std::u16string sourceClause =
        names == ColumnNames::OfJoin ? qualifyColumns(source, written.view()) : written.str();
    check(both->put_WhereClause(BString(bothClauses(sourceClause, clause.view()))));
    ids = selections::idSetOfFilter(*sourceFilter);
    limitTime(both.get(), timeLimitOf(sourceFilter));
  }
  if (!ids) return both;
  // A row must be in both sets, so {1, 2, 3} and {2, 3, 4} leave {2, 3}. Setting `ids` alone would
  // drop the condition that came with `filter`.
  if (const Ref<IFIDSet> own = selections::idSetOfFilter(*both)) {
    Ref<IFIDSet> common;
    check(queryOrThrow<IFIDSetOperator>(own)->Intersect(ids.get(), common.out()));
    ids = common;
  }
  check(queryOrThrow<IQueryFilterFIDSet>(both)->putref_FIDSet(ids.get()));
  return both;
}

}  // namespace vorn::joins

#include "joins/join/filters.h"

#include <vorn/collection_classes.h>
#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/id_sets.h>

#include "core/relationships/key_search.h"
#include "core/relationships/relationship_ends.h"
#include "core/sql/sql.h"
#include "core/tables/cursor_util.h"
#include "joins/join/field_names.h"
#include "platform/or_throw.h"

namespace vorn::joins {
namespace {

Ref<IQueryFilter> copyOfFilter(IQueryFilter& filter) {
  Ref<IQueryFilter> copy;
  check(CursorUtil::CloneFilter(&filter, copy));
  return copy;
}

Ref<IFIDSet> idSetOfFilter(IQueryFilter& filter) {
  const auto holder = query<IQueryFilterFIDSet>(&filter);
  return holder ? ask(*holder, &IQueryFilterFIDSet::get_FIDSet) : nullptr;
}

// Whether the filter restricts rows by more than a where clause and an id set.
bool hasOtherConditions(IQueryFilter& filter) {
  const auto spatial = query<ISpatialFilter>(&filter);
  if (spatial && ask(*spatial, &ISpatialFilter::get_Geometry)) return true;
  const auto more = query<IQueryFilterDefinition>(&filter);
  const auto definitions = more ? ask(*more, &IQueryFilterDefinition::get_FilterDefs) : nullptr;
  return (definitions && ask(*definitions, &IFilterDefs::get_Count) > 0) || limitsRows(&filter);
}

Ref<IFIDSet> searchIds(ITable& table, IQueryFilter& filter) {
  if (!ask(table, &ITable::get_HasOID)) throw Failure(error::NoOidField);
  const Ref<IQueryFilter> own = copyOfFilter(filter);
  check(own->put_SubFields(ask(table, &ITable::get_OIDFieldName)));
  const auto ids = createOrThrow<IFIDSet>(CLSID_FIDSet);
  Ref<ICursor> rows;
  check(table.Search(own.get(), VARIANT_TRUE, rows.out()));
  for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) check(ids->Add(ask(*row, &IRow::get_OID)));
  return ids;
}

}  // namespace

Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* filter, IQueryFilter* sourceFilter, ITable& source) {
  if (!sourceFilter) return filter ? copyOfFilter(*filter) : nullptr;
  const Ref<IQueryFilter> both = filter ? copyOfFilter(*filter) : newFilter({});
  Ref<IFIDSet> ids;
  if (hasOtherConditions(*sourceFilter)) {
    ids = searchIds(source, *sourceFilter);
  } else {
    const BString clause = ask(*both, &IQueryFilter::get_WhereClause);
    const BString sourceClause = ask(*sourceFilter, &IQueryFilter::get_WhereClause);
    check(both->put_WhereClause(BString(bothClauses(qualifyColumns(source, sourceClause.view()), clause.view()))));
    ids = idSetOfFilter(*sourceFilter);
  }
  if (!ids) return both;
  if (const Ref<IFIDSet> own = idSetOfFilter(*both)) {
    Ref<IFIDSet> common;
    check(queryOrThrow<IFIDSetOperator>(own)->Intersect(ids.get(), common.out()));
    ids = common;
  }
  check(queryOrThrow<IQueryFilterFIDSet>(both)->putref_FIDSet(ids.get()));
  return both;
}

}  // namespace vorn::joins

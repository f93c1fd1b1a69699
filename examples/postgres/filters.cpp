#include "filters.h"

#include <regex>

#include <vorn/collection_classes.h>
#include <vorn/id_sets.h>
#include <vorn/query.h>
#include <vorn/spatial_search.h>
#include <vorn/sql_check.h>

#include "shapes.h"

namespace postgres {

Condition readFilter(IQueryFilter* filter, const Ref<ISpatialReference>& stored) {
  Condition condition;
  if (!filter) return condition;
  BString clause, order;
  check(filter->get_WhereClause(clause.out()));
  const auto sql = make<ISQLCheck>(CLSID_SQLCheck);
  if (!clause.empty()) {
    if (failed(sql->CheckWhereClause(clause)))
      throw Failure{error::InvalidSql,
                    "The condition is invalid. It may contain no comment and no semicolon, and <> but not !=."};
    condition.where += " AND (" + utf8(clause.view()) + ")";
  }
  if (const auto more = query<IQueryFilterDefinition3>(filter)) {
    int32_t offset = -1, limit = -1, definitionCount = 0;
    BString prefix;
    Ref<IFilterDefs> definitions;
    check(more->get_PostfixClause(order.out()));
    check(sql->CheckFragment(order));
    condition.order = " " + utf8(order.view());
    check(more->GetOffsetAndLimit(&offset, &limit));
    check(more->get_PrefixClause(prefix.out()));
    check(more->get_FilterDefs(definitions.out()));
    if (definitions) check(definitions->get_Count(&definitionCount));
    // The server must not limit the rows, because those outside a filter's area are left out later.
    static const std::regex limits("\\b(limit|offset|fetch|group)\\b", std::regex::icase);
    if (offset > 0 || limit >= 0 || !prefix.empty() || definitionCount || std::regex_search(condition.order, limits))
      throw Failure{error::NotSupported, "This back end supports only conditions, areas and ORDER BY."};
  }

  Ref<IFIDSet> ids;
  if (const auto restricted = query<IQueryFilterFIDSet>(filter)) check(restricted->get_FIDSet(ids.out()));
  if (ids) {
    Ref<IEnumIDs> each;
    std::vector<int64_t> list;
    check(ids->get_IDs(each.out()));
    for (int64_t id = 0; fetched(each->Next(&id));) list.push_back(id);
    condition.where += " AND objectid = ANY(" + place(condition.parameters, {arrayText(list)}) + "::bigint[])";
  }

  const auto spatial = query<ISpatialFilter>(filter);
  vornSpatialRelEnum relation = vornSpatialRelUndefined;
  Ref<IGeometry> area;
  check(filter->get_OutputSpatialReference(BString(u"shape"), condition.reference.out()));
  if (spatial) check(spatial->get_SpatialRel(&relation));
  if (spatial) check(spatial->get_Geometry(area.out()));
  if (!area || relation == vornSpatialRelUndefined) return condition;
  // The server finds the shapes whose bounds meet those of the area, and the library tests each of them.
  const auto test = make<IClassSpatialTest>(CLSID_SpatialTest);
  BString pattern;
  WKSEnvelope bounds;
  check(spatial->get_SpatialRelDescription(pattern.out()));
  check(test->InitForClass(area.get(), relation, pattern, stored.get(), condition.reference.get()));
  if (fetched(test->QuerySearchBounds(&bounds)))
    condition.where += " AND shape_box && " + place(condition.parameters, {boxText(bounds)}) + "::box";
  condition.area = test;
  return condition;
}

}  // namespace postgres

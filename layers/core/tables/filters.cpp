/*
 * Builds query filters and inspects those of clients. The inspecting functions query for the newer
 * filter interfaces and treat a filter without them as one that does not use the feature.
 * limitsRows builds on isPaged and isDistinct and adds a scan of the postfix clause.
 */
#include "core/tables/filters.h"

#include <vorn/spatial_reference.h>

#include "core/sql/sql.h"
#include "core/workspace/workspaces.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

Ref<IQueryFilter> newFilter(std::u16string_view subFields, std::u16string_view whereClause, IFIDSet* ids) {
  auto filter = createOrThrow<IQueryFilter>(CLSID_QueryFilter);
  if (!subFields.empty()) check(filter->put_SubFields(BString(subFields)));
  if (!whereClause.empty()) check(filter->put_WhereClause(BString(whereClause)));
  if (ids) check(queryOrThrow<IQueryFilterFIDSet>(filter)->putref_FIDSet(ids));
  return filter;
}

Ref<IQueryFilter> newFilterForChange(std::u16string_view subFields, std::u16string_view whereClause, IFIDSet* ids) {
  // An empty set still counts as a restriction; only a null one does not.
  if (whereClause.empty() && !ids) throw Failure(E_INVALIDARG, u"The change would apply to every row.");
  return newFilter(subFields, whereClause, ids);
}

Ref<ISpatialReference> outputReferenceOf(IQueryFilter& filter) {
  Ref<ISpatialReference> reference;
  check(filter.get_OutputSpatialReference(nullptr, reference.out()));
  return reference;
}

bool isDistinct(IQueryFilter& filter) {
  const auto clauses = query<IQueryFilterDefinition2>(&filter);
  if (!clauses) return false;
  const BString prefix = ask(*clauses, &IQueryFilterDefinition2::get_PrefixClause);
  // Only the first token counts, so DISTINCT further on in the prefix is not noticed.
  return SqlTokenizer(prefix.view()).next().isWord(u"DISTINCT");
}

int32_t limitOfPagedSearch(ITable& table) { return takesSqliteClauses(table) ? kLimitForOrderOfPages : -1; }

bool isPaged(IQueryFilter* filter) {
  const auto paged = query<IQueryFilterDefinition3>(filter);
  int32_t offset = -1, limit = -1;
  if (paged) check(paged->GetOffsetAndLimit(&offset, &limit));
  // An offset of 0 skips nothing, but a limit of 0 excludes every row and so counts as paging. The
  // initial -1 stands for neither.
  return offset > 0 || (limit >= 0 && limit != kLimitForOrderOfPages);
}

bool limitsRows(IQueryFilter* filter) {
  if (isPaged(filter) || (filter && isDistinct(*filter))) return true;
  const auto definition = query<IQueryFilterDefinition>(filter);
  if (!definition) return false;
  const BString postfix = ask(*definition, &IQueryFilterDefinition::get_PostfixClause);
  SqlTokenizer tokens(postfix.view());
  // Compares whole tokens: ORDER BY A LIMIT 5 is found, while ORDER BY LIMITS is not.
  for (SqlToken token = tokens.next(); token.kind != SqlToken::End; token = tokens.next())
    if (token.isWord(u"LIMIT") || token.isWord(u"GROUP")) return true;
  return false;
}

}  // namespace vorn

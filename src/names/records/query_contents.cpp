/*
 * Reads a query definition into plain values and writes them into a new one. `of` takes the
 * values, and createIn asks the target workspace for a definition that copyTo then fills. Prefix,
 * postfix and flag sit on optional interfaces, so they keep their defaults if the source lacks
 * these.
 */
#include "names/records/query_contents.h"

#include "core/sql/time_limit.h"
#include "platform/or_throw.h"

namespace vorn {

QueryContents QueryContents::of(IUnknown& object) {
  const auto definition = queryOrThrow<IQueryDefinition>(&object);
  QueryContents contents{.tables = ask(*definition, &IQueryDefinition::get_Tables).str(),
                         .subFields = ask(*definition, &IQueryDefinition::get_SubFields).str(),
                         .whereClause = ask(*definition, &IQueryDefinition::get_WhereClause).str(),
                         .prefix = {},
                         .postfix = {},
                         .timeLimit = timeLimitOf(&object)};
  if (const auto clauses = query<IQueryDefinition2>(definition)) {
    contents.prefix = ask(*clauses, &IQueryDefinition2::get_PrefixClause).str();
    contents.postfix = ask(*clauses, &IQueryDefinition2::get_PostfixClause).str();
  }
  if (const auto flagged = query<IQueryDefinitionFlag>(definition))
    contents.flag = ask(*flagged, &IQueryDefinitionFlag::get_Flag) != VARIANT_FALSE;
  return contents;
}

void QueryContents::copyTo(IQueryDefinition& definition) const {
  check(definition.put_Tables(BString(tables)));
  check(definition.put_SubFields(BString(subFields)));
  check(definition.put_WhereClause(BString(whereClause)));
  // Requires the second interface only if there is a clause to write, so a plain query also fits a
  // definition without it. A clause that cannot be stored throws.
  if (!prefix.empty() || !postfix.empty()) {
    const auto clauses = queryOrThrow<IQueryDefinition2>(&definition);
    check(clauses->put_PrefixClause(BString(prefix)));
    check(clauses->put_PostfixClause(BString(postfix)));
  }
  // Unlike the clauses, a flag that the target does not support is dropped without an error.
  if (const auto flagged = query<IQueryDefinitionFlag>(&definition); flagged && flag) check(flagged->SetFlag());
  limitTime(&definition, timeLimit);
}

Ref<IQueryDefinition> QueryContents::createIn(IWorkspaceOpen& workspace) const {
  const auto definition = queryOrThrow<IQueryDefinition>(ask(workspace, &IWorkspaceOpen::CreateQueryDefinition));
  copyTo(*definition);
  return definition;
}

}  // namespace vorn

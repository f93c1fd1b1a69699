#include "names/records/query_contents.h"

#include "core/sql/time_limit.h"
#include "platform/or_throw.h"

namespace vorn {

QueryContents QueryContents::of(IUnknown& object) {
  const auto definition = queryOrThrow<IQueryDefinition2>(&object);
  const auto flagged = query<IQueryDefinitionFlag>(definition);
  return {ask(*definition, &IQueryDefinition::get_Tables),
          ask(*definition, &IQueryDefinition::get_SubFields),
          ask(*definition, &IQueryDefinition::get_WhereClause),
          ask(*definition, &IQueryDefinition2::get_PrefixClause),
          ask(*definition, &IQueryDefinition2::get_PostfixClause),
          flagged && ask(*flagged, &IQueryDefinitionFlag::get_Flag),
          timeLimitOf(&object)};
}

Ref<IQueryDefinition> QueryContents::createIn(IWorkspaceOpen& workspace) const {
  const auto definition = queryOrThrow<IQueryDefinition2>(ask(workspace, &IWorkspaceOpen::CreateQueryDefinition));
  check(definition->put_Tables(tables));
  check(definition->put_SubFields(subFields));
  check(definition->put_WhereClause(whereClause));
  check(definition->put_PrefixClause(prefix));
  check(definition->put_PostfixClause(postfix));
  if (const auto flagged = query<IQueryDefinitionFlag>(definition); flagged && flag) check(flagged->SetFlag());
  limitTime(definition.get(), timeLimit);
  return definition;
}

}  // namespace vorn

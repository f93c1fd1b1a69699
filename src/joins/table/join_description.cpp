/*
 * Describes a joined table as a dataset and a feature class, with answers taken from its
 * JoinSettings at the time of the call. The full name is an object that carries the relationship
 * class, direction, filter, selection and other settings of the join, and it gets its text from
 * get_Name of the same class. The type and the shape field come from the source table, while the
 * workspace depends on both tables.
 */
#include "joins/table/join_description.h"

#include <algorithm>

#include <vorn/dataset_names.h>

#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "joins/join/field_names.h"
#include "joins/table/rel_query_table.h"
#include "platform/or_throw.h"

namespace vorn {

HRESULT JoinDataset::get_Name(BSTR* name) noexcept {
  return produce<IDataset>(name, [&] {
    const joins::JoinSettings& settings = requireJoin();
    std::u16string joined = joins::bareNameOf(*settings.source) + u'_' + joins::bareNameOf(*settings.destination);
    // Bare names `a.b` and `c:d` give `a_b_c_d`. The result need not be unique: `a` with `b_c` and
    // `a_b` with `c` both give `a_b_c`.
    std::ranges::replace_if(
        joined, [](char16_t c) { return c == u'.' || c == u':'; }, u'_');
    return joined;
  });
}

HRESULT JoinDataset::get_FullName(IName** name) noexcept {
  return produce<IDataset>(name, [&] {
    const auto relationshipClass = queryOrThrow<IDataset>(requireJoin().relationshipClass);
    const auto fullName = createOrThrow<IRelQueryTableName2>(CLSID_RelQueryTableName);
    check(fullName->putref_RelationshipClassName(ask(*relationshipClass, &IDataset::get_FullName).get()));
    check(fullName->put_ForwardDirection(flag(join().isForward)));
    check(fullName->putref_SourceQueryFilter(selections::keptFilter(join().sourceFilter.get()).get()));
    check(fullName->putref_SourceSelectionSet(table().sourceSelection().get()));
    check(fullName->put_TargetColumns(BString(join().targetColumns)));
    check(fullName->put_DoNotPushJoinToDB(flag(table().mustJoinInMemory())));
    check(fullName->put_LeftOuterJoin(flag(join().isLeftOuter)));
    check(fullName->put_FireEvents(table().firesEvents()));
    check(queryOrThrow<IDatasetName>(fullName)->put_Name(ask(*this, &IDataset::get_Name)));
    return queryOrThrow<IName>(fullName);
  });
}

HRESULT JoinDataset::get_Type(vornDatasetType* type) noexcept {
  return produce<IDataset>(type,
                           [&] { return ask(*queryOrThrow<IDataset>(join().source, E_FAIL), &IDataset::get_Type); });
}

HRESULT JoinDataset::get_Workspace(IWorkspace** workspace) noexcept {
  RETURN_IF_FAILED(clearOut(workspace));
  // The result was cleared above, so it is null here and also when S_FALSE is returned below.
  if (!join().source || !join().destination) return refuse<IDataset>(E_FAIL);
  return attempt<IDataset>([&] {
    const Ref<IWorkspace> common = workspaceOfTable(join().source.get());
    // Compares the workspace objects themselves, not their names. A source without a workspace
    // ends here too.
    if (!common || !sameObject(common.get(), workspaceOfTable(join().destination.get()).get())) return S_FALSE;
    return answer(workspace, common);
  });
}

HRESULT JoinFeatureClass::get_ShapeFieldName(BSTR* name) noexcept {
  return produce<IFeatureClass>(name, [&] {
    const joins::JoinSettings& settings = requireJoin();
    // Only the source supplies the shape. Its own field name must still be turned into the one
    // used in the join.
    const BString own = ask(*queryOrThrow<IFeatureClass>(settings.source), &IFeatureClass::get_ShapeFieldName);
    return joins::joinedNameOf(settings, *settings.source, own.view());
  });
}

}  // namespace vorn

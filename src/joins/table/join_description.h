// The name, the type and the other descriptions of a joined table. Most of them are those of its source.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/table_capabilities.h>

#include "core/tables/dataset_defaults.h"
#include "core/tables/derived_feature_class.h"
#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

inline constexpr DatasetResults kJoinDatasetResults{.unsupported = E_NOTIMPL, .noSubsets = S_FALSE};

class JoinDataset : public JoinEntry<JoinDataset, IDataset, DatasetDefaults<kJoinDatasetResults>::Body<RelQueryTable>> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override;
  HRESULT get_Category(BSTR* category) noexcept override { return refuse<IDataset>(category, E_NOTIMPL); }
  // Returns S_FALSE and null if the two tables are in different workspaces.
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override;
};

class JoinCapabilities : public JoinEntry<JoinCapabilities, ITableCapabilities> {
 public:
  HRESULT get_CanSelect(VARIANT_BOOL* can) noexcept override { return answer(can, join().hasObjectIds); }
};

// The joined tables themselves.
class JoinMembers : public JoinEntry<JoinMembers, IRelQueryTable> {
 public:
  HRESULT get_SourceTable(ITable** table) noexcept override { return answer(table, join().source); }
  HRESULT get_DestinationTable(ITable** table) noexcept override { return answer(table, join().destination); }
  HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept override {
    return answer(relationshipClass, join().relationshipClass);
  }
};

class JoinFeatureClass
    : public JoinEntry<JoinFeatureClass, IFeatureClass, DerivedFeatureClass<S_FALSE>::Body<RelQueryTable>> {
 public:
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override;
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override {
    return ofSource(&IFeatureClass::get_FeatureDataset, dataset);
  }
};

}  // namespace vorn

// The name, the type and the other descriptions of a joined table. Most of them are those of its source.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/virtual_tables.h>

#include "core/tables/dataset_defaults.h"
#include "core/tables/feature_class_of_table.h"
#include "joins/table/join_entry.h"
#include "platform/answer.h"

namespace vorn {

class JoinDataset
    : public JoinEntry<JoinDataset, IDataset, DatasetDefaults<E_NOTIMPL>::Body<RelQueryTable>> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override;
  HRESULT get_Category(BSTR* category) noexcept override { return refuse<IDataset>(category, E_NOTIMPL); }
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override {
    const HRESULT result = DatasetDefaults<E_NOTIMPL>::Body<RelQueryTable>::get_Subsets(subsets);
    return failed(result) ? result : S_FALSE;
  }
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

class JoinGeoDataset : public JoinEntry<JoinGeoDataset, IGeoDataset> {
 public:
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override;
  HRESULT get_Extent(IEnvelope** extent) noexcept override;
};

class JoinFeatureClass
    : public JoinEntry<JoinFeatureClass, IFeatureClass, FeatureClassOfTable::Body<RelQueryTable>> {
 public:
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, -1); }
  HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept override {
    const HRESULT result = FeatureClassOfTable::Body<RelQueryTable>::get_RelationshipClasses(role, classes);
    return failed(result) ? result : S_FALSE;
  }
  HRESULT get_AliasName(BSTR* alias) noexcept override { return refuse<IObjectClass>(alias, E_NOTIMPL); }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override;
  HRESULT get_FeatureType(int32_t* type) noexcept override;
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override;
  HRESULT get_AreaField(IField** field) noexcept override;
  HRESULT get_LengthField(IField** field) noexcept override;
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override;
  HRESULT get_FeatureClassID(int32_t* id) noexcept override;
};

}  // namespace vorn

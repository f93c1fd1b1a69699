// The interfaces of a table that has a shape field.
#pragma once

#include <vorn/row_owner.h>
#include <vorn/tables.h>

#include "core/tables/feature_class_of_table.h"
#include "platform/answer.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// Also implements IObjectClass, which every table offers.
class TableFeatureClass : public TableEntry<TableFeatureClass, IFeatureClass, FeatureClassOfTable::Body<Table>> {
 public:
  HRESULT get_ObjectClassID(int32_t* id) noexcept override;
  HRESULT get_AliasName(BSTR* alias) noexcept override;
  HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept override;
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override;
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override;
  HRESULT get_FeatureType(int32_t* type) noexcept override;
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override;
  // Stores null if the table has no area field. get_LengthField does the same for the length.
  HRESULT get_AreaField(IField** field) noexcept override;
  HRESULT get_LengthField(IField** field) noexcept override;
};

// Keeps no extent of its own. Each get_Extent runs queries over the shapes, so callers that need
// the value repeatedly should hold on to it.
class TableGeoDataset : public TableEntry<TableGeoDataset, IGeoDataset> {
 public:
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override;
  HRESULT get_Extent(IEnvelope** extent) noexcept override;
};

// Gives positions in the field list where TableFeatureClass gives a name or field objects. A
// missing area or length field shows as a negative index, so check it before using it.
class TableFeatureClassImpl : public TableEntry<TableFeatureClassImpl, IFeatureClassImpl> {
 public:
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override;
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override;
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override;
  // Ignores its argument, so null is accepted too.
  HRESULT OnShapeWritten(const WKSEnvelope*) noexcept override;
  HRESULT FindTransformation(ISpatialReference*, ISpatialReference*, int32_t* direction, IUnknown** transformation,
                             int32_t* kind) noexcept override;
};

// Only keeps the area for its clients: nothing in this class reads or draws it.
class TableRedrawArea : public TableEntry<TableRedrawArea, IRedrawAreaHolder> {
 public:
  HRESULT putref_RedrawArea(IRedrawArea* area) noexcept override {
    // Takes a reference of its own and releases the one to the former area. Passing null leaves
    // the holder empty.
    area_ = Ref<IRedrawArea>(area);
    return S_OK;
  }
  HRESULT get_RedrawArea(IRedrawArea** area) noexcept override { return answer(area, area_); }

 private:
  // Null until a client sets it. It lives in this object alone and is not written to the database.
  Ref<IRedrawArea> area_;
};

}  // namespace vorn::storage

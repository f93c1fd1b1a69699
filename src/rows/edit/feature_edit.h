// Edits on sets of rows that may belong to several tables, and the entry points of the splits.
//
// A row edits those members of a set that belong to its own table, and passes the rest to one of them.
#pragma once

#include <vorn/feature_edits.h>

#include "rows/feature/feature_entry.h"

namespace vorn {

// Rows that are not features expose only the IRowEdit part.
class FeatureEdit : public FeatureEntry<FeatureEdit, IFeatureEdit3, IFeatureEditExImpl, IFeatureEdit3D> {
 public:
  HRESULT DeleteRowSet(ISet* rows) noexcept override;
  HRESULT DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept override;

  HRESULT MoveRowSet(ISet* rows, IUnknown* vector) noexcept override;
  HRESULT RotateRowSet(ISet* rows, IUnknown* origin, double angle) noexcept override;
  HRESULT TransformRowSet(ISet* rows, IUnknown* transformation) noexcept override;

  HRESULT Split(IGeometry* splitter, ISet** newFeatures) noexcept override;
  HRESULT SplitAttributesInto(IFeature* target) noexcept override;
  HRESULT SplitWithAttributes(IGeometry* splitter, ISet** newFeatures) noexcept override;
  HRESULT SplitWithAttributes3D(IGeometry* splitter, ISet** newFeatures) noexcept override;
  HRESULT SplitByClassMode(IGeometry* splitter, ISet** newFeatures) noexcept override;

 private:
  Ref<ISet> extractRowsOfClass(ISet& rows);
  template <class Edit>
  HRESULT editSet(ISet* rows, const Edit& edit) noexcept;
};

// The methods are defined by subject, in feature_edit.cpp, split_methods.cpp and shape_conformance.cpp.
class FeatureEditSteps : public FeatureEntry<FeatureEditSteps, IFeatureEditImpl> {
 public:
  HRESULT PrepareShape() noexcept override;
  HRESULT PrepareGeometry(IGeometry* geometry) noexcept override;
  HRESULT ProjectAndSnap(IGeometry* geometry, ISpatialReference* reference) noexcept override;
  HRESULT PrepareRowSet(ISet* features) noexcept override;
  HRESULT get_ShapeMatchesClass(VARIANT_BOOL* matches) noexcept override;
  HRESULT RowSetMatchesClass(ISet* features, VARIANT_BOOL* match) noexcept override;
  HRESULT SpatialReferenceMatches(IGeometry* geometry, VARIANT_BOOL* matches) noexcept override;
  HRESULT UpdateAreaAndLength(IGeometry* shape) noexcept override;

  HRESULT BeginCheckedSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT MoveRemainingRows(ISet* rows, IUnknown* vector, VARIANT_BOOL end) noexcept override;
  HRESULT RotateRemainingRows(ISet* rows, IUnknown* origin, double angle, VARIANT_BOOL end) noexcept override;
  HRESULT TransformRemainingRows(ISet* rows, IUnknown* transformation, VARIANT_BOOL end) noexcept override;

  HRESULT SplitAttributesToRow(IGeometry* piece, IRowBuffer* target) noexcept override;
  HRESULT SplitAttributeValues(IGeometry* piece, double measureBefore, IRowBuffer* target) noexcept override;
  HRESULT CollectRelationships(ISet** records) noexcept override;
  HRESULT RestoreRelationships(ISet* features, ISet* records) noexcept override;
};

}  // namespace vorn

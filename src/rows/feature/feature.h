// The row object of every kind of table. A table fills it with a record and returns it as a row, an object
// or a feature. Each concern is an entry with its own file and state; feature_entry.h shows how to add one.
#pragma once

#include "rows/edit/feature_edit.h"
#include "rows/feature/feature_shape.h"
#include "rows/feature/related_objects.h"
#include "rows/feature/row_changes.h"
#include "rows/feature/row_compare.h"
#include "rows/feature/row_hooks.h"
#include "rows/feature/row_pools.h"
#include "rows/feature/row_record.h"
#include "rows/feature/row_status.h"
#include "rows/feature/row_store.h"
#include "rows/feature/row_subtypes.h"
#include "rows/feature/row_validation.h"
#include "rows/feature/value_access.h"
#include "rows/geometry/feature_draw.h"
#include "rows/geometry/feature_simplify.h"

namespace vorn {

enum class RowKind : uint32_t { Row = 0, Object = 1, Feature = 2 };

class Feature
    : public Implements<
          Feature,  // in the order in which QueryInterface searches
          ValueAccess, When<From<ValueAccess, IFeature>>, When<FeatureDraw>, When<FeatureEditSteps>,
          When<From<ValueAccess, IFeatureBuffer>>, Also<IRowBuffer, IFeature>, Also<IRow, IFeature>, RowRecord,
          RowHooks, From<ValueAccess, IRowBufferImpl>, From<ValueAccess, INewRowIds>, RowCompare,
          Also<IObject, IFeature>, RelatedObjects, From<RelatedObjects, IRelatedObjectEventsExImpl>, RowStore,
          From<RowStore, IHeldRow>, RowChanges, From<RowChanges, IRowChangesImpl>, RowSubtypes,
          Also<IRowEdit, IFeatureEdit3>, RowValidation, When<FeatureShape>, When<ShapeChanges>,
          When<From<ShapeChanges, IFeatureChangesImpl>>, When<From<ShapeChanges, IReplacedShape>>, When<FeatureHooks>,
          When<From<FeatureShape, IFeatureSetup>>, When<Also<IFeatureEdit, IFeatureEdit3>>,
          When<Also<IFeatureEdit2, IFeatureEdit3>>, When<FeatureEdit>, When<From<FeatureEdit, IFeatureEditExImpl>>,
          When<From<FeatureEdit, IFeatureEdit3D>>, When<Also<IFeatureSimplify, IFeatureSimplify2>>,
          When<FeatureSimplify>, When<From<FeatureShape, IFeatureProject>>, FieldChangeStates, RestoredRow,
          ReplicaTracking, RowPools, TileSupport, TimeOffsetProjection> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Feature,
                                   .name = u"Feature",
                                   .errorSource = u"\"vorn.Feature\"",
                                   .helpFile = u"\"ZavOdururovAdovuz.hlp\""};
  Feature() noexcept : Feature(RowKind::Feature) {}
  ~Feature() override;

  bool isFeature() const noexcept { return kind_ == RowKind::Feature; }
  // Only features implement the interfaces that are listed with When. Their entries exist in every row.
  bool offers(const IUnknown*) const noexcept { return isFeature(); }

 protected:
  explicit Feature(RowKind kind) noexcept : kind_(kind) {}

 private:
  const RowKind kind_;
};

// Returns null for a host's row.
Feature* implementationOfRow(IUnknown* object) noexcept;
// Like IFeature::putref_Shape, for a shape that nobody else holds.
HRESULT putOwnShape(IFeature& feature, IGeometry* shape) noexcept;

}  // namespace vorn

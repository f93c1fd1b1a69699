// A feature's shape. get_Shape returns the object that the row holds, so a caller may change it in place.
#pragma once

#include <vorn/geometry.h>

#include "platform/values/variant.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

class FeatureShape : public FeatureEntry<FeatureShape, IFeatureBufferImpl, IFeatureSetup, IFeatureProject> {
 public:
  HRESULT SetShape(IGeometry* shape) noexcept override;
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override { return answer(index, field_); }
  HRESULT SetShapeFieldIndex(int32_t index) noexcept override;
  HRESULT Project(ISpatialReference* reference) noexcept override;

  // The shape methods of IFeature and IFeatureBuffer.
  HRESULT getShape(IGeometry** shape) noexcept;
  HRESULT getShapeCopy(IGeometry** shape) noexcept;
  HRESULT putShape(IGeometry* shape) noexcept;
  HRESULT getExtent(IEnvelope** extent) noexcept;

  // Projects a geometry into the class's spatial reference and snaps it, in place.
  HRESULT PrepareGeometry(IGeometry* geometry) noexcept;
  // Writes the class's area and length fields, if it has them.
  HRESULT UpdateAreaAndLength(IGeometry* shape) noexcept;

  int32_t fieldIndex() const noexcept { return field_; }
  HRESULT findDefinition(Ref<IGeometryDef>& definition) noexcept;  // of the shape field
  // Returns the shape that the row holds, or null. The table may have put it there as any of its interfaces.
  // If a caller will get it, it must be passed to ShapeChanges::own too.
  Ref<IGeometry> heldShape(bool isForCaller = false) noexcept;
  // Must be called whenever the record's slots are replaced.
  void resetSlot() noexcept { slot_ = nullptr; }

 private:
  // Returns the shape, or null if there is none.
  HRESULT readShape(Ref<IGeometry>& held, bool isForCaller = false) noexcept;
  HRESULT projectShape(IGeometry& shape, ISpatialReference* reference) noexcept;
  HRESULT checkShapeForField(IGeometry* geometry) noexcept;
  HRESULT prepareShapeMeasures(IGeometry* geometry) noexcept;

  // The record's slot for field_. It is null if the shape was not fetched, and from Setup until SetShapeFieldIndex.
  RowValueSlot* slot_ = nullptr;
  int32_t field_ = -1;
};

}  // namespace vorn

// The part of a filter that concerns shapes, for cursors whose rows are in memory already. They find
// the rows that a search of the table would: both ask spatialTestOf.
#pragma once

#include <vorn/geometry.h>
#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// The filter's spatial condition for shapes in the given system; null when it has none. A geometry
// that doesn't say its system is in the one that the filter wants shapes in. The filter stays as it
// is. Raises Failure.
Ref<ISpatialTest> spatialTestOf(IQueryFilter* filter, ISpatialReference* system);

class CursorBase {
 public:
  // In this order. There may be no filter, and no class: that of rows without shapes.
  HRESULT SetupSpatialReference(IQueryFilter* filter, IFeatureClass* featureClass) noexcept;
  HRESULT SetupSpatialFilter(IQueryFilter* filter) noexcept;

  // What shapes are handed out in: the filter's system, else the class's. Null: neither has one.
  ISpatialReference* outputSpatialReference() const noexcept { return output_.get(); }
  bool hasSpatialTest() const noexcept { return test_ != nullptr; }

  // Judged in the class's system, by a copy where the shape is in another: lines that are straight in
  // one bend in the next. Where there is a condition, a missing shape doesn't pass.
  HRESULT ShapePassesFilter(IGeometry* shape, bool& passes) const noexcept;
  HRESULT RowPassesFilter(IFeature* feature, bool& passes) const noexcept;

 private:
  Ref<ISpatialReference> stored_, output_;
  Ref<ISpatialTest> test_;
};

}  // namespace vorn

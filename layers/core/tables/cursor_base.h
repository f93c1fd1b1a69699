// Evaluates the spatial condition of a query filter.
#pragma once

#include <optional>

#include <vorn/geometry.h>
#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Returns the filter's spatial condition, prepared for shapes in `system`, or null if it has none. A filter
// geometry without a spatial reference is assumed to be in the filter's output spatial reference. Does not
// change the filter. Throws on a failure. IClassSpatialTest describes how the geometry is projected and snapped.
Ref<ISpatialTest> spatialTestOf(IQueryFilter* filter, ISpatialReference* system);

// Throws for the failed `result` of projecting a row's shape. The message names the row and the two systems.
[[noreturn]] void throwProjectionFailure(HRESULT result, IGeometry& shape, ISpatialReference& target,
                                         std::optional<int64_t> oid);

// A filter's spatial test and output spatial reference, for a cursor whose rows are already in memory.
// Despite its name it implements no cursor methods; those are in cursors.h. It accepts the same rows as
// a search of the stored table, which evaluates spatialTestOf inside its SQL statement.
//
//   check(spatial.SetupSpatialReference(filter, featureClass));
//   check(spatial.SetupSpatialFilter(filter));
//   check(spatial.RowPassesFilter(feature, passes));  // for each row
class CursorBase {
 public:
  // Call these two in this order. The filter may be null, and so may the class if the rows have no shapes.
  HRESULT SetupSpatialReference(IQueryFilter* filter, IFeatureClass* featureClass) noexcept;
  HRESULT SetupSpatialFilter(IQueryFilter* filter) noexcept;

  // The filter's output spatial reference, or else the class's; null if neither has one.
  ISpatialReference* outputSpatialReference() const noexcept { return output_.get(); }
  // Whether the filter asks for another spatial reference than the class's own object.
  bool projectsOutput() const noexcept { return output_ != stored_; }
  // Returns the rectangle that every passing shape intersects, in the class's spatial reference, or nothing if a
  // shape may pass anywhere. Throws on a failure.
  std::optional<WKSEnvelope> searchBounds() const;

  // Tests in the class's spatial reference, because a line that is straight in one projection is curved in
  // another. A copy of the shape is projected and snapped first. A null shape fails any spatial condition.
  HRESULT ShapePassesFilter(IGeometry* shape, bool& passes) const noexcept;
  HRESULT RowPassesFilter(IFeature* feature, bool& passes) const noexcept;

 private:
  Ref<ISpatialReference> stored_, output_;
  Ref<ISpatialTest> test_;
};

}  // namespace vorn

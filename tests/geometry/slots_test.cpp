// Operations that others reach by their slot alone.
#include <gtest/gtest.h>

#include <cstring>

#include "interfaces/external_serializer.h"
#include "interfaces/geometry_editing.h"
#include "interfaces/geometry_exchange.h"

namespace vorn {

// Checks the positions of methods in the virtual tables of the interfaces, for callers that know a
// method by its position and not by its name. The position is worked out from a pointer to the
// member and compared with a written number, row by row. Under the Itanium C++ ABI, such a pointer
// starts with 1 plus the byte offset of the table entry if the method is virtual. Slots count from
// the start of the table, inherited methods included, so a method inserted into a base interface
// shifts those that derived interfaces add.
template <class Member>
static size_t slotOf(Member member) {
  // The expected layout has two words: the one read below and an adjustment of the object pointer.
  // A compiler with a pointer of another size stops here instead of yielding wrong numbers.
  static_assert(sizeof member == 2 * sizeof(ptrdiff_t));
  ptrdiff_t offset = 0;
  // The language has no cast from a member pointer to an integer, so the bytes are copied. The
  // size of offset limits the copy to the first word and leaves out the adjustment.
  std::memcpy(&offset, &member, sizeof offset);
  // The 1 marks a virtual method and is taken off before dividing by the size of an entry. With
  // pointers of 8 bytes, a stored 25 gives (25 - 1) / 8 = 3.
  return (offset - 1) / sizeof(void*);
}

TEST(GeometrySlotsTest, OperationsStandInTheirSlots) {
  // Each pair holds the computed slot first and the expected one second. Slots 0 to 2 belong to
  // QueryInterface, AddRef and Release, so 3 is the first that an interface can give to a method
  // of its own. Numbers repeat between rows because each interface has its own numbering. Methods
  // without a row still take up a slot, so removing one would shift those declared after it.
  const std::pair<size_t, size_t> slots[] = {
      {slotOf(&IGeometry::get_GeometryType), 3},
      {slotOf(&IGeometry::get_SpatialReference), 5},
      {slotOf(&IGeometry::get_IsEmpty), 7},
      {slotOf(&IGeometry::QueryEnvelope), 9},
      {slotOf(&IGeometry::Project), 11},
      {slotOf(&IGeometry::SnapToSpatialReference), 12},
      {slotOf(&IEnvelopeQuery::QueryWKSEnvelope), 16},
      {slotOf(&IChangeMark::get_IsModified), 17},
      {slotOf(&IChangeMark::put_IsModified), 18},
      {slotOf(&ITransformedProjection::ProjectEx), 20},
      {slotOf(&IRelationalOperator::Coincides), 3},
      {slotOf(&IZAware::get_HasAllZs), 5},
      {slotOf(&IZValues::get_HasVerticalSegments), 7},
      {slotOf(&IZValues::FillMissingZs), 10},
      {slotOf(&IZValues::SetConstantZ), 11},
      {slotOf(&IArea::get_Centroid), 4},
      {slotOf(&ICurve::get_Length), 15},
      {slotOf(&ICurve::get_StartPoint), 16},
      {slotOf(&ICurve::get_EndPoint), 19},
      {slotOf(&ICurve::QueryPointAlong), 22},
      {slotOf(&IPoint::get_X), 17},
      {slotOf(&IPoint::get_Y), 19},
      {slotOf(&IPoint::get_Z), 21},
      {slotOf(&ILine::PutCoords), 29},
      {slotOf(&IPolyline::SplitAtPoint), 33},
      {slotOf(&IPolyline::SimplifyLine), 36},
      {slotOf(&IPolylineSimplify::Simplify), 41},
      {slotOf(&IPolylineSimplify::QueryIsSimple), 42},
      {slotOf(&IPolygon::SimplifyPolygon), 41},
      {slotOf(&IGeometryCollection::AddGeometry), 5},
      {slotOf(&IPointCollection::AddPoint), 5},
      {slotOf(&IPointCollection::get_EnumVertices), 15},
      {slotOf(&ISegmentFacet::SetRectangle), 16},
      {slotOf(&ISegmentFacet::get_HasCurvedSegments), 21},
      {slotOf(&ILocationQuery::FindLocations), 30},
      {slotOf(&IEnumLocation::Next), 3},
      {slotOf(&IEnumLocation::get_DistanceAlong), 24},
      {slotOf(&ISplitAtDistances::SplitAtDistances), 36},
      {slotOf(&ISplitAtPoints::SplitAtPoints), 3},
      {slotOf(&ISplitInformation::Next), 3},
      {slotOf(&ISplitInformation::Reset), 10},
      {slotOf(&ISplitInformation::get_SplitHappened), 23},
      {slotOf(&IPolygonTopology::Simplify), 5},
      {slotOf(&IPolygonTopology::Cut), 26},
      {slotOf(&ITopologyFlag::get_TopologyFlag), 3},
      {slotOf(&ITopologyFlag::put_TopologyFlag), 4},
      {slotOf(&ITopologyFlag::Simplify), 8},
      {slotOf(&ISimplicity::get_IsSimple), 3},
      {slotOf(&ISimplicity::put_IsKnownSimple), 22},
      {slotOf(&ISimplicityReason::QueryIsSimple), 24},
      {slotOf(&ITransform2D::Move), 4},
      {slotOf(&ITransform2D::Rotate), 6},
      {slotOf(&ITransform2D::Transform), 7},
      {slotOf(&IGeometryBytes::get_ByteCount), 4},
      {slotOf(&IGeometryBytes::ExportBytes), 9},
      {slotOf(&IEnvelope::get_Width), 15},
      {slotOf(&IEnvelope::get_Height), 17},
      {slotOf(&IEnvelope::get_LowerLeft), 21},
      {slotOf(&IEnvelope::get_UpperRight), 25},
      {slotOf(&IEnvelope::get_XMin), 29},
      {slotOf(&IEnvelope::put_YMax), 36},
      {slotOf(&IEnvelope::get_ZMin), 41},
      {slotOf(&IEnvelope::get_ZMax), 43},
      {slotOf(&IEnvelope::Intersect), 46},
      {slotOf(&IEnvelope::Expand), 50},
      {slotOf(&IEnvelope::QueryWKSCoords), 55},
      {slotOf(&IEnvelope::PutWKSCoords), 56},
      {slotOf(&ISpatialReference::get_Name), 3},
      {slotOf(&ISpatialReference::get_FactoryCode), 7},
      {slotOf(&ISpatialReference::get_HasXYPrecision), 11},
      {slotOf(&ISpatialReference::get_HasMPrecision), 13},
      {slotOf(&ISpatialReferenceMatch::Matches), 4},
      {slotOf(&ISpatialReferenceTolerance::SetDefaultXYTolerance), 4},
      {slotOf(&ISpatialReferenceTolerance::get_XYTolerance), 5},
      {slotOf(&ISpatialReferenceTolerance::get_ZTolerance), 9},
      {slotOf(&ISpatialReferenceTolerance::SetDefaultMTolerance), 12},
      {slotOf(&ISpatialReferencePrecision::get_IsHighPrecision), 5},
      {slotOf(&ISpatialReferenceResolution::SetDefaultResolution), 6},
      {slotOf(&ISpatialReferenceResolution::put_XYResolution), 10},
      {slotOf(&ISpatialReferenceResolution::get_XYResolution), 11},
      {slotOf(&ISpatialReferenceAuthority::get_Code), 5},
      {slotOf(&ISpatialReferenceText::ExportToText), 5},
      {slotOf(&ISpatialReferenceHorizon::QueryHorizon), 35},
      {slotOf(&IUnit::get_ConversionFactor), 9},
      {slotOf(&IProjectedCoordinateSystem::get_GeographicCoordinateSystem), 31},
      {slotOf(&IProjectedCoordinateSystem::get_LinearUnit), 34},
      {slotOf(&IGeographicCoordinateSystem::get_AngularUnit), 33},
      {slotOf(&ISpatialReferenceFactory::CreateGeographicCoordinateSystem), 14},
      {slotOf(&ISpatialReferenceFactory2::CreateGeographicCoordinateSystemEx), 23},
      {slotOf(&ISpatialReferenceFactory3::CreateHighPrecision), 35},
      {slotOf(&IJSONSerializer::Init), 5},
      {slotOf(&IJSONConverterGeometry::ReadPoint), 13},
      {slotOf(&IJSONConverterGeometry::ReadMultipoint), 14},
      {slotOf(&IJSONConverterGeometry::ReadPolygon), 15},
      {slotOf(&IJSONConverterGeometry::ReadPolyline), 16},
      {slotOf(&IJSONConverterGeometry::ReadEnvelope), 17},
      {slotOf(&IGeometryResultOptions::put_MaximumAllowableOffset), 12},
  };
  // The pairs carry no names, so a failure reports the index of its row, counted from 0. EXPECT_EQ
  // goes on after a mismatch, which shows how far a shift reaches.
  for (size_t i = 0; i < std::size(slots); ++i) EXPECT_EQ(slots[i].first, slots[i].second) << "row " << i;
}

}  // namespace vorn

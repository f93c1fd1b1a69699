// Editing geometries: simplifying, splitting, cutting, moving and filling in Z values.
#pragma once

#include <vorn/geometry.h>

namespace vorn {

// The leading methods of interfaces that are completed below.
namespace slots {
struct IsSimple : IUnknown {
  virtual HRESULT get_IsSimple(VARIANT_BOOL* simple) noexcept = 0;
};
struct NextLocation : IUnknown {
  virtual HRESULT Next(IPoint** point, int32_t* part, int32_t* segment) noexcept = 0;  // S_FALSE at the end
};
struct NextSplit : IUnknown {
  // Returns one entry for each split position, with the part that begins there. S_FALSE at the end.
  virtual HRESULT Next(IPoint** point, int32_t* part, int32_t* segment) noexcept = 0;
};
struct ResetSplits : Unused<NextSplit, 4, 9> {
  virtual HRESULT Reset() noexcept = 0;
};
}  // namespace slots

struct IMSnap : IUnknown {
  static constexpr Guid iid{"3732F8B2-0F64-11D5-9FDE-00C04F6BDD7F"};
  virtual HRESULT SnapMsToSpatialReference() noexcept = 0;
};
struct IZValues : Unused<IUnknown, 3, 6> {
  static constexpr Guid iid{"FE5D57EF-3052-11D4-9F5E-00C04F6BDF0D"};
  virtual HRESULT get_HasVerticalSegments(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT FillMissingZs() noexcept = 0;  // derives them from existing Zs; S_OK even if there are none
  virtual HRESULT SetConstantZ(double z) noexcept = 0;
};

// Supplies Z values for a geometry that has none to interpolate from.
struct IZSurface : IUnknown {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E813"};
  // Gives each vertex its height on the plane that best fits the points of `source`. If they define no such plane,
  // `taken` is false and nothing changes.
  virtual HRESULT TakeZsFromPlane(IGeometry* source, VARIANT_BOOL* taken) noexcept = 0;
};

struct ISegmentFacet : Unused<IUnknown, 3, 15> {
  static constexpr Guid iid{"B3FE6B20-4FC2-11D1-834E-0000F8775BE9"};
  virtual HRESULT SetRectangle(IEnvelope* envelope) noexcept = 0;  // also adopts its spatial reference, if any
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved19() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasCurvedSegments(VARIANT_BOOL* has) noexcept = 0;
};

// A single segment, which also serves as the vector of a move.
struct ILine : Unused<ICurve, 23, 28> {
  static constexpr Guid iid{"FEA4C71C-C5AE-11D0-8307-0000F8034032"};
  virtual HRESULT PutCoords(IPoint* from, IPoint* to) noexcept = 0;
};

// --- Simplifying: a second call changes nothing --------------------------------------------------

struct ISimplify : IUnknown {
  static constexpr Guid iid{"1B077911-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Simplify() noexcept = 0;
};
struct IPolygonTopology : Unused<ISimplify, 6, 25> {
  static constexpr Guid iid{"6ABA2E62-630E-4D93-86CA-3D397C28CF44"};
  // Returns the pieces, with the largest last. There are none if the line does not divide the polygon.
  // The line must be in the polygon's coordinate system. A vertex of the line that is within ten XY tolerances of the
  // border counts as being on it.
  // Z and M are interpolated at the cut, and are the same on both sides. But along a closed line inside the polygon,
  // there are none to interpolate from, and they are NaN: take the Zs from IZSurface.
  virtual HRESULT Cut(IPolyline* cutter, IGeometryCollection** pieces) noexcept = 0;
};
struct ITopologyFlag : IUnknown {
  static constexpr Guid iid{"81D82F5F-0A39-11D3-9F37-00C04F6BDF0D"};
  virtual HRESULT get_TopologyFlag(VARIANT_BOOL* flag) noexcept = 0;  // the pieces of a line inherit it
  virtual HRESULT put_TopologyFlag(VARIANT_BOOL flag) noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Simplify() noexcept = 0;
};

// A geometry is simple if simplifying would not change it. The reason is then 0.
struct ISimplicity : Unused<slots::IsSimple, 4, 21> {
  static constexpr Guid iid{"805AEEB0-1D4C-11D4-9F75-00C04F6BDD7F"};
  virtual HRESULT put_IsKnownSimple(VARIANT_BOOL known) noexcept = 0;
};
struct ISimplicityReason : ISimplicity {
  static constexpr Guid iid{"D4DC3B12-88EA-42D8-87B7-4EB7460737C1"};
  virtual HRESULT Reserved23() noexcept { return E_NOTIMPL; }
  virtual HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept = 0;
};
struct IMultipointSimplicity : IUnknown {
  static constexpr Guid iid{"C7D38FF6-6AA4-411F-9C7A-2D9299488B03"};
  virtual HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept = 0;
};

// --- Densifying and generalizing: distances are planar, positive, in the system's unit -----------

struct IVertexDensity : IUnknown {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E814"};
  // Divides longer segments evenly, interpolating Z and M. Fails if that would add many millions of vertices.
  virtual HRESULT Densify(double longestSegment) noexcept = 0;
  // Removes vertices as long as the line moves by at most `offset` and does not cross itself. The remaining
  // vertices keep their Z and M. No part is removed, and no ring collapses.
  virtual HRESULT Generalize(double offset) noexcept = 0;
};

// --- Splitting a polyline ------------------------------------------------------------------------

struct IEnumLocation : Unused<slots::NextLocation, 4, 23> {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E811"};
  virtual HRESULT get_DistanceAlong(double* distance) noexcept = 0;  // of the position that Next returned last
};
// Finds every position where the line passes within the tolerance of a point, in order along the line. The point must
// be in the line's coordinate system, and the tolerance in its unit; spatial_reference.h says how to measure in metres
// on worldwide data. The other arguments are ignored: pass 0, VARIANT_FALSE and null.
struct ILocationQuery : Unused<IUnknown, 3, 29> {
  static constexpr Guid iid{"EA7AB50B-1A9D-11D6-9FA9-00C04F6BDF0D"};
  virtual HRESULT FindLocations(int32_t options, double tolerance, IPoint* point, VARIANT_BOOL, int32_t* unused,
                                IEnumLocation** locations) noexcept = 0;
};

struct ISplitInformation : Unused<slots::ResetSplits, 11, 22> {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E812"};
  virtual HRESULT get_SplitHappened(VARIANT_BOOL* happened) noexcept = 0;
};
struct ISplitAtDistances : Unused<IUnknown, 3, 35> {
  static constexpr Guid iid{"F4737332-F6B7-11D3-9F6A-00C04F6BDD7F"};
  virtual HRESULT SplitAtDistances(int32_t count, const double* distances, VARIANT_BOOL asRatio,
                                   VARIANT_BOOL createParts, ISplitInformation** result) noexcept = 0;
};
struct ISplitAtPoints : IUnknown {
  static constexpr Guid iid{"05E935F6-4A25-44DB-B931-8FFB1DC2DC8F"};
  virtual HRESULT SplitAtPoints(IEnumVertex* points, VARIANT_BOOL project, VARIANT_BOOL createParts, double cutoff,
                                ISplitInformation** result) noexcept = 0;
};

// --- Moving --------------------------------------------------------------------------------------

struct ITransform2D : IUnknown {
  static constexpr Guid iid{"3BE78AD0-886E-11D1-BC78-0000F875BCCE"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Move(ILine* vector) noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Rotate(IPoint* origin, double angle) noexcept = 0;  // radians, counterclockwise
  virtual HRESULT Transform(int32_t direction, IUnknown* transformation) noexcept = 0;
};
// A transformation that applies itself to a geometry.
struct IGeometryTransformation : IUnknown {
  static constexpr Guid iid{"6CC6CAC0-5B9D-4794-BB13-5A1891F9B416"};
  virtual HRESULT TransformGeometry(int32_t direction, IGeometry* geometry) noexcept = 0;
};

// The inner object that the library's geometry server aggregates.
inline constexpr Guid CLSID_InnerGeometryServer{"0C38B104-A3A8-4BDE-858F-4231430F2101"};

}  // namespace vorn

// Geometries: their common interfaces, their types, and how they are serialized and compared. Simplifying,
// splitting and moving are in geometry_editing.h.
#pragma once

#include <limits>

#include <vorn/query.h>
#include <vorn/schema.h>
#include <vorn/spatial_reference.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumVertex;
struct IEnvelope;
struct IPoint;

struct WKSPoint {
  double X, Y;
  friend bool operator==(const WKSPoint&, const WKSPoint&) = default;
};

// A rectangle, empty by default. The rectangle of a single point is not empty, although its area is 0.
struct WKSEnvelope {
  double XMin = std::numeric_limits<double>::quiet_NaN();
  double YMin = XMin;
  double XMax = XMin;
  double YMax = XMin;

  bool IsEmpty() const noexcept { return !(XMin == XMin && YMin == YMin && XMax == XMax && YMax == YMax); }
  double Area() const noexcept { return IsEmpty() ? 0.0 : (XMax - XMin) * (YMax - YMin); }
  bool Intersects(const WKSEnvelope& other) const noexcept {  // false if either is empty
    return XMin <= other.XMax && other.XMin <= XMax && YMin <= other.YMax && other.YMin <= YMax;
  }
  bool Contains(const WKSEnvelope& other) const noexcept {
    return XMin <= other.XMin && other.XMax <= XMax && YMin <= other.YMin && other.YMax <= YMax;
  }
};

// The base of all geometries. A new geometry is empty and has no spatial reference. Methods change a geometry in
// place. Geometries that are passed as arguments must have been created by this library.
//
// Every geometry also implements IClone, IPersistStream, IXMLSerialize and IRelationalOperator. IClone::IsEqual
// compares coordinates exactly and ignores the spatial reference.
struct IGeometry : IUnknown {
  static constexpr Guid iid{"1B07790D-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT get_GeometryType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;  // S_OK and null if none
  // Declares which system the coordinates are in, without changing them; Project converts them. May be null.
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) noexcept = 0;
  virtual HRESULT SetEmpty() noexcept = 0;
  virtual HRESULT QueryEnvelope(IEnvelope* envelope) noexcept = 0;  // writes the bounds to the caller's envelope
  virtual HRESULT get_Envelope(IEnvelope** envelope) noexcept = 0;  // returns the bounds as a new envelope
  // Converts X and Y to another system and adopts `reference`. If the geometry has no reference, or the systems
  // are the same, the coordinates stay as they are. Null changes nothing. If a vertex cannot be projected, the
  // method fails and the geometry is unchanged. For long segments and the edges of maps, see spatial_reference.h.
  virtual HRESULT Project(ISpatialReference* reference) noexcept = 0;
  // Rounds X and Y to the reference's grid (see ISpatialReferenceResolution). Does nothing without a reference.
  virtual HRESULT SnapToSpatialReference() noexcept = 0;
  virtual HRESULT Reserved13() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
};

struct IEnvelopeQuery : IGeometry {
  static constexpr Guid iid{"D034F81B-7137-40A6-90EA-D88968C33E60"};
  virtual HRESULT Reserved15() noexcept { return E_NOTIMPL; }
  virtual HRESULT QueryWKSEnvelope(WKSEnvelope* envelope) noexcept = 0;
};
// Tracks whether the coordinates have changed since the flag was last reset.
struct IChangeMark : IEnvelopeQuery {
  static constexpr Guid iid{"C4C70B7A-DFBA-4892-86CD-A9100357409B"};
  virtual HRESULT get_IsModified(VARIANT_BOOL* modified) noexcept = 0;
  virtual HRESULT put_IsModified(VARIANT_BOOL modified) noexcept = 0;
};
struct ITransformedProjection : IChangeMark {
  static constexpr Guid iid{"134B247E-83F6-471C-9AD1-11C35312D5EF"};
  virtual HRESULT Reserved19() noexcept { return E_NOTIMPL; }
  // `transformation` must be null (otherwise E_INVALIDARG): the best one for the two systems is chosen. With
  // `densify`, a polyline or polygon gets more vertices, so that it follows the true course of its segments. It
  // loses its Z and M, and whatever the other system cannot represent.
  virtual HRESULT ProjectEx(ISpatialReference* reference, int32_t direction, IUnknown* transformation,
                            VARIANT_BOOL densify, void*, void*, int32_t) noexcept = 0;
};

// --- Z and M values ------------------------------------------------------------------------------

// A vertex of a Z-aware geometry may still have no Z, which reads as NaN.
struct IZAware : IUnknown {
  static constexpr Guid iid{"EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D"};
  virtual HRESULT get_ZAware(VARIANT_BOOL* aware) noexcept = 0;
  virtual HRESULT put_ZAware(VARIANT_BOOL aware) noexcept = 0;
  virtual HRESULT get_HasAllZs(VARIANT_BOOL* valid) noexcept = 0;
};
struct IMAware : IUnknown {
  static constexpr Guid iid{"52C59396-D744-11D2-9F34-00C04F6BDF06"};
  virtual HRESULT get_MAware(VARIANT_BOOL* aware) noexcept = 0;
  virtual HRESULT put_MAware(VARIANT_BOOL aware) noexcept = 0;
};

// --- Geometry types ------------------------------------------------------------------------------

// A point is empty until it has both X and Y; a missing coordinate reads as NaN. Setting X or Y to infinity fails
// with E_INVALIDARG.
struct IPoint : IGeometry {
  static constexpr Guid iid{"1B077915-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT QueryCoords(double* x, double* y) noexcept = 0;
  virtual HRESULT PutCoords(double x, double y) noexcept = 0;
  virtual HRESULT get_X(double* x) noexcept = 0;
  virtual HRESULT put_X(double x) noexcept = 0;
  virtual HRESULT get_Y(double* y) noexcept = 0;
  virtual HRESULT put_Y(double y) noexcept = 0;
  virtual HRESULT get_Z(double* z) noexcept = 0;  // NaN if none
  virtual HRESULT put_Z(double z) noexcept = 0;   // error::GeometryHasNoZ unless the point is Z-aware
  virtual HRESULT get_M(double* m) noexcept = 0;
  virtual HRESULT put_M(double m) noexcept = 0;  // E_INVALIDARG unless the point is M-aware
};
inline constexpr Guid CLSID_Point{"00A5CB41-52DA-11D0-A8F2-00608C85EDE5"};

struct IMultipoint : IGeometry {
  static constexpr Guid iid{"032277B2-5704-11D1-8352-0000F8775BE9"};
};
inline constexpr Guid CLSID_Multipoint{"00A5CB40-52DA-11D0-A8F2-00608C85EDE5"};

// A line, or the boundary of a polygon. Lengths are planar, in the unit of the coordinate system. The start and
// end points are copies; for an empty curve, their getters return E_FAIL.
struct ICurve : IGeometry {
  static constexpr Guid iid{"1B077916-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT get_Length(double* length) noexcept = 0;
  virtual HRESULT get_StartPoint(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_EndPoint(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved21() noexcept { return E_NOTIMPL; }
  // Sets `point` to the position at `distance` from the start, clamped to the curve. With `asRatio`, the distance
  // is a fraction of the length. `extension` must be 0.
  virtual HRESULT QueryPointAlong(int32_t extension, double distance, VARIANT_BOOL asRatio, IPoint* point) noexcept = 0;
};

struct IPolyline : Unused<ICurve, 23, 32> {
  static constexpr Guid iid{"F2485894-4CBD-11D1-834E-0000F8775BE9"};
  // Splits the line where it is closest to the point. If `project` is false, the point must lie on the line. The new
  // vertex is the point itself, if the line misses it by no more than rounding to the grid explains.
  virtual HRESULT SplitAtPoint(IPoint* point, VARIANT_BOOL project, VARIANT_BOOL createPart, VARIANT_BOOL* happened,
                               int32_t* newPart, int32_t* newSegment) noexcept = 0;
  virtual HRESULT Reserved34() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved35() noexcept { return E_NOTIMPL; }
  virtual HRESULT SimplifyLine() noexcept = 0;  // does not split the line where it crosses itself
};
struct IPolylineSimplify : Unused<IPolyline, 37, 40> {
  static constexpr Guid iid{"DA17CA7A-4C0E-410A-BE7D-8E0E274475A2"};
  virtual HRESULT Simplify() noexcept = 0;
  virtual HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept = 0;
};
inline constexpr Guid CLSID_Polyline{"30707210-52D5-11D0-A8F2-00608C85EDE5"};

// Build a polygon from rings with IGeometryCollection, or from points with IPointCollection. Rings close
// automatically and may have any order and direction; a ring inside another ring is a hole, and a ring that fills a
// hole is another part. To join polygons, add the rings of one to the other, and call SimplifyPolygon. Their common
// border may differ by up to half the XY tolerance. A polygon that lies inside the other one cannot be joined in this
// way, because its border would be a hole.
struct IPolygon : Unused<ICurve, 23, 40> {
  static constexpr Guid iid{"A4C490B8-9441-11D0-82F7-0000F8034032"};
  virtual HRESULT SimplifyPolygon() noexcept = 0;
};
inline constexpr Guid CLSID_Polygon{"00A5CB42-52DA-11D0-A8F2-00608C85EDE5"};

// A path is one part of a polyline, and a ring is one part of a polygon.
inline constexpr Guid CLSID_Path{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E801"};
inline constexpr Guid CLSID_Ring{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E802"};

// A rectangle. The bounds are kept as they are set, even if a minimum exceeds its maximum. The envelope is empty
// until all four are set. The Z bounds are NaN unless it is Z-aware.
struct IEnvelope : IGeometry {
  static constexpr Guid iid{"1B077914-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT get_Width(double* width) noexcept = 0;
  virtual HRESULT Reserved16() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_Height(double* height) noexcept = 0;
  virtual HRESULT Reserved18() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved19() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_LowerLeft(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved22() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved23() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved24() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_UpperRight(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved26() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved27() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved28() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_XMin(double* x) noexcept = 0;
  virtual HRESULT put_XMin(double x) noexcept = 0;
  virtual HRESULT get_YMin(double* y) noexcept = 0;
  virtual HRESULT put_YMin(double y) noexcept = 0;
  virtual HRESULT get_XMax(double* x) noexcept = 0;
  virtual HRESULT put_XMax(double x) noexcept = 0;
  virtual HRESULT get_YMax(double* y) noexcept = 0;
  virtual HRESULT put_YMax(double y) noexcept = 0;
  virtual HRESULT Reserved37() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved38() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved39() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved40() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_ZMin(double* z) noexcept = 0;
  virtual HRESULT put_ZMin(double z) noexcept = 0;
  virtual HRESULT get_ZMax(double* z) noexcept = 0;
  virtual HRESULT put_ZMax(double z) noexcept = 0;
  virtual HRESULT Union(IEnvelope* other) noexcept = 0;      // grows to include `other`
  virtual HRESULT Intersect(IEnvelope* other) noexcept = 0;  // shrinks to the overlap; empty if there is none
  virtual HRESULT Reserved47() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved48() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved49() noexcept { return E_NOTIMPL; }
  // Moves each side outwards by `dx` or `dy`. With `asRatio`, multiplies the width and height by them instead.
  virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) noexcept = 0;
  virtual HRESULT Reserved51() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved52() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved53() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved54() noexcept { return E_NOTIMPL; }
  virtual HRESULT QueryWKSCoords(WKSEnvelope* bounds) noexcept = 0;
  virtual HRESULT PutWKSCoords(const WKSEnvelope* bounds) noexcept = 0;
};
inline constexpr Guid CLSID_Envelope{"30707212-52D5-11D0-A8F2-00608C85EDE5"};

inline constexpr Guid CLSID_Line{"6F4E63E0-5AB4-11D0-A8F6-00608C85EDE5"};

// Returns the class id for a geometry type, or an all-zero id if the type has no class.
constexpr Guid geometryClassId(vornGeometryType type) noexcept {
  switch (type) {
    case vornGeometryPoint:
      return CLSID_Point;
    case vornGeometryMultipoint:
      return CLSID_Multipoint;
    case vornGeometryPolyline:
      return CLSID_Polyline;
    case vornGeometryPolygon:
      return CLSID_Polygon;
    case vornGeometryEnvelope:
      return CLSID_Envelope;
    case vornGeometryPath:
      return CLSID_Path;
    case vornGeometryRing:
      return CLSID_Ring;
    case vornGeometryLine:
      return CLSID_Line;
    default:
      return {};
  }
}

// --- Measures and members ------------------------------------------------------------------------

struct IArea : IUnknown {
  static constexpr Guid iid{"6039E192-4CC8-11D1-834E-0000F8775BE9"};
  virtual HRESULT get_Area(double* area) noexcept = 0;
  virtual HRESULT get_Centroid(IPoint** centroid) noexcept = 0;
};
struct ILength3D : IUnknown {
  static constexpr Guid iid{"AC4D3DA2-4B76-48DD-B393-2468452CA30D"};
  virtual HRESULT get_Length3D(double* length) noexcept = 0;
};

// The paths of a polyline or the rings of a polygon. Parts can only be appended: pass null for `before` and
// `after`. An empty geometry becomes Z-aware or M-aware if its first part is, and takes over the part's spatial
// reference if it has none. A bad index, or a part of the wrong type, fails with E_INVALIDARG.
struct IGeometryCollection : IUnknown {
  static constexpr Guid iid{"C801565E-99CA-11D0-82F7-0000F8034032"};
  virtual HRESULT get_GeometryCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Geometry(int32_t index, IGeometry** part) noexcept = 0;  // returns a copy
  // Appends a copy of the part's coordinates, without projecting them.
  virtual HRESULT AddGeometry(IGeometry* part, const VARIANT* before, const VARIANT* after) noexcept = 0;
};
// The vertices of a multipoint, line or polygon. Points are copied in and out, and are not projected. They are
// appended to the last part: pass null for `before` and `after`. The closing vertex of a ring is not counted. A
// bad index or an empty point fails with E_INVALIDARG.
struct IPointCollection : IUnknown {
  static constexpr Guid iid{"DE08A214-4FC2-11D1-834E-0000F8775BE9"};
  virtual HRESULT get_PointCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Point(int32_t index, IPoint** point) noexcept = 0;
  virtual HRESULT AddPoint(IPoint* point, const VARIANT* before, const VARIANT* after) noexcept = 0;
  virtual HRESULT AddWKSPoints(int32_t count, const WKSPoint* points) noexcept = 0;
  virtual HRESULT QueryWKSPoints(int32_t index, int32_t count, WKSPoint* points) noexcept = 0;
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved13() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_EnumVertices(IEnumVertex** vertices) noexcept = 0;
};
struct IEnumVertex : IUnknown {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E810"};
  virtual HRESULT Next(IPoint** point, int32_t* part, int32_t* vertex) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// --- Bytes ---------------------------------------------------------------------------------------

// The binary format in which shapes are stored (layers/geometry/formats/blob.h). It begins with the bounds and has
// no spatial reference.
struct IGeometryBytes : IUnknown {
  static constexpr Guid iid{"7B91FF70-53A9-11D0-A8F3-00608C85EDE5"};
  // Replaces the geometry's coordinates and resets its IChangeMark flag. If the bytes are damaged or describe
  // another geometry type, the method fails and changes nothing.
  virtual HRESULT ImportBytes(const void* data, uint32_t size) noexcept = 0;
  virtual HRESULT get_ByteCount(int32_t* count) noexcept = 0;
  virtual HRESULT ExportArray(SAFEARRAY** bytes) noexcept = 0;
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT ExportBytes(int32_t size, void* data) noexcept = 0;  // `size` must equal get_ByteCount
};

// --- Relations -----------------------------------------------------------------------------------

// Tests the spatial relation to another geometry. Neither is projected, so both must be in the same coordinate
// system. Z and M values are ignored.
struct IRelationalOperator : IUnknown {
  static constexpr Guid iid{"1B07790E-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT Coincides(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;  // points use the XY tolerance
  virtual HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Touches(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Crosses(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Within(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;    // this lies within the other
  virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;  // the other lies within this
  // Matches a DE-9IM pattern: nine characters out of T, F, *, 0, 1 and 2, which describe how this geometry's
  // interior, boundary and exterior intersect those of the other.
  virtual HRESULT Relation(IGeometry* other, BSTR pattern, VARIANT_BOOL* result) noexcept = 0;
};

// The spatial condition of a search, prepared once and evaluated for every row. The shapes and the filter geometry
// must be in the same coordinate system.
struct ISpatialTest : IUnknown {
  static constexpr Guid iid{"3E8A51D6-40C7-4C0B-B3E2-9D61F0A7C501"};
  // `pattern` is used only for vornSpatialRelRelation.
  virtual HRESULT Init(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern) noexcept = 0;
  // Returns the rectangle that every matching shape intersects, or S_FALSE if any shape may match.
  virtual HRESULT QuerySearchBounds(WKSEnvelope* bounds) noexcept = 0;
  // Tests a shape in its stored format, checking its bounds first. A missing or empty shape does not pass.
  virtual HRESULT PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept = 0;
  virtual HRESULT Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept = 0;
};
inline constexpr Guid CLSID_SpatialTest{"3E8A51D6-40C7-4C0B-B3E2-9D61F0A7C502"};

}  // namespace vorn

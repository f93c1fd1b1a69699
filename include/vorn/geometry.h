// Geometries: what every one of them offers, their kinds, and how they are stored and compared.
// What changes their form (simplifying, splitting, moving) is in geometry_editing.h.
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

// A rectangle; a new one is empty. That of a single point isn't, though its area is 0.
struct WKSEnvelope {
  double XMin = std::numeric_limits<double>::quiet_NaN();
  double YMin = XMin;
  double XMax = XMin;
  double YMax = XMin;

  bool IsEmpty() const noexcept { return !(XMin == XMin && YMin == YMin && XMax == XMax && YMax == YMax); }
  double Area() const noexcept { return IsEmpty() ? 0.0 : (XMax - XMin) * (YMax - YMin); }
  bool Intersects(const WKSEnvelope& other) const noexcept {  // never with an empty one
    return XMin <= other.XMax && other.XMin <= XMax && YMin <= other.YMax && other.YMin <= YMax;
  }
  bool Contains(const WKSEnvelope& other) const noexcept {
    return XMin <= other.XMin && other.XMax <= XMax && YMin <= other.YMin && other.YMax <= YMax;
  }
};

// Everything that changes a geometry works in place. They also answer IClone (equal: the same
// coordinates, wherever they lie), IPersistStream and IXMLSerialize.
struct IGeometry : IUnknown {
  static constexpr Guid iid{"1B07790D-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT get_GeometryType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;    // null: none
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;  // moves nothing
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* empty) noexcept = 0;
  virtual HRESULT SetEmpty() noexcept = 0;
  virtual HRESULT QueryEnvelope(IEnvelope* envelope) noexcept = 0;
  virtual HRESULT get_Envelope(IEnvelope** envelope) noexcept = 0;
  // Without a reference of its own, or between equal systems, the geometry takes the new reference
  // over and keeps its coordinates. Null changes nothing.
  virtual HRESULT Project(ISpatialReference* reference) noexcept = 0;
  virtual HRESULT SnapToSpatialReference() noexcept = 0;
  virtual HRESULT Reserved13() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
};

struct IEnvelopeQuery : IGeometry {
  static constexpr Guid iid{"D034F81B-7137-40A6-90EA-D88968C33E60"};
  virtual HRESULT Reserved15() noexcept { return E_NOTIMPL; }
  virtual HRESULT QueryWKSEnvelope(WKSEnvelope* envelope) noexcept = 0;
};
// Whether coordinates changed since the mark was reset.
struct IChangeMark : IEnvelopeQuery {
  static constexpr Guid iid{"C4C70B7A-DFBA-4892-86CD-A9100357409B"};
  virtual HRESULT get_IsModified(VARIANT_BOOL* modified) noexcept = 0;
  virtual HRESULT put_IsModified(VARIANT_BOOL modified) noexcept = 0;
};
struct ITransformedProjection : IChangeMark {
  static constexpr Guid iid{"134B247E-83F6-471C-9AD1-11C35312D5EF"};
  virtual HRESULT Reserved19() noexcept { return E_NOTIMPL; }
  // A null transformation: the best one between the two systems.
  virtual HRESULT ProjectEx(ISpatialReference* reference, int32_t direction, IUnknown* transformation,
                            VARIANT_BOOL angularDensify, void*, void*, int32_t) noexcept = 0;
};

// --- Z and M values ------------------------------------------------------------------------------

// A vertex of a Z-aware geometry may still lack its Z: NaN.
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

// --- Kinds of geometry ---------------------------------------------------------------------------

struct IPoint : IGeometry {
  static constexpr Guid iid{"1B077915-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT QueryCoords(double* x, double* y) noexcept = 0;
  virtual HRESULT PutCoords(double x, double y) noexcept = 0;
  virtual HRESULT get_X(double* x) noexcept = 0;
  virtual HRESULT put_X(double x) noexcept = 0;
  virtual HRESULT get_Y(double* y) noexcept = 0;
  virtual HRESULT put_Y(double y) noexcept = 0;
  virtual HRESULT get_Z(double* z) noexcept = 0;  // NaN: none
  virtual HRESULT put_Z(double z) noexcept = 0;   // error::GeometryHasNoZ unless the point is Z-aware
  virtual HRESULT get_M(double* m) noexcept = 0;
  virtual HRESULT put_M(double m) noexcept = 0;  // E_INVALIDARG unless the point is M-aware
};
inline constexpr Guid CLSID_Point{"00A5CB41-52DA-11D0-A8F2-00608C85EDE5"};

struct IMultipoint : IGeometry {
  static constexpr Guid iid{"032277B2-5704-11D1-8352-0000F8775BE9"};
};
inline constexpr Guid CLSID_Multipoint{"00A5CB40-52DA-11D0-A8F2-00608C85EDE5"};

// A line with a start and an end; also a polygon's border. Lengths are planar, in the system's unit.
struct ICurve : IGeometry {
  static constexpr Guid iid{"1B077916-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT get_Length(double* length) noexcept = 0;
  virtual HRESULT get_StartPoint(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_EndPoint(IPoint** point) noexcept = 0;
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved21() noexcept { return E_NOTIMPL; }
  // The place at a distance from the start, held to the curve; extension is 0.
  virtual HRESULT QueryPointAlong(int32_t extension, double distance, VARIANT_BOOL asRatio, IPoint* point) noexcept = 0;
};

struct IPolyline : Unused<ICurve, 23, 32> {
  static constexpr Guid iid{"F2485894-4CBD-11D1-834E-0000F8775BE9"};
  // Cuts the line where it comes nearest to the point. `project` false: only at a point on the line.
  virtual HRESULT SplitAtPoint(IPoint* point, VARIANT_BOOL project, VARIANT_BOOL createPart, VARIANT_BOOL* happened,
                               int32_t* newPart, int32_t* newSegment) noexcept = 0;
  virtual HRESULT Reserved34() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved35() noexcept { return E_NOTIMPL; }
  virtual HRESULT SimplifyLine() noexcept = 0;  // never cuts where the line crosses itself
};
struct IPolylineSimplify : Unused<IPolyline, 37, 40> {
  static constexpr Guid iid{"DA17CA7A-4C0E-410A-BE7D-8E0E274475A2"};
  virtual HRESULT Simplify() noexcept = 0;
  virtual HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept = 0;
};
inline constexpr Guid CLSID_Polyline{"30707210-52D5-11D0-A8F2-00608C85EDE5"};

// Its rings may come in any order and direction: a ring within another one is a hole in it.
struct IPolygon : Unused<ICurve, 23, 40> {
  static constexpr Guid iid{"A4C490B8-9441-11D0-82F7-0000F8034032"};
  virtual HRESULT SimplifyPolygon() noexcept = 0;
};
inline constexpr Guid CLSID_Polygon{"00A5CB42-52DA-11D0-A8F2-00608C85EDE5"};

// A polyline's or a polygon's part, or one to be added to them.
inline constexpr Guid CLSID_Path{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E801"};
inline constexpr Guid CLSID_Ring{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E802"};

// Bounds are set one by one and never put in order. Z and M bounds are NaN without Z and M.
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
  virtual HRESULT Union(IEnvelope* other) noexcept = 0;      // grows to hold the other one too
  virtual HRESULT Intersect(IEnvelope* other) noexcept = 0;  // shrinks to what both have; empty: nothing
  virtual HRESULT Reserved47() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved48() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved49() noexcept { return E_NOTIMPL; }
  // By a distance on every side, or to a multiple of its width and height.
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

// The class of a geometry type's objects; an id of zeros for a type that has none.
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

// Parts are added at the end: `before` and `after` are null or "missing". The first brings its Zs and Ms along.
struct IGeometryCollection : IUnknown {
  static constexpr Guid iid{"C801565E-99CA-11D0-82F7-0000F8034032"};
  virtual HRESULT get_GeometryCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Geometry(int32_t index, IGeometry** part) noexcept = 0;  // an independent object
  virtual HRESULT AddGeometry(IGeometry* part, const VARIANT* before, const VARIANT* after) noexcept = 0;  // a copy
};
// Points of a line or polygon go to its last part. A ring's closing vertex doesn't count.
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

// The form in which shapes are stored: without spatial reference, the bounds up front
// (layers/geometry/formats/blob.h reads them).
struct IGeometryBytes : IUnknown {
  static constexpr Guid iid{"7B91FF70-53A9-11D0-A8F3-00608C85EDE5"};
  // Takes the place of what the geometry holds and resets its change mark. Bytes that are damaged
  // or of another kind of geometry are refused and change nothing.
  virtual HRESULT ImportBytes(const void* data, uint32_t size) noexcept = 0;
  virtual HRESULT get_ByteCount(int32_t* count) noexcept = 0;
  virtual HRESULT ExportArray(SAFEARRAY** bytes) noexcept = 0;
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT ExportBytes(int32_t size, void* data) noexcept = 0;  // size as get_ByteCount gives it
};

// --- Relations -----------------------------------------------------------------------------------

// How this geometry lies to another one in the same system. Z and M don't count.
struct IRelationalOperator : IUnknown {
  static constexpr Guid iid{"1B07790E-38C5-11D0-92D2-00805F7C28B0"};
  virtual HRESULT Coincides(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;  // points: within the tolerance
  virtual HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Touches(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Crosses(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;
  virtual HRESULT Within(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;    // this lies within the other
  virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* result) noexcept = 0;  // the other lies within this
  // Nine characters of T, F, *, 0, 1 and 2: how the interiors, borders and outsides meet, this one's first.
  virtual HRESULT Relation(IGeometry* other, BSTR pattern, VARIANT_BOOL* result) noexcept = 0;
};

// A search's spatial condition, made once and asked for every row. Shapes and filter lie in one system.
struct ISpatialTest : IUnknown {
  static constexpr Guid iid{"3E8A51D6-40C7-4C0B-B3E2-9D61F0A7C501"};
  // The pattern is read for vornSpatialRelRelation only.
  virtual HRESULT Init(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern) noexcept = 0;
  // Only shapes whose bounds meet these can pass; S_FALSE: every shape has to be asked.
  virtual HRESULT QuerySearchBounds(WKSEnvelope* bounds) noexcept = 0;
  // A stored shape, judged by its bounds first. No bytes, or an empty shape: false.
  virtual HRESULT PassesBytes(const void* data, uint32_t size, VARIANT_BOOL* passes) noexcept = 0;
  virtual HRESULT Passes(IGeometry* shape, VARIANT_BOOL* passes) noexcept = 0;
};
inline constexpr Guid CLSID_SpatialTest{"3E8A51D6-40C7-4C0B-B3E2-9D61F0A7C502"};

}  // namespace vorn

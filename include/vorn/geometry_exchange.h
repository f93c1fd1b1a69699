// Exchanging geometries: their JSON and XML formats, and options for densifying or generalizing them on output.
#pragma once

#include <vorn/geometry.h>
#include <vorn/serialize.h>

namespace vorn {

// --- JSON ----------------------------------------------------------------------------------------

//   {"type": "Polyline", "hasZ": true, "coordinates": [[[0, 0, 5], [1, 1, null]]], "spatialReference": {...}}
//
// A vertex is X and Y, followed by Z if "hasZ" is true and by M if "hasM" is true. A missing Z or M is null, and
// infinities are "INF" and "-INF". The coordinates are one vertex for a Point, a list of vertices for a Multipoint
// or an Envelope, and a list of such lists for a Polyline or a Polygon. A ring repeats its first vertex at the
// end. An empty geometry has an empty list. Only the coordinates are required.
//
// This is not GeoJSON, although it looks like it. The rings of a Polygon may be separate parts, in any order, where
// GeoJSON takes every ring after the first one for a hole. Programs that read GeoJSON would show two separate triangles
// as one.
//
// The converter also implements IJSONSerializer, which streams geometries and spatial references to a writer.
namespace slots {
struct GeometryJSON : IUnknown {
  virtual HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) noexcept = 0;
  virtual HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) noexcept = 0;
  virtual HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json) noexcept = 0;  // any of the five types above
};
}  // namespace slots
struct IJSONConverterGeometry : Unused<slots::GeometryJSON, 6, 12> {
  static constexpr Guid iid{"7CC69669-7023-4DD6-9CDC-3A75325673D7"};
  // The unnamed parameters are ignored.
  virtual HRESULT ReadPoint(IJSONObject* json, IGeometry** point) noexcept = 0;
  virtual HRESULT ReadMultipoint(IJSONObject* json, int32_t, void*, IGeometry** multipoint) noexcept = 0;
  virtual HRESULT ReadPolygon(IJSONObject* json, int32_t, void*, IGeometry** polygon) noexcept = 0;
  virtual HRESULT ReadPolyline(IJSONObject* json, int32_t, void*, IGeometry** polyline) noexcept = 0;
  virtual HRESULT ReadEnvelope(IJSONObject* json, IEnvelope** envelope) noexcept = 0;
};
inline constexpr Guid CLSID_GeometryJSONConverter{"AD041A31-21A7-4FB7-9309-3836A7333E6C"};

// --- XML -----------------------------------------------------------------------------------------

// A shape in an XML document, which other programs may read and write:
//
//   <Shape xmlns:vorn="http://www.vorn.example/schemas/current"
//          xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xsi:type="vorn:Polyline">
//     <HasZ>true</HasZ>
//     <Coordinates>0 0 5.25, 1 1 nan; 7 7 5, 8 8 5</Coordinates>
//     <SpatialReference xsi:type="vorn:SpatialReference"><Definition>EPSG:32632</Definition></SpatialReference>
//   </Shape>
//
// The type is Point, Multipoint, Polyline, Polygon or Envelope. A vertex is X and Y, followed by Z if HasZ is true and
// by M if HasM is true. Spaces separate its numbers, commas the vertices, and semicolons the parts of a Polyline or the
// rings of a Polygon. A missing Z or M is "nan", and infinities are "inf" and "-inf". A ring repeats its first vertex
// at the end. Rings may be in any order and direction: one inside another is a hole. An Envelope has two vertices,
// which are its lower left and upper right corners. The Coordinates of an empty geometry are empty. Only the type and
// the coordinates are required.

// With this flag set, geometries are written without their spatial reference, because the field defines it.
inline constexpr char16_t c_bstr_xml_serialize_NoSpatialReference[] = u"NoSpatialReference";

// With this flag set, a record writer gives each shape a type from kXmlByteTypes and one child element that holds
// its IGeometryBytes. Geometries can read this format, but do not write it themselves.
inline constexpr char16_t c_bstr_xml_serialize_XMLBinary[] = u"XMLBinary";
inline constexpr char16_t c_bstr_xml_element_Bytes[] = u"Bytes";
struct XmlByteType {
  vornGeometryType type;
  const char16_t* name;
};
inline constexpr XmlByteType kXmlByteTypes[] = {
    {vornGeometryPoint, u"PointB"},     {vornGeometryMultipoint, u"MultipointB"}, {vornGeometryPolyline, u"PolylineB"},
    {vornGeometryPolygon, u"PolygonB"}, {vornGeometryMultiPatch, u"MultiPatchB"},
};

// --- Vertices ------------------------------------------------------------------------------------

// How the geometries of a result are processed before they are written.
struct IGeometryResultOptions : IUnknown {
  static constexpr Guid iid{"F0FCF561-C0DF-4D3C-A562-51063550522D"};
  virtual HRESULT get_DensifyGeometries(VARIANT_BOOL* densify) noexcept = 0;
  virtual HRESULT put_DensifyGeometries(VARIANT_BOOL densify) noexcept = 0;
  virtual HRESULT get_MaximumSegmentLength(double* length) noexcept = 0;  // -1: not set
  virtual HRESULT put_MaximumSegmentLength(double length) noexcept = 0;
  virtual HRESULT get_MaximumDeviation(double* deviation) noexcept = 0;  // of a segment from its curve
  virtual HRESULT put_MaximumDeviation(double deviation) noexcept = 0;
  virtual HRESULT get_GeneralizeGeometries(VARIANT_BOOL* generalize) noexcept = 0;
  virtual HRESULT put_GeneralizeGeometries(VARIANT_BOOL generalize) noexcept = 0;
  virtual HRESULT get_MaximumAllowableOffset(double* offset) noexcept = 0;
  virtual HRESULT put_MaximumAllowableOffset(double offset) noexcept = 0;
};

}  // namespace vorn

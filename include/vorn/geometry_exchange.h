// Geometries on their way to others: as JSON, in the records of an XML document, with more or fewer vertices.
#pragma once

#include <vorn/geometry.h>
#include <vorn/serialize.h>

namespace vorn {

// --- JSON ----------------------------------------------------------------------------------------

//   {"type": "Polyline", "hasZ": true, "coordinates": [[[0, 0, 5], [1, 1, null]]], "spatialReference": {...}}
//
// A vertex is X and Y, then Z with "hasZ" and M with "hasM"; null stands for a missing Z or M, "INF" and
// "-INF" for numbers without an end. The coordinates of a Point are its vertex, those of a Multipoint and
// an Envelope a list of vertices, those of a Polyline and a Polygon a list of such lists. Rings end
// where they begin. An empty geometry has an empty list. Only the coordinates are required.
//
// The converter is an IJSONSerializer too, which writes geometries and spatial references as they come.
namespace slots {
struct GeometryJSON : IUnknown {
  virtual HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) noexcept = 0;
  virtual HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) noexcept = 0;
  virtual HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json) noexcept = 0;  // of the five kinds
};
}  // namespace slots
struct IJSONConverterGeometry : Unused<slots::GeometryJSON, 6, 12> {
  static constexpr Guid iid{"7CC69669-7023-4DD6-9CDC-3A75325673D7"};
  // Arguments without a name are not used.
  virtual HRESULT ReadPoint(IJSONObject* json, IGeometry** point) noexcept = 0;
  virtual HRESULT ReadMultipoint(IJSONObject* json, int32_t, void*, IGeometry** multipoint) noexcept = 0;
  virtual HRESULT ReadPolygon(IJSONObject* json, int32_t, void*, IGeometry** polygon) noexcept = 0;
  virtual HRESULT ReadPolyline(IJSONObject* json, int32_t, void*, IGeometry** polyline) noexcept = 0;
  virtual HRESULT ReadEnvelope(IJSONObject* json, IEnvelope** envelope) noexcept = 0;
};
inline constexpr Guid CLSID_GeometryJSONConverter{"AD041A31-21A7-4FB7-9309-3836A7333E6C"};

// --- XML -----------------------------------------------------------------------------------------

// Under this flag geometries write themselves without their spatial reference: the field has it.
inline constexpr char16_t c_bstr_xml_serialize_NoSpatialReference[] = u"NoSpatialReference";

// Under this one, who writes records gives each value of the shape field a type of kXmlByteTypes and one
// child with its IGeometryBytes. Geometries don't write this form themselves, but they read it.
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

// What is done to the geometries of a result before they are written; see core/tables/geometry_options.h.
struct IGeometryResultOptions : IUnknown {
  static constexpr Guid iid{"F0FCF561-C0DF-4D3C-A562-51063550522D"};
  virtual HRESULT get_DensifyGeometries(VARIANT_BOOL* densify) noexcept = 0;
  virtual HRESULT put_DensifyGeometries(VARIANT_BOOL densify) noexcept = 0;
  virtual HRESULT get_MaximumSegmentLength(double* length) noexcept = 0;  // -1: not set
  virtual HRESULT put_MaximumSegmentLength(double length) noexcept = 0;
  virtual HRESULT get_MaximumDeviation(double* deviation) noexcept = 0;  // of segments from the curve they replace
  virtual HRESULT put_MaximumDeviation(double deviation) noexcept = 0;
  virtual HRESULT get_GeneralizeGeometries(VARIANT_BOOL* generalize) noexcept = 0;
  virtual HRESULT put_GeneralizeGeometries(VARIANT_BOOL generalize) noexcept = 0;
  virtual HRESULT get_MaximumAllowableOffset(double* offset) noexcept = 0;
  virtual HRESULT put_MaximumAllowableOffset(double offset) noexcept = 0;
};

}  // namespace vorn

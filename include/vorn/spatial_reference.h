// Spatial references: a coordinate system with its tolerances and resolution. X is always the longitude or
// easting.
//
// Projecting a shape (IGeometry::Project, and storing or reading it in another system) converts its vertices and joins
// them by straight lines again. But a straight line of one system is a curve in another, so the middle of a segment may
// be off by 200 m if it is 100 km long, and by 20 km if it is 1000 km long. Where that matters, call
// IVertexDensity::Densify first.
//
// Vertices are added only at the edge of the target's map, such as the date line. A polyline or polygon that crosses it
// is cut there, and a polygon around a pole follows the edge of that pole. Heights and measures are interpolated at the
// cuts. A geometry of one part (a path, ring or line) cannot be cut. In a geographic target, the longitudes of
// all other geometries are between -180 and 180 degrees. A map around one pole has no place for the other, so
// projecting a polygon around that one returns E_FAIL. Shapes are not cut at the gaps of an interrupted map, such as
// ESRI:54052, so the area of a polygon that crosses a gap is wrong there.
//
// Distances, lengths and areas are planar, in the unit of the system. To measure metres from a place on worldwide data,
// project the shapes to an equidistant system around it. CreateFromText makes one from a text like this:
//
//   PROJCS["Around Berlin", GEOGCS["WGS 84", DATUM["WGS_1984", SPHEROID["WGS 84", 6378137, 298.257223563]],
//     PRIMEM["Greenwich", 0], UNIT["degree", 0.0174532925199433]], PROJECTION["Azimuthal_Equidistant"],
//     PARAMETER["latitude_of_center", 52.5], PARAMETER["longitude_of_center", 13.4], UNIT["metre", 1]]
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

struct IGeometry;
struct WKSEnvelope;

// Create one with ISpatialReferenceMaker; a new CLSID_SpatialReference object has an unknown system. Geometries
// and feature classes share their reference, so clone it before changing it. IClone::IsEqual compares the system,
// tolerances, resolution and precision.
struct ISpatialReference : IUnknown {
  static constexpr Guid iid{"4434D680-F4DA-11D1-BCA6-0000F875BCCE"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_FactoryCode(uint32_t* code) noexcept = 0;  // such as 4326; 0 if the system has no code
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasXYPrecision(VARIANT_BOOL* has) noexcept = 0;  // whether shapes are snapped to a grid
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasMPrecision(VARIANT_BOOL* has) noexcept = 0;
};

// Compares only the coordinate systems. `options` is ignored, and a null `other` does not match.
struct ISpatialReferenceMatch : IUnknown {
  static constexpr Guid iid{"75F37757-465C-43B1-AFE8-8A4FDCB02839"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Matches(ISpatialReference* other, int32_t options, VARIANT_BOOL* matches) noexcept = 0;
};

// The distance within which two positions count as the same, in the unit of the system. The default XY tolerance
// is the equivalent of 1 mm. A tolerance must be positive and finite (E_INVALIDARG).
struct ISpatialReferenceTolerance : IUnknown {
  static constexpr Guid iid{"587DC301-2766-4597-A3E5-9FA152329EB8"};
  virtual HRESULT CompleteTolerances() noexcept = 0;  // sets missing tolerances to their defaults
  virtual HRESULT SetDefaultXYTolerance() noexcept = 0;
  virtual HRESULT get_XYTolerance(double* tolerance) noexcept = 0;
  virtual HRESULT put_XYTolerance(double tolerance) noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT SetDefaultZTolerance() noexcept = 0;
  virtual HRESULT get_ZTolerance(double* tolerance) noexcept = 0;
  virtual HRESULT put_ZTolerance(double tolerance) noexcept = 0;
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  virtual HRESULT SetDefaultMTolerance() noexcept = 0;
  virtual HRESULT get_MTolerance(double* tolerance) noexcept = 0;
  virtual HRESULT put_MTolerance(double tolerance) noexcept = 0;
};

struct ISpatialReferencePrecision : IUnknown {
  static constexpr Guid iid{"A1B0D8B3-474C-4FAB-808E-0A3C5C498B1B"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_IsHighPrecision(VARIANT_BOOL* high) noexcept = 0;
  virtual HRESULT put_IsHighPrecision(VARIANT_BOOL high) noexcept = 0;
};

// The spacing of the grid that X and Y are snapped to when a shape is assigned to a feature. By default it is a
// tenth of the XY tolerance, rounded down to a power of ten: 0.0001 in metres or feet, and 1e-10 in degrees.
// Stored coordinates may therefore differ from the input by half of that. For another grid, call put_XYResolution
// before creating the feature class.
struct ISpatialReferenceResolution : IUnknown {
  static constexpr Guid iid{"833AC5B9-20E3-4896-8D55-770F4E90A2E4"};
  virtual HRESULT CompleteResolution() noexcept = 0;  // sets a missing resolution to the default
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT SetDefaultResolution() noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT put_XYResolution(double step) noexcept = 0;  // must be positive and finite (E_INVALIDARG)
  virtual HRESULT get_XYResolution(double* step) noexcept = 0;
};

// The authority that assigned the system's code. Only systems that have a code implement this interface.
struct ISpatialReferenceAuthority : IUnknown {
  static constexpr Guid iid{"D2F20DAC-5CA7-4B58-BDDB-309FDD0E364A"};
  virtual HRESULT get_CodeSpace(BSTR* name) noexcept = 0;
  virtual HRESULT get_Version(BSTR* version) noexcept = 0;
  virtual HRESULT get_Code(int32_t* code) noexcept = 0;
};

// Exports the system as well-known text, which ISpatialReferenceMaker::CreateFromText accepts.
struct ISpatialReferenceText : IUnknown {
  static constexpr Guid iid{"F90E304C-A0F7-4A7D-9F62-25FD2A5C96AF"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT ExportToText(BSTR* text, int32_t* length) noexcept = 0;  // `length` may be null
};

// The full coordinate range of a geographic system.
struct ISpatialReferenceHorizon : Unused<IUnknown, 3, 34> {
  static constexpr Guid iid{"F78B2A38-89C4-11D4-9F9F-00C04F6BC8E8"};
  virtual HRESULT QueryHorizon(WKSEnvelope* horizon) noexcept = 0;
};

struct IUnit : IUnknown {
  static constexpr Guid iid{"57B3C70E-2A64-4A5B-8C0F-6A7D3B3A9E01"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_ConversionFactor(double* factor) noexcept = 0;  // metres or radians in one unit
};

// --- Kinds of system: a reference implements only the interface of its own kind ------------------

struct IProjectedCoordinateSystem : Unused<ISpatialReference, 14, 30> {
  static constexpr Guid iid{"A690307D-6C11-43A1-966A-9E8DB0672033"};
  virtual HRESULT get_GeographicCoordinateSystem(ISpatialReference** system) noexcept = 0;
  virtual HRESULT Reserved32() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved33() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_LinearUnit(IUnit** unit) noexcept = 0;
};
struct IGeographicCoordinateSystem : Unused<ISpatialReference, 14, 32> {
  static constexpr Guid iid{"40870D80-1DD2-11B2-BF4C-08002022F573"};
  virtual HRESULT get_AngularUnit(IUnit** unit) noexcept = 0;
};
struct IUnknownCoordinateSystem : ISpatialReference {
  static constexpr Guid iid{"B6EA1E3B-15E5-11D2-AACD-00C04FA33C20"};
};
inline constexpr Guid CLSID_SpatialReference{"6B1F2C84-9A0D-4E57-8C31-5D2E7A94B601"};

// --- Factories -----------------------------------------------------------------------------------

// CLSID_SpatialReferenceFactory implements all four interfaces below. Each call returns a new object. An unknown
// code or an invalid definition fails with error::InvalidSpatialReference.
struct ISpatialReferenceFactory : Unused<IUnknown, 3, 13> {
  static constexpr Guid iid{"6CD10B60-C4F6-11D1-BC92-0000F875BCCE"};
  virtual HRESULT CreateGeographicCoordinateSystem(int32_t code, ISpatialReference** reference) noexcept = 0;
};
struct ISpatialReferenceFactory2 : Unused<ISpatialReferenceFactory, 15, 22> {
  static constexpr Guid iid{"049CA1D5-CEE1-4C4D-B718-B465AA3A08F3"};
  virtual HRESULT CreateGeographicCoordinateSystemEx(int32_t code, ISpatialReference** reference) noexcept = 0;
};
struct ISpatialReferenceFactory3 : Unused<ISpatialReferenceFactory2, 24, 34> {
  static constexpr Guid iid{"59025A77-2CF9-4EF6-992A-1EA18F0012F0"};
  // Returns a high-precision copy of `source`. The three integers are ignored.
  virtual HRESULT CreateHighPrecision(ISpatialReference* source, int32_t, int32_t, int32_t,
                                      ISpatialReference** reference) noexcept = 0;
};
struct ISpatialReferenceMaker : IUnknown {
  static constexpr Guid iid{"1F050200-DA7F-11D3-9F60-00C04F6BDD7F"};
  // Creates a geographic or projected system from its EPSG code, such as 4326 or 32632.
  virtual HRESULT CreateFromCode(int32_t code, ISpatialReference** reference) noexcept = 0;
  // Well-known text, or "EPSG:4326". The text can name only grids that lie in the folders that PROJ searches.
  virtual HRESULT CreateFromText(BSTR text, ISpatialReference** reference) noexcept = 0;
};
inline constexpr Guid CLSID_SpatialReferenceFactory{"7B5B7020-C4F6-11D1-BC92-0000F875BCCE"};

}  // namespace vorn

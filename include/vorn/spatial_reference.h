// Where coordinates lie: a coordinate system with its tolerances. X is the longitude or easting.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

struct IGeometry;
struct WKSEnvelope;

// Two references are compared with IClone::IsEqual: system, tolerances and precision.
struct ISpatialReference : IUnknown {
  static constexpr Guid iid{"4434D680-F4DA-11D1-BCA6-0000F875BCCE"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_FactoryCode(uint32_t* code) noexcept = 0;  // 0: none
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasXYPrecision(VARIANT_BOOL* has) noexcept = 0;  // whether shapes are snapped to it
  virtual HRESULT Reserved12() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasMPrecision(VARIANT_BOOL* has) noexcept = 0;
};

// The system alone.
struct ISpatialReferenceMatch : IUnknown {
  static constexpr Guid iid{"75F37757-465C-43B1-AFE8-8A4FDCB02839"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Matches(ISpatialReference* other, int32_t options, VARIANT_BOOL* matches) noexcept = 0;
};

// How far apart two places may be and still count as one, in the system's unit.
struct ISpatialReferenceTolerance : IUnknown {
  static constexpr Guid iid{"587DC301-2766-4597-A3E5-9FA152329EB8"};
  virtual HRESULT CompleteTolerances() noexcept = 0;  // sets those that are missing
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

// The step of the grid that coordinates are snapped to.
struct ISpatialReferenceResolution : IUnknown {
  static constexpr Guid iid{"833AC5B9-20E3-4896-8D55-770F4E90A2E4"};
  virtual HRESULT CompleteResolution() noexcept = 0;  // sets what is missing
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT SetDefaultResolution() noexcept = 0;
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT put_XYResolution(double step) noexcept = 0;
  virtual HRESULT get_XYResolution(double* step) noexcept = 0;
};

// Who gave the system its number.
struct ISpatialReferenceAuthority : IUnknown {
  static constexpr Guid iid{"D2F20DAC-5CA7-4B58-BDDB-309FDD0E364A"};
  virtual HRESULT get_CodeSpace(BSTR* name) noexcept = 0;
  virtual HRESULT get_Version(BSTR* version) noexcept = 0;
  virtual HRESULT get_Code(int32_t* code) noexcept = 0;
};

// The system as text, from which the factory makes it again.
struct ISpatialReferenceText : IUnknown {
  static constexpr Guid iid{"F90E304C-A0F7-4A7D-9F62-25FD2A5C96AF"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT ExportToText(BSTR* text, int32_t* length) noexcept = 0;  // the length may be null
};

// The whole area in which the system is used.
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

// --- Kinds of system. A reference answers the interface of its own kind only. --------------------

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

// --- Making them. One object answers all four; an unknown code is error::InvalidSpatialReference. -------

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
  // The same system with high precision; the three numbers are not used.
  virtual HRESULT CreateHighPrecision(ISpatialReference* source, int32_t, int32_t, int32_t,
                                      ISpatialReference** reference) noexcept = 0;
};
struct ISpatialReferenceMaker : IUnknown {
  static constexpr Guid iid{"1F050200-DA7F-11D3-9F60-00C04F6BDD7F"};
  virtual HRESULT CreateFromCode(int32_t code, ISpatialReference** reference) noexcept = 0;  // of either kind
  virtual HRESULT CreateFromText(BSTR text, ISpatialReference** reference) noexcept = 0;
};
inline constexpr Guid CLSID_SpatialReferenceFactory{"7B5B7020-C4F6-11D1-BC92-0000F875BCCE"};

}  // namespace vorn

// What a host's display and symbols must implement for IFeatureDraw::Draw.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IGeometry;

// It is passed as an argument and never queried for, so it has no id.
struct IDisplay : Unused<IUnknown, 3, 18> {
  virtual HRESULT DrawPoint(IGeometry* point) noexcept = 0;
  virtual HRESULT Reserved20() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved21() noexcept { return E_NOTIMPL; }
  virtual HRESULT DrawPolyline(IGeometry* polyline) noexcept = 0;
  virtual HRESULT Reserved23() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved24() noexcept { return E_NOTIMPL; }
  virtual HRESULT SetSymbol(IUnknown* symbol) noexcept = 0;
};

// Implemented by a display. Without it, only polylines and markers are drawn.
struct IDraw : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"7EF23A93-F475-11D3-9F54-00C04F6BDF0D"};
  virtual HRESULT Draw(IGeometry* geometry) noexcept = 0;
};

// Marks a symbol that is drawn at one point: the centroid of an area, or the middle of a line. If an area has several
// parts, such as a country that the 180th meridian cuts, its centroid may lie outside of them.
struct IMarkerSymbol : IUnknown {
  static constexpr Guid iid{"E6BDAA7C-4D35-11D0-98BE-00805F7CED21"};
};

}  // namespace vorn

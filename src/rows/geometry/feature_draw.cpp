/*
 * Draws a feature's shape, or a geometry that the caller passes in its place, and hands redraw
 * areas to the owner of the feature's row. Draw sets the symbol, filters by phase and style, and
 * leaves the choice of the display call to drawGeometry. Failures of the display calls are
 * dropped, so S_OK does not prove that something was drawn.
 */
#include "rows/geometry/feature_draw.h"

#include <vorn/display.h>
#include <vorn/row_owner.h>

#include "rows/feature/feature.h"

namespace vorn {
namespace {

// These two return null if there is no such point.
Ref<IPoint> centroidOf(IGeometry& geometry) noexcept {
  Ref<IPoint> centroid;
  const auto area = query<IArea>(&geometry);
  return area && succeeded(area->get_Centroid(centroid.out())) ? centroid : nullptr;
}
Ref<IPoint> midpointOf(IGeometry& geometry) noexcept {
  const auto middle = create<IPoint>(CLSID_Point);
  const auto curve = query<ICurve>(&geometry);
  return middle && curve && succeeded(curve->QueryPointAlong(0, 0.5, VARIANT_TRUE, middle.get())) ? middle : nullptr;
}

// A marker symbol marks the middle of a polyline in addition to the line itself, but is all that
// is drawn for a polygon or multipatch. If these have no centroid, nothing is drawn.
void drawGeometry(IDisplay& display, IGeometry& geometry, vornGeometryType type, bool isMarker) noexcept {
  const auto drawMarker = [&](const Ref<IPoint>& point) {
    if (point) static_cast<void>(display.DrawPoint(point.get()));
  };
  if (type == vornGeometryPolyline) {
    if (isMarker) drawMarker(midpointOf(geometry));
    static_cast<void>(display.DrawPolyline(&geometry));
  } else if (isMarker && (type == vornGeometryPolygon || type == vornGeometryMultiPatch)) {
    drawMarker(centroidOf(geometry));
  } else if (const auto general = query<IDraw>(&display)) {
    static_cast<void>(general->Draw(&geometry));
  }
}

}  // namespace

HRESULT FeatureDraw::Draw(int32_t phase, IDisplay* display, IUnknown* symbol, VARIANT_BOOL isSymbolInstalled,
                          IGeometry* geometry, int32_t style) noexcept {
  if (!display) return E_UNEXPECTED;
  if (symbol && !isSymbolInstalled) static_cast<void>(display->SetSymbol(symbol));
  if (phase != vornDPGeography && phase != vornDPAnnotation && phase != vornDPSelection) return E_NOTIMPL;
  auto& shape = entry<FeatureShape>();
  const auto drawn = geometry ? Ref(geometry) : shape.heldShape();
  // A class without a shape field, or a feature without a shape, has nothing to draw, which counts
  // as success.
  if (shape.fieldIndex() == -1 || !drawn) return S_OK;
  if (style != vornDSNormal) return E_NOTIMPL;
  vornGeometryType type{};
  RETURN_IF_FAILED(drawn->get_GeometryType(&type));
  drawGeometry(*display, *drawn, type, query<IMarkerSymbol>(symbol) != nullptr);
  return S_OK;
}

HRESULT FeatureDraw::putref_RedrawArea(IRedrawArea* area) noexcept {
  const auto holder = query<IRedrawAreaHolder>(record().owner());
  if (!holder) return E_FAIL;
  RETURN_IF_FAILED(holder->putref_RedrawArea(area));
  const auto shape = entry<FeatureShape>().heldShape();
  // The holder already has the area, so a failure to add the shape is not reported.
  if (area && shape) static_cast<void>(area->AddGeometry(shape.get()));
  return S_OK;
}

HRESULT FeatureDraw::get_RedrawArea(IRedrawArea** area) noexcept {
  RETURN_IF_FAILED(clearOut(area));
  const auto holder = query<IRedrawAreaHolder>(record().owner());
  return holder ? holder->get_RedrawArea(area) : S_OK;
}

}  // namespace vorn

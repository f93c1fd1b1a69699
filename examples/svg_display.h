// A display that writes the features it is asked to draw into an SVG file. Shapes must be in metres.
// To convert others, call putref_OutputSpatialReference of the filter that searches them.
#pragma once

#include <vector>

#include <vorn/display.h>
#include <vorn/geometry.h>

#include "host.h"

namespace host {

struct Symbol final : vorn::IMarkerSymbol {
  const char* style;  // SVG attributes, such as fill='red'
  double radius = 0;  // of points
  std::string label;  // if it is set, areas are not filled but labelled

  explicit Symbol(const char* attributes) : style(attributes) {}
  vorn::HRESULT QueryInterface(const vorn::Guid& iid, void** out) noexcept override {
    *out = iid == IMarkerSymbol::iid && !label.empty() ? this : nullptr;
    return *out ? vorn::S_OK : vorn::E_NOINTERFACE;
  }
  uint32_t AddRef() noexcept override { return 1; }  // a local variable needs no reference count
  uint32_t Release() noexcept override { return 1; }
};

class SvgDisplay final : public vorn::IDisplay, public vorn::IDraw {
 public:
  SvgDisplay(const char* path, const vorn::WKSEnvelope& window) : window_(window), file_(std::fopen(path, "w")) {
    expect(file_, "The map cannot be written.");
    const double width = window.XMax - window.XMin, height = window.YMax - window.YMin;
    std::fprintf(file_, "<svg xmlns='http://www.w3.org/2000/svg' width='%.0f' height='%.0f' ", width, height);
    std::fprintf(file_, "viewBox='0 0 %.0f %.0f' ", width, height);
    std::fputs(
        "font-family='system-ui, sans-serif' font-size='19' stroke-linecap='round' stroke-linejoin='round' "
        "clip-path='inset(0 round 14px)'>",
        file_);
    std::fprintf(file_, "<rect width='%.0f' height='%.0f' fill='#f4f0e8'/><g>", width, height);
  }

  // Draws a list of names and their styles, and a scale bar, in the lower left corner.
  void drawLegend(const std::vector<std::pair<std::string, const char*>>& entries) {
    constexpr int kLine = 27, kWidth = 228;
    const int height = kLine * static_cast<int>(entries.size() + 2);
    std::fprintf(file_, "</g><g fill='#333' transform='translate(18 %.0f)'>",
                 window_.YMax - window_.YMin - height - 18);
    std::fprintf(file_, "<rect width='%d' height='%d' rx='10' fill='#fff' stroke='#d3c9b7'/>", kWidth, height);
    int y = kLine;
    for (const auto& [name, style] : entries) {
      std::fprintf(file_, "<circle cx='22' cy='%d' r='7.5' %s/>", y, style);
      drawText(42, y + 6, name);
      y += kLine;
    }
    std::fprintf(file_, "<path d='M16 %dv8h100v-8' fill='none' stroke='#333' stroke-width='2'/>", y - 4);
    drawText(126, y + 6, "100 m");
  }

  void close() {
    std::fputs("</g></svg>\n", file_);
    expect(std::fclose(file_) == 0, "The map cannot be written.");
  }

  vorn::HRESULT SetSymbol(vorn::IUnknown* symbol) noexcept override {
    symbol_ = static_cast<Symbol*>(symbol);
    std::fprintf(file_, "</g>\n<g %s>", symbol_->style);
    return vorn::S_OK;
  }
  vorn::HRESULT DrawPoint(vorn::IGeometry* middle) noexcept override {
    const auto [x, y] = placeOf(as<vorn::IPoint>(vorn::Ref(middle)));
    drawText(x, y, symbol_->label);
    return vorn::S_OK;
  }
  vorn::HRESULT DrawPolyline(vorn::IGeometry* line) noexcept override {
    drawParts(line, "");
    return vorn::S_OK;
  }
  vorn::HRESULT Draw(vorn::IGeometry* pointOrArea) noexcept override {
    if (const auto point = vorn::query<vorn::IPoint>(pointOrArea)) {
      const auto [x, y] = placeOf(point);
      std::fprintf(file_, "<circle cx='%.0f' cy='%.0f' r='%.0f'/>", x, y, symbol_->radius);
    } else {
      drawParts(pointOrArea, "z");
    }
    return vorn::S_OK;
  }

  vorn::HRESULT QueryInterface(const vorn::Guid& iid, void** out) noexcept override {
    *out = iid == IDraw::iid ? static_cast<IDraw*>(this) : nullptr;
    return *out ? vorn::S_OK : vorn::E_NOINTERFACE;
  }
  uint32_t AddRef() noexcept override { return 1; }
  uint32_t Release() noexcept override { return 1; }

 private:
  // SVG counts downwards from the upper edge.
  vorn::WKSPoint onPage(const vorn::WKSPoint& place) const { return {place.X - window_.XMin, window_.YMax - place.Y}; }
  vorn::WKSPoint placeOf(const vorn::Ref<vorn::IPoint>& point) const {
    vorn::WKSPoint place{};
    check(point->QueryCoords(&place.X, &place.Y));
    return onPage(place);
  }
  void drawText(double x, double y, const std::string& text) {
    std::string escaped;
    for (const char each : text) escaped += each == '&' ? "&amp;" : each == '<' ? "&lt;" : std::string(1, each);
    std::fprintf(file_, "<text x='%.0f' y='%.0f'>%s</text>", x, y, escaped.c_str());
  }
  void drawParts(vorn::IGeometry* shape, const char* end) {
    const auto parts = as<vorn::IGeometryCollection>(vorn::Ref(shape));
    int32_t partCount = 0;
    check(parts->get_GeometryCount(&partCount));
    std::string path;
    for (int32_t i = 0; i < partCount; ++i) {
      vorn::Ref<vorn::IGeometry> part;
      int32_t count = 0;
      check(parts->get_Geometry(i, part.out()));
      const auto vertices = as<vorn::IPointCollection>(part);
      check(vertices->get_PointCount(&count));
      std::vector<vorn::WKSPoint> points(count);
      check(vertices->QueryWKSPoints(0, count, points.data()));
      for (const vorn::WKSPoint& point : points) {
        const auto [x, y] = onPage(point);
        path += (&point == points.data() ? 'M' : ' ') + std::to_string(std::lround(x)) + ' ' +
                std::to_string(std::lround(y));
      }
      path += end;
    }
    std::fprintf(file_, "<path d='%s'/>", path.c_str());
  }

  const vorn::WKSEnvelope window_;
  std::FILE* const file_;
  Symbol* symbol_ = nullptr;
};

}  // namespace host

// A display that writes the features it is asked to draw into an SVG file. All sizes are in pixels. To draw shapes in
// another coordinate system, call putref_OutputSpatialReference of the filter that searches them.
#pragma once

#include <algorithm>
#include <fstream>
#include <vector>

#include <vorn/display.h>
#include <vorn/geometry.h>

#include "host.h"

namespace host {

struct Symbol final : vorn::IMarkerSymbol {
  const char* style;  // SVG attributes, such as fill='red' or transform='translate(8 5)'
  double radius = 0;  // of points
  std::string label;  // if it is set, it is written in place of the shape, at its middle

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
  // `window` is the area to show, in the unit of the shapes. It also determines the height of the picture.
  SvgDisplay(const std::filesystem::path& path, const vorn::WKSEnvelope& window, int width)
      : window_(window), scale_(width / (window.XMax - window.XMin)), file_(path) {
    file_.imbue(std::locale::classic());  // numbers with a decimal point
    const double height = bottom();
    file_ << "<svg xmlns='http://www.w3.org/2000/svg' width='" << width << "' height='" << height << "' viewBox='0 0 "
          << width << ' ' << height
          << "' font-family='system-ui, sans-serif' font-size='19' stroke-linecap='round' stroke-linejoin='round' "
             "clip-path='inset(0 round 14px)'><rect width='100%' height='100%' fill='#f4f0e8'/><g>";
  }

  // Draws a list of names and their styles in the lower left corner. If the shapes are in metres, it can end with a
  // scale bar of a given length.
  void drawLegend(const std::vector<std::pair<std::string, const char*>>& entries, int metres = 0) {
    constexpr int kLine = 27, kWidth = 228;
    const int height = kLine * static_cast<int>(entries.size() + (metres ? 2 : 1));
    file_ << "</g><g fill='#333' transform='translate(18 " << bottom() - height - 18 << ")'><rect width='" << kWidth
          << "' height='" << height << "' rx='10' fill='#fff' stroke='#d3c9b7'/>";
    int y = kLine;
    for (const auto& [name, style] : entries) {
      file_ << "<circle cx='22' cy='" << y << "' r='7.5' " << style << "/>";
      drawText({42, y + 6.0}, name);
      y += kLine;
    }
    if (!metres) return;
    const double length = rounded(metres * scale_);
    file_ << "<path d='M16 " << y - 4 << "v8h" << length << "v-8' fill='none' stroke='#333' stroke-width='2'/>";
    drawText({length + 26, y + 6.0},
             metres % 1000 ? std::to_string(metres) + " m" : std::to_string(metres / 1000) + " km");
  }

  void close() {
    file_ << "</g></svg>\n";
    file_.close();
    expect(bool(file_), "The map cannot be written.");
  }

  vorn::HRESULT SetSymbol(vorn::IUnknown* symbol) noexcept override {
    symbol_ = static_cast<Symbol*>(symbol);
    file_ << "</g>\n<g " << symbol_->style << '>';
    return vorn::S_OK;
  }
  vorn::HRESULT DrawPoint(vorn::IGeometry* middle) noexcept override { return Draw(middle); }
  vorn::HRESULT DrawPolyline(vorn::IGeometry* line) noexcept override {
    if (symbol_->label.empty()) drawParts(line, "");
    return vorn::S_OK;
  }
  vorn::HRESULT Draw(vorn::IGeometry* pointsOrArea) noexcept override {
    if (const auto point = vorn::query<vorn::IPoint>(pointsOrArea)) {
      vorn::WKSPoint place{};
      check(point->QueryCoords(&place.X, &place.Y));
      drawAt(onPage(place));
    } else if (vorn::query<vorn::IMultipoint>(pointsOrArea)) {
      for (const vorn::WKSPoint& place : placesOf(pointsOrArea)) drawAt(place);
    } else {
      drawParts(pointsOrArea, "z");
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
  static double rounded(double pixels) { return std::round(10 * pixels) / 10; }
  double bottom() const { return std::round((window_.YMax - window_.YMin) * scale_); }
  // SVG counts downwards from the upper edge.
  vorn::WKSPoint onPage(const vorn::WKSPoint& place) const {
    return {rounded((place.X - window_.XMin) * scale_), rounded((window_.YMax - place.Y) * scale_)};
  }
  // Returns the vertices, without those that fall on the one before.
  std::vector<vorn::WKSPoint> placesOf(const vorn::Ref<vorn::IGeometry>& shape) const {
    const auto vertices = as<vorn::IPointCollection>(shape);
    int32_t count = 0;
    check(vertices->get_PointCount(&count));
    std::vector<vorn::WKSPoint> places(count);
    check(vertices->QueryWKSPoints(0, count, places.data()));
    for (vorn::WKSPoint& place : places) place = onPage(place);
    places.erase(std::unique(places.begin(), places.end()), places.end());
    return places;
  }

  void drawAt(const vorn::WKSPoint& place) {
    if (symbol_->label.empty())
      file_ << "<circle cx='" << place.X << "' cy='" << place.Y << "' r='" << rounded(symbol_->radius) << "'/>";
    else
      drawText(place, symbol_->label);
  }
  void drawText(const vorn::WKSPoint& place, const std::string& text) {
    file_ << "<text x='" << place.X << "' y='" << place.Y << "'>";
    for (const char each : text) file_ << (each == '&' ? "&amp;" : each == '<' ? "&lt;" : std::string(1, each));
    file_ << "</text>";
  }
  void drawParts(vorn::IGeometry* shape, const char* end) {
    const auto parts = as<vorn::IGeometryCollection>(vorn::Ref(shape));
    int32_t count = 0;
    check(parts->get_GeometryCount(&count));
    file_ << "<path d='";
    for (int32_t i = 0; i < count; ++i) {
      vorn::Ref<vorn::IGeometry> part;
      check(parts->get_Geometry(i, part.out()));
      const char* separator = "M";
      for (const vorn::WKSPoint& place : placesOf(part))
        file_ << std::exchange(separator, " ") << place.X << ' ' << place.Y;
      file_ << end;
    }
    file_ << "'/>";
  }

  const vorn::WKSEnvelope window_;
  const double scale_;
  std::ofstream file_;
  Symbol* symbol_ = nullptr;
};

}  // namespace host

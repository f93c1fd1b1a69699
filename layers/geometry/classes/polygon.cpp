#include "geometry/classes/vertex_class.h"
#include "geometry/shapes/split.h"

namespace vorn::geometry {
namespace {

// How far a vertex of the cutting line may be from the border, in XY tolerances. Users' coordinates are often rounded
// to a centimetre, and projecting a line from a map in another system may add some millimetres.
constexpr double kCutToleranceFactor = 10;

// The polygons that result from Cut.
class Pieces final : public Implements<Pieces, IGeometryCollection> {
 public:
  static constexpr ClassInfo about{.name = u"Pieces"};

  HRESULT get_GeometryCount(int32_t* count) noexcept override { return answer(count, pieces_.size()); }
  HRESULT get_Geometry(int32_t index, IGeometry** piece) noexcept override {
    RETURN_IF_FAILED(clearOut(piece));
    if (index < 0 || static_cast<size_t>(index) >= pieces_.size())
      return refuse<IGeometryCollection>(E_INVALIDARG, u"The index is out of range.");
    return answer(piece, pieces_[index]);
  }
  HRESULT AddGeometry(IGeometry* piece, const VARIANT* before, const VARIANT* after) noexcept override {
    if (!piece) return E_POINTER;
    return attempt<IGeometryCollection>([&] {
      requireNoPosition(before, after);
      pieces_.emplace_back(piece);
    });
  }

 private:
  std::vector<Ref<IGeometry>> pieces_;
};

}  // namespace

class Polygon final : public PartClass<Polygon, vornGeometryPolygon, IPolygon, IArea, IPolygonTopology,
                                       Also<ISimplify, IPolygonTopology>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Polygon, .name = u"Polygon", .xmlType = u"Polygon"};

  HRESULT SimplifyPolygon() noexcept override { return Simplify(); }
  HRESULT get_Area(double* area) noexcept override {
    return produce(area, [&] { return areaOf(core_.shape); });
  }
  HRESULT get_Centroid(IPoint** centroid) noexcept override { return getCentroid(core_, centroid); }
  HRESULT Cut(IPolyline* cutter, IGeometryCollection** pieces) noexcept override {
    return produce<IPolygonTopology>(pieces, [&] {
      auto result = make<Pieces, IGeometryCollection>();
      const double tolerance = core_.reference ? kCutToleranceFactor * toleranceOf(core_) : roundingOf(core_);
      for (Shape& piece : cutBy(core_.shape, cleaned(coreOf(cutter)), tolerance)) {
        const auto polygon = makeGeometryAs<IGeometry>(std::move(piece), core_.reference);
        check(result->AddGeometry(polygon.get(), nullptr, nullptr));
      }
      return result;
    });
  }

 private:
  // Projecting moves the end of a closed line a hair from its start, and users may click twice on the same place.
  Shape cleaned(GeometryCore line) const {
    line.shape.setZAware(false);
    line.shape.setMAware(false);
    line.reference = core_.reference;
    check(snapToReference(line));
    simplify(line);
    return std::move(line.shape);
  }
};

}  // namespace vorn::geometry

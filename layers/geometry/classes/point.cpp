#include "geometry/classes/geometry_class.h"

namespace vorn::geometry {

class Point final : public GeometryClass<Point, vornGeometryPoint, IPoint, ISimplify> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Point, .name = u"Point", .xmlType = u"Point"};

  HRESULT QueryCoords(double* x, double* y) noexcept override {
    RETURN_IF_FAILED(get_X(x));
    return get_Y(y);
  }
  HRESULT PutCoords(double x, double y) noexcept override {
    if (std::isinf(x) || std::isinf(y)) return E_INVALIDARG;
    return guard([&] {
      const WKSPoint next{x, y};
      core_.modified |= !(place() == next);
      place() = next;
    });
  }
  HRESULT get_X(double* x) noexcept override { return answer(x, where().X); }
  HRESULT put_X(double x) noexcept override { return PutCoords(x, where().Y); }
  HRESULT get_Y(double* y) noexcept override { return answer(y, where().Y); }
  HRESULT put_Y(double y) noexcept override { return PutCoords(where().X, y); }
  HRESULT get_Z(double* z) noexcept override { return answer(z, core_.shape.z.empty() ? kNone : core_.shape.z[0]); }
  HRESULT put_Z(double z) noexcept override { return put(core_.shape.hasZ, core_.shape.z, z, error::GeometryHasNoZ); }
  HRESULT get_M(double* m) noexcept override { return answer(m, core_.shape.m.empty() ? kNone : core_.shape.m[0]); }
  HRESULT put_M(double m) noexcept override { return put(core_.shape.hasM, core_.shape.m, m, E_INVALIDARG); }

  HRESULT Simplify() noexcept override { return S_OK; }  // a point is always simple

 private:
  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

  WKSPoint where() const noexcept {
    return core_.shape.points.empty() ? WKSPoint{kNone, kNone} : core_.shape.points[0];
  }
  // X and Y may come one after the other: a point that has only one of them is still empty.
  WKSPoint& place() {
    Shape& shape = core_.shape;
    if (shape.points.empty()) {
      shape.makeRoomFor(1);
      shape.points.push_back({kNone, kNone});
      if (shape.hasZ) shape.z.push_back(kNone);
      if (shape.hasM) shape.m.push_back(kNone);
    }
    return shape.points[0];
  }
  HRESULT put(bool aware, std::vector<double>& values, double value, HRESULT refusal) noexcept {
    if (!aware) return refusal;
    return guard([&] {
      place();
      core_.modified |= values[0] != value;
      values[0] = value;
    });
  }
};

}  // namespace vorn::geometry

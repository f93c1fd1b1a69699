/*
 * Reads and writes the coordinates of a single vertex, with NaN standing for a value that is not
 * there. Getters leave an empty point empty, while setters create the vertex on demand and record
 * in core_.modified whether a value changed. The X and Y setters meet in PutCoords; those for Z
 * and M share put and are refused unless the shape is aware of that value.
 */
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
    // NaN has to pass this check: put_X(5) on an empty point calls PutCoords(5, NaN), which
    // creates the vertex with Y still unset.
    if (std::isinf(x) || std::isinf(y)) return refuse<IPoint>(E_INVALIDARG, u"X and Y must not be infinite.");
    return guard([&] {
      const WKSPoint next{x, y};
      // The comparison must come before the assignment, which overwrites the old coordinates.
      core_.modified |= !(ensureVertex() == next);
      ensureVertex() = next;
    });
  }
  HRESULT get_X(double* x) noexcept override { return answer(x, position().X); }
  HRESULT put_X(double x) noexcept override { return PutCoords(x, position().Y); }
  HRESULT get_Y(double* y) noexcept override { return answer(y, position().Y); }
  HRESULT put_Y(double y) noexcept override { return PutCoords(position().X, y); }
  HRESULT get_Z(double* z) noexcept override { return answer(z, core_.shape.z.empty() ? kNone : core_.shape.z[0]); }
  HRESULT put_Z(double z) noexcept override {
    return core_.shape.hasZ ? put(core_.shape.z, z) : refuse<IPoint>(error::GeometryHasNoZ);
  }
  HRESULT get_M(double* m) noexcept override { return answer(m, core_.shape.m.empty() ? kNone : core_.shape.m[0]); }
  HRESULT put_M(double m) noexcept override {
    return core_.shape.hasM ? put(core_.shape.m, m) : refuse<IPoint>(E_INVALIDARG, u"The point is not M aware.");
  }

  HRESULT Simplify() noexcept override { return S_OK; }  // a point is always simple

 private:
  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

  WKSPoint position() const noexcept {
    return core_.shape.points.empty() ? WKSPoint{kNone, kNone} : core_.shape.points[0];
  }
  // Returns the vertex, creating it if needed. X and Y may be set separately; the point is empty until both are.
  WKSPoint& ensureVertex() {
    Shape& shape = core_.shape;
    if (shape.points.empty()) {
      shape.makeRoomFor(1);
      shape.append({kNone, kNone}, {});
    }
    return shape.points[0];
  }
  HRESULT put(std::vector<double>& values, double value) noexcept {
    return guard([&] {
      // The list passed in is the shape's own z or m, which may be empty until the vertex exists,
      // so this must precede any use of values[0].
      ensureVertex();
      core_.modified |= values[0] != value;
      values[0] = value;
    });
  }
};

}  // namespace vorn::geometry

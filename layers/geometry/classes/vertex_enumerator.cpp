/*
 * Steps through the vertices of a geometry, handing out each as a new point object that carries
 * the geometry's reference, along with its part number and its position in that part.
 */
#include "geometry/classes/vertex_class.h"

namespace vorn::geometry {
namespace {

class VertexEnumerator final : public Implements<VertexEnumerator, IEnumVertex> {
 public:
  static constexpr ClassInfo about{.name = u"VertexEnumerator"};
  explicit VertexEnumerator(INativeGeometry* geometry) : geometry_(geometry) {}

  HRESULT Next(IPoint** point, int32_t* part, int32_t* vertex) noexcept override {
    RETURN_IF_FAILED(clearOut(point));
    const GeometryCore& core = geometry_->core();
    const Shape& shape = core.shape;
    // The geometry may have changed since the last call.
    if (next_ >= shape.vertexCount()) return S_FALSE;
    return guard([&] {
      const size_t index = shape.vertexIndex(next_);
      // breaks holds the start of each part but the first, so the number of starts at or below
      // index is the part number. With breaks {4, 7}, index 4 gives part 1, vertex 0.
      const size_t in = std::ranges::upper_bound(shape.breaks, index) - shape.breaks.begin();
      *point = makeGeometryAs<IPoint>(Shape::pointAt(shape, index), core.reference).detach();
      if (part) *part = static_cast<int32_t>(in);
      if (vertex) *vertex = static_cast<int32_t>(index - shape.part(in).begin);
      // Advancing last keeps the position if making the point throws, so the next call tries the
      // same vertex again.
      ++next_;
    });
  }
  HRESULT Reset() noexcept override {
    next_ = 0;
    return S_OK;
  }

 private:
  Ref<INativeGeometry> geometry_;
  size_t next_ = 0;
};

}  // namespace

HRESULT enumerateVertices(INativeGeometry* geometry, IEnumVertex** vertices) noexcept {
  return produce(vertices, [&] { return make<VertexEnumerator, IEnumVertex>(geometry); });
}

}  // namespace vorn::geometry

// The base of every geometry class. It implements the interfaces that all geometry types share.
//
//   class Polygon final : public GeometryClass<Polygon, vornGeometryPolygon, IPolygon, IArea, ...>
//
// Main is the type's own interface, which derives from IGeometry. The methods are thin wrappers around the
// functions of this layer.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry_editing.h>

#include "geometry/classes/native.h"
#include "geometry/formats/blob.h"
#include "geometry/formats/forms.h"
#include "geometry/references/reference.h"
#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::geometry {

// The longer method bodies are not templates, so that they are compiled only once.
HRESULT projectTo(GeometryCore& core, ISpatialReference* target, bool densify = false) noexcept;
// Rounds X and Y to the grid of the reference. Without a reference or without points it succeeds
// and changes nothing.
HRESULT snapToReference(GeometryCore& core) noexcept;
// Rounds the M values to a grid of their own, which is derived from the M tolerance and not from
// the XY grid.
HRESULT snapMsToReference(GeometryCore& core) noexcept;
HRESULT moveBy(GeometryCore& core, ILine* vector) noexcept;
HRESULT rotateAround(GeometryCore& core, IPoint* origin, double angle) noexcept;
// Returns the XY tolerance of the reference, or kTolerance if there is none.
double toleranceOf(const GeometryCore& core);
// Returns the step of the grid to which coordinates are rounded. Without a coordinate system, there is no such grid,
// and the unit may be a degree, so this only covers the rounding errors of computed coordinates.
double roundingOf(const GeometryCore& core);
// Unlike the functions that return an HRESULT, this one may throw, so a method that calls it has
// to do so inside guard or attempt.
void simplify(GeometryCore& core);
// A geometry is simple if simplify would not change it. The reason is 0 if it is simple, and 1 otherwise.
HRESULT isSimple(const GeometryCore& core, int32_t* reason, VARIANT_BOOL* simple) noexcept;
// Two points coincide within the tolerance of a; the reference of b is not consulted. Other pairs
// are compared by GEOS, without that tolerance.
bool coincide(const GeometryCore& a, const GeometryCore& b);
HRESULT getCentroid(const GeometryCore& core, IPoint** centroid) noexcept;
HRESULT exportArray(const Shape& shape, SAFEARRAY** bytes) noexcept;
// Geometries can only be appended to. Throws unless both positions are null, empty or omitted (VT_ERROR).
void requireNoPosition(const VARIANT* before, const VARIANT* after);

// Self is the deriving class, which is passed in so that Clone and the forms can create and fill
// the concrete type. The type of core_.shape has to stay kType for the life of the object, since
// get_GeometryType answers with the constant and not with the shape's type.
template <class Self, vornGeometryType kType, class Main, class... More>
class GeometryClass
    : public Implements<Self, INativeGeometry, Also<IOwnedGeometry, INativeGeometry>, Also<IGeometry, Main>,
                        IGeometryBytes, Main, More..., Also<IEnvelopeQuery, ITransformedProjection>,
                        Also<IChangeMark, ITransformedProjection>, ITransformedProjection, IRelationalOperator,
                        ITransform2D, IClone, IZAware, IMAware, IMSnap, Streamed, Also<IPersist, IPersistStream>,
                        XmlDocumented> {
 public:
  static inline const StreamForm<Self> streamForm = geometryStream<Self>();
  static inline const DocumentForm<Self> documentForm = geometryDocument<Self>();

  // Gives other objects write access. Whoever changes the shape this way has to set the modified
  // flag too, as QueryEnvelope does for its target.
  GeometryCore& core() noexcept override { return core_; }
  IOwnedGeometry::Owner& owner() noexcept override { return owner_; }
  const GeometryCore& value() const noexcept { return core_; }
  // Always dirty: other objects change the shape through core(), which bypasses the dirty flag.
  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override {
    if (!data) return E_POINTER;
    // Reading starts from an empty core, so no old vertex or reference can mix with the new data.
    // The previous core is kept for the comparison and for a failure.
    GeometryCore before = std::exchange(core_, GeometryCore(kType));
    const HRESULT read = guard([&] {
      return isByteForm(*data) ? readByteForm(core_, *data)
                               : documentForm.load(static_cast<Self&>(*this), DocumentPlace(data));
    });
    // Has to run before the next line, which may move the old shape away.
    core_.modified = before.modified || !(core_.shape == before.shape);
    // Restores the shape, the reference and the flag together, so a failed read leaves the
    // geometry as it was.
    if (failed(read)) core_ = std::move(before);
    return read;
  }

  HRESULT get_GeometryType(vornGeometryType* type) noexcept override { return answer(type, kType); }
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return answer(reference, core_.reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept override {
    // Replaces only the label; the coordinates keep their numbers. Project is the call that
    // converts them. Null removes the reference.
    core_.reference = reference;
    return S_OK;
  }
  HRESULT get_IsEmpty(VARIANT_BOOL* empty) noexcept override { return answer(empty, core_.shape.isEmpty()); }
  HRESULT SetEmpty() noexcept override {
    // The flag must be updated before clear, while the shape still tells whether there was
    // anything to remove.
    core_.modified |= !core_.shape.isEmpty();
    core_.shape.clear();
    return S_OK;
  }
  HRESULT QueryEnvelope(IEnvelope* envelope) noexcept override {
    return attempt<IGeometry>([&] {
      GeometryCore& target = coreOf(envelope);
      target.shape = envelopeOf(core_.shape);
      target.reference = core_.reference;
      // Set without a comparison, so the target counts as modified even if it already had these
      // bounds.
      target.modified = true;
    });
  }
  HRESULT get_Envelope(IEnvelope** envelope) noexcept override {
    return produce<IGeometry>(envelope,
                              [&] { return makeGeometryAs<IEnvelope>(envelopeOf(core_.shape), core_.reference); });
  }
  HRESULT Project(ISpatialReference* reference) noexcept override { return projectTo(core_, reference); }
  HRESULT SnapToSpatialReference() noexcept override { return snapToReference(core_); }

  HRESULT SnapMsToSpatialReference() noexcept override { return snapMsToReference(core_); }
  HRESULT Move(ILine* vector) noexcept override { return moveBy(core_, vector); }
  HRESULT Rotate(IPoint* origin, double angle) noexcept override { return rotateAround(core_, origin, angle); }
  HRESULT Transform(int32_t direction, IUnknown* transformation) noexcept override {
    if (!transformation) return E_POINTER;
    const auto worker = query<IGeometryTransformation>(transformation);
    if (!worker) return refuse<ITransform2D>(E_NOINTERFACE, u"The object is not a geometry transformation.");
    // The transformation does the work and receives this object through Main, which derives from
    // IGeometry.
    return worker->TransformGeometry(direction, static_cast<Main*>(this));
  }

  // Has no guard around it, so boundsOf must not throw: an exception that leaves a noexcept method
  // ends the process.
  HRESULT QueryWKSEnvelope(WKSEnvelope* envelope) noexcept override {
    if (!envelope) return E_POINTER;
    *envelope = boundsOf(core_.shape);
    return S_OK;
  }
  HRESULT get_IsModified(VARIANT_BOOL* modified) noexcept override { return answer(modified, core_.modified); }
  HRESULT put_IsModified(VARIANT_BOOL modified) noexcept override {
    core_.modified = modified;
    return S_OK;
  }
  // The unnamed arguments are accepted and ignored. A transformation is refused instead, because
  // the caller would otherwise get coordinates from a different one without noticing.
  HRESULT ProjectEx(ISpatialReference* reference, int32_t, IUnknown* transformation, VARIANT_BOOL densify, void*, void*,
                    int32_t) noexcept override {
    if (transformation)
      return refuse<ITransformedProjection>(E_INVALIDARG,
                                            u"The datum transformation is chosen automatically; pass null.");
    return projectTo(core_, reference, densify);
  }

  HRESULT Clone(IClone** clone) noexcept override {
    return produce(clone, [&] {
      const auto copy = make<Self, INativeGeometry>();
      // Copies the shape, the flag and the pointer to the reference, so both geometries share one
      // reference object. The owner is not copied.
      copy->core() = core_;
      return query<IClone>(copy);
    });
  }
  HRESULT Assign(IClone* source) noexcept override {
    return attempt<IClone>([&] {
      const GeometryCore& other = coreOf(source);
      // An object cannot change its type, so a polygon, for example, cannot take over the shape of
      // a polyline.
      if (other.shape.type != kType) throw Failure(E_INVALIDARG, u"The source is a geometry of another type.");
      // The argument is copied before replace begins, so running out of memory here leaves the
      // geometry untouched. The modified flag reflects the shape only, not the reference assigned
      // next.
      replace(other.shape);
      core_.reference = other.reference;
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override {
    const auto native = query<INativeGeometry>(other);
    // Compares the shapes only: equal shapes with different references are equal. An object that
    // is not a native geometry gives false, not an error.
    return answer(equal, native && native->core().shape == core_.shape);
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    // Asks whether both pointers lead to the same object, so a fresh clone is equal but not
    // identical.
    return answer(identical, sameObject(static_cast<IClone*>(this), other));
  }

  HRESULT get_ZAware(VARIANT_BOOL* aware) noexcept override { return answer(aware, core_.shape.hasZ); }
  HRESULT put_ZAware(VARIANT_BOOL aware) noexcept override {
    return guard([&] { setAware(core_.shape.hasZ, aware, &Shape::setZAware); });
  }
  HRESULT get_HasAllZs(VARIANT_BOOL* valid) noexcept override {
    const Shape& shape = core_.shape;
    // False without Z awareness, or if a single Z is NaN. An aware geometry without vertices gives
    // true, because there is no Z to fail the test.
    return answer(valid, shape.hasZ && std::ranges::none_of(shape.z, [](double z) { return std::isnan(z); }));
  }
  HRESULT get_MAware(VARIANT_BOOL* aware) noexcept override { return answer(aware, core_.shape.hasM); }
  HRESULT put_MAware(VARIANT_BOOL aware) noexcept override {
    return guard([&] { setAware(core_.shape.hasM, aware, &Shape::setMAware); });
  }

  HRESULT Coincides(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return attempt<IRelationalOperator>([&] { return answer(result, coincide(core_, coreOf(other))); });
  }
  HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSDisjoint_r, other, result);
  }
  HRESULT Touches(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSTouches_r, other, result);
  }
  HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSOverlaps_r, other, result);
  }
  HRESULT Crosses(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSCrosses_r, other, result);
  }
  HRESULT Within(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSWithin_r, other, result);
  }
  HRESULT Contains(IGeometry* other, VARIANT_BOOL* result) noexcept override {
    return relate(GEOSContains_r, other, result);
  }
  HRESULT Relation(IGeometry* other, BSTR pattern, VARIANT_BOOL* result) noexcept override {
    // A string that readPattern returns by value lives until the end of the whole expression, so
    // the pointer from c_str stays valid during the call.
    return attempt<IRelationalOperator>(
        [&] { return answer(result, relates(core_.shape, readPattern(view(pattern)).c_str(), coreOf(other).shape)); });
  }

  // Runs for every row that is read, so it uses guard, which is cheaper than attempt and keeps the message too.
  HRESULT ImportBytes(const void* data, uint32_t size) noexcept override {
    // Null with a size of 0 is let through, and readBlob decides what empty input means.
    if (!data && size) return E_POINTER;
    return guard([&] {
      readBlob(data, size, kType, core_.shape);
      // The shape now matches the bytes it was read from, so it counts as unmodified. If reading
      // throws, this line is skipped. The reference is not touched.
      core_.modified = false;
    });
  }
  HRESULT get_ByteCount(int32_t* count) noexcept override {
    const size_t size = blobSize(core_.shape);
    // Checked before the size is narrowed to 32 bits, where a larger value would not fit.
    return size > INT32_MAX ? E_OUTOFMEMORY : answer(count, size);
  }
  HRESULT ExportArray(SAFEARRAY** bytes) noexcept override { return exportArray(core_.shape, bytes); }
  HRESULT ExportBytes(int32_t size, void* data) noexcept override {
    if (!data) return E_POINTER;
    // writeBlob is not told how long the buffer is, so the size has to match exactly. Callers ask
    // get_ByteCount first, and ask again after an edit. The test for a negative size comes before
    // the cast, which would turn -1 into a huge number.
    if (size < 0 || static_cast<size_t>(size) != blobSize(core_.shape))
      return refuse<IGeometryBytes>(E_INVALIDARG, u"The size is not the geometry's byte count.");
    return guard([&] { writeBlob(core_.shape, data); });
  }

 protected:
  // Replaces the shape, and sets the modified flag only if the new shape differs.
  void replace(Shape next) noexcept {
    // The comparison has to come before the move. As next is passed by value, a copy that fails
    // does so in the caller, before this noexcept body starts.
    core_.modified |= !(next == core_.shape);
    core_.shape = std::move(next);
  }
  // Runs an edit on a copy, so that a failure leaves the geometry unchanged.
  template <class Edit>
  void change(Edit&& edit) {
    // If the edit throws, replace is not reached, and the half-edited copy is discarded.
    Shape next = core_.shape;
    edit(next);
    replace(std::move(next));
  }

  GeometryCore core_{kType};

 private:
  // Belongs to this object alone: Clone, Assign and Deserialize leave it out.
  IOwnedGeometry::Owner owner_;

  // The member pointer selects setZAware or setMAware, so both dimensions share the same rules.
  void setAware(bool is, bool wanted, void (Shape::*set)(bool)) {
    if (is == wanted) return;
    (core_.shape.*set)(wanted);
    // Changing the awareness of an empty geometry does not count as a modification, as there are
    // no vertices to gain or lose a value.
    core_.modified |= !core_.shape.isEmpty();
  }
  // Hands over only the two shapes. Their references play no part, so the coordinates are compared
  // as plain numbers, and both geometries have to be in the same system for a meaningful answer.
  HRESULT relate(geometry::Relation relation, IGeometry* other, VARIANT_BOOL* result) noexcept {
    return attempt<IRelationalOperator>(
        [&] { return answer(result, relates(core_.shape, relation, coreOf(other).shape)); });
  }
};

}  // namespace vorn::geometry

// Spatial references and their factory.
#include <cmath>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"
#include "framework/text/utf8.h"
#include "geometry/references/reference.h"

namespace vorn::geometry {

// Wraps a coordinate system and its tolerances, resolution and precision flag in COM objects. The
// factory turns a code or a text into a system, gives it default tolerances and hands the value to
// `makeReference`; `referenceOf` leads back from an object to that value. Streams and XML or JSON
// documents store the definition together with the measures. On loading, the definition must come
// first, because setting it replaces the whole value. The grid functions derive a step from the
// tolerance where no resolution is set, and round coordinates to it.
Reference::Reference(System of) : system(std::move(of)), xyTolerance(defaultTolerance(*system)) {}

// Compares the stored numbers exactly. A derived resolution is stored as 0, so with a tolerance of
// 0.001 a reference that derives its step of 0.0001 differs from one on which 0.0001 was set,
// though both snap alike.
bool operator==(const Reference& a, const Reference& b) noexcept {
  return a.xyTolerance == b.xyTolerance && a.zTolerance == b.zTolerance && a.mTolerance == b.mTolerance &&
         a.xyResolution == b.xyResolution && a.highPrecision == b.highPrecision && sameSystem(a.system, b.system);
}

// The result refers to the value inside the object and is not a copy. It is valid only while the
// caller keeps the object alive, and it shows later changes made through the setters.
const Reference& referenceOf(IUnknown* object) {
  if (!object) throw Failure(E_POINTER, u"The spatial reference is null.");
  const auto native = query<INativeReference>(object);
  if (!native) throw Failure(E_NOINTERFACE, u"The object is not a spatial reference that this library created.");
  return native->value();
}

// A resolution of 0 means that none was set; the step then follows the tolerance.
double gridStep(const Reference& reference) noexcept {
  if (reference.xyResolution > 0) return reference.xyResolution;
  return gridStepFor(reference.xyTolerance);
}
// Returns the largest power of ten that is at most a tenth of the tolerance: 0.005 gives 0.0005,
// whose logarithm of about -3.3 is floored to -4, hence 0.0001. The 1e-9 keeps a logarithm that
// falls just short of a whole number from dropping to the next lower power. The tolerance must be
// positive.
double gridStepFor(double tolerance) noexcept { return std::pow(10, std::floor(std::log10(tolerance / 10) + 1e-9)); }

// Rounds each value in place to the nearest multiple of `step`, which must be positive, and
// returns true if any value changed.
bool snap(std::span<double> values, double step) noexcept {
  // Divide by the integer 1 / step where there is one: that yields the double nearest to the decimal grid value,
  // while multiplying by an inexact step such as 0.001 may not.
  const double lines = std::round(1 / step);
  // For a step of 0.001, `lines` is 1000 and the product is 1, so the division is used. For 0.003,
  // `lines` is 333 and the product 0.999, so the values are multiplied by the step instead.
  const bool whole = step < 1 && std::abs(lines * step - 1) < 1e-9;
  bool moved = false;
  for (double& value : values) {
    const double line = std::round(whole ? value * lines : value / step);
    const double snapped = whole ? line / lines : line * step;
    // Skip values so large that a double is coarser than the grid.
    if (!(std::abs(line) < 0x1p52) || snapped == value) continue;
    // Infinite values and NaN never get here: the negated comparison above is true for them too,
    // so they stay as they are.
    value = snapped;
    moved = true;
  }
  return moved;
}

namespace {

using Kind = CoordinateSystem::Kind;

// Keeps its own copies of the name and factor, so a unit does not change when the reference it
// came from gets another system or is released.
class Unit final : public Implements<Unit, IUnit> {
 public:
  static constexpr ClassInfo about{.name = u"Unit"};
  explicit Unit(const CoordinateSystem& system) : name_(toUtf16(system.unitName)), factor_(system.unitFactor) {}
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_ConversionFactor(double* factor) noexcept override { return answer(factor, factor_); }

 private:
  std::u16string name_;
  double factor_;
};

HRESULT putTolerance(double& target, double tolerance) noexcept {
  // Written as a negation so that NaN is refused along with zero and negative numbers. The target
  // keeps its old value on refusal.
  if (!(tolerance > 0) || std::isinf(tolerance))
    return refuse<ISpatialReferenceTolerance>(E_INVALIDARG, u"A tolerance or resolution must be positive and finite.");
  target = tolerance;
  return S_OK;
}

}  // namespace

// The projected, geographic and unknown interfaces are exposed only when the coordinate system is of that kind.
class SpatialReference final
    : public Implements<SpatialReference, INativeReference, Also<ISpatialReference, IUnknownCoordinateSystem>,
                        When<IProjectedCoordinateSystem>, When<IGeographicCoordinateSystem>,
                        When<IUnknownCoordinateSystem>, Cloned, ISpatialReferenceMatch, ISpatialReferenceTolerance,
                        ISpatialReferencePrecision, ISpatialReferenceResolution, ISpatialReferenceText,
                        When<ISpatialReferenceAuthority>, When<ISpatialReferenceHorizon>, Streamed,
                        Also<IPersist, IPersistStream>, XmlDocumented, JsonDocumented> {
 public:
  static constexpr ClassInfo about{
      .clsid = CLSID_SpatialReference, .name = u"SpatialReference", .xmlType = u"SpatialReference"};
  static const StreamForm<SpatialReference> streamForm;
  static const DocumentForm<SpatialReference> documentForm;
  SpatialReference() = default;
  explicit SpatialReference(const Reference& value) : value_(value) {}

  const Reference& value() noexcept override { return value_; }
  // In these overloads the pointer's type only selects the interface that is asked about; its
  // value is not used. The answer follows the current system, so it can change when another
  // definition is loaded.
  bool offers(const IProjectedCoordinateSystem*) const noexcept { return is(Kind::Projected); }
  bool offers(const IGeographicCoordinateSystem*) const noexcept { return is(Kind::Geographic); }
  bool offers(const ISpatialReferenceHorizon*) const noexcept { return is(Kind::Geographic); }
  bool offers(const IUnknownCoordinateSystem*) const noexcept { return is(Kind::Undefined); }
  // A code of 0 stands for a system without one. `get_FactoryCode` still reports that 0, while the
  // authority interface is withheld.
  bool offers(const ISpatialReferenceAuthority*) const noexcept { return value_.system->code != 0; }
  HRESULT copyTo(SpatialReference& target) noexcept {
    target.value_ = value_;
    return S_OK;
  }
  // Takes the tolerances, the resolution and the precision flag into account, unlike `Matches`,
  // which compares the systems alone.
  bool isEqual(SpatialReference& other) noexcept { return this == &other || other.value_ == value_; }

  HRESULT get_Name(BSTR* name) noexcept override {
    return produce(name, [&] { return toUtf16(value_.system->name); });
  }
  HRESULT get_FactoryCode(uint32_t* code) noexcept override { return answer(code, value_.system->code); }
  HRESULT get_HasXYPrecision(VARIANT_BOOL* has) noexcept override { return answer(has, true); }
  HRESULT get_HasMPrecision(VARIANT_BOOL* has) noexcept override { return answer(has, true); }

  // The integer argument is ignored. An object that does not offer `INativeReference` counts as no
  // match rather than as an error.
  HRESULT Matches(ISpatialReference* other, int32_t, VARIANT_BOOL* matches) noexcept override {
    const auto native = query<INativeReference>(other);
    return answer(matches, native && sameSystem(native->value().system, value_.system));
  }

  HRESULT CompleteTolerances() noexcept override { return S_OK; }  // tolerances always have a value
  // Builds a temporary reference from the same system to obtain the default that the constructor
  // computes.
  HRESULT SetDefaultXYTolerance() noexcept override { return put_XYTolerance(Reference(value_.system).xyTolerance); }
  HRESULT get_XYTolerance(double* tolerance) noexcept override { return answer(tolerance, value_.xyTolerance); }
  HRESULT put_XYTolerance(double tolerance) noexcept override { return putTolerance(value_.xyTolerance, tolerance); }
  // Unlike the XY default, those for Z and M do not depend on the system, since the constructor
  // derives only the XY tolerance from it.
  HRESULT SetDefaultZTolerance() noexcept override { return put_ZTolerance(Reference(value_.system).zTolerance); }
  HRESULT get_ZTolerance(double* tolerance) noexcept override { return answer(tolerance, value_.zTolerance); }
  HRESULT put_ZTolerance(double tolerance) noexcept override { return putTolerance(value_.zTolerance, tolerance); }
  HRESULT SetDefaultMTolerance() noexcept override { return put_MTolerance(Reference(value_.system).mTolerance); }
  HRESULT get_MTolerance(double* tolerance) noexcept override { return answer(tolerance, value_.mTolerance); }
  HRESULT put_MTolerance(double tolerance) noexcept override { return putTolerance(value_.mTolerance, tolerance); }

  HRESULT get_IsHighPrecision(VARIANT_BOOL* high) noexcept override { return answer(high, value_.highPrecision); }
  HRESULT put_IsHighPrecision(VARIANT_BOOL high) noexcept override {
    value_.highPrecision = high;
    return S_OK;
  }
  HRESULT CompleteResolution() noexcept override { return S_OK; }
  // Makes the step follow the tolerance again, including later changes of it. `put_XYResolution`
  // cannot do this, because it refuses 0.
  HRESULT SetDefaultResolution() noexcept override {
    value_.xyResolution = 0;
    return S_OK;
  }
  // An explicit step stays fixed when the tolerance changes afterwards.
  HRESULT put_XYResolution(double step) noexcept override { return putTolerance(value_.xyResolution, step); }
  HRESULT get_XYResolution(double* step) noexcept override { return answer(step, gridStep(value_)); }

  // The length is optional and counts UTF-16 units without a terminator. The text comes from
  // `textOf`, whereas streams and documents store the system's `definition`.
  HRESULT ExportToText(BSTR* text, int32_t* length) noexcept override {
    return guard([&] {
      const std::u16string wkt = toUtf16(textOf(*value_.system));
      if (length) *length = static_cast<int32_t>(wkt.size());
      return answer(text, wkt);
    });
  }
  HRESULT get_CodeSpace(BSTR* name) noexcept override {
    return produce(name, [&] { return toUtf16(value_.system->authority); });
  }
  HRESULT get_Version(BSTR* version) noexcept override {
    return produce(version, [&] { return toUtf16(versionOfAuthority(value_.system->authority)); });
  }
  HRESULT get_Code(int32_t* code) noexcept override { return answer(code, value_.system->code); }

  // The result has the default tolerances of the geographic system. Those of this reference are
  // not carried over, since they are measured in the units of the projected system.
  HRESULT get_GeographicCoordinateSystem(ISpatialReference** system) noexcept override {
    return produce<IProjectedCoordinateSystem>(
        system, [&] { return makeReference(Reference(geographicSystemOf(*value_.system))); });
  }
  // A system has a single unit, so both getters build the same object; the kind of system decides
  // whether it is linear or angular.
  HRESULT get_LinearUnit(IUnit** unit) noexcept override { return makeUnit(unit); }
  HRESULT get_AngularUnit(IUnit** unit) noexcept override { return makeUnit(unit); }
  HRESULT QueryHorizon(WKSEnvelope* horizon) noexcept override {
    if (!horizon) return E_POINTER;
    // Works in the system's own angular unit. In degrees a turn is 360, so the horizon spans -180
    // to 180 in X and -90 to 90 in Y.
    const double half = turnOf(*value_.system) / 2;
    *horizon = {-half, -half / 2, half, half / 2};
    return S_OK;
  }

 private:
  bool is(Kind kind) const noexcept { return value_.system->kind == kind; }
  HRESULT makeUnit(IUnit** unit) noexcept {
    return produce(unit, [&] { return make<Unit, IUnit>(*value_.system); });
  }

  // These setters validate the values that are read from streams and documents.
  HRESULT setDefinition(std::u16string_view text) noexcept {
    // Replaces the whole value, so tolerances, resolution and precision flag return to their
    // defaults and must be set afterwards. If the text cannot be turned into a system, the
    // assignment is not reached and the old value remains.
    return attempt<ISpatialReference>([&] { value_ = Reference(systemOfText(toUtf8(text))); });
  }
  HRESULT setMeasure(double Reference::*measure, double value) noexcept {
    // Saved data holds 0 for a derived resolution, which `putTolerance` would refuse. For the
    // three tolerances 0 remains an error.
    if (measure == &Reference::xyResolution && value == 0) return SetDefaultResolution();
    return putTolerance(value_.*measure, value);
  }
  // The order is part of the stream format, since the numbers are written without names. A change
  // would make existing streams load their values into the wrong members, without any error.
  static constexpr double Reference::*kMeasures[] = {&Reference::xyTolerance, &Reference::zTolerance,
                                                     &Reference::mTolerance, &Reference::xyResolution};
  HRESULT saveValue(IStream* stream) const {
    RETURN_IF_FAILED(write(stream, toUtf16(value_.system->definition)));
    // Writes the stored resolution rather than the result of `gridStep`, so that a derived step is
    // still derived after loading.
    for (const auto measure : kMeasures) RETURN_IF_FAILED(write(stream, value_.*measure));
    return write(stream, value_.highPrecision);
  }
  // Must read exactly what `saveValue` writes, in the same order. It stops at the first failure,
  // and whatever was set before that stays set.
  HRESULT loadValue(IStream* stream) noexcept {
    std::u16string definition;
    RETURN_IF_FAILED(read(stream, definition));
    RETURN_IF_FAILED(setDefinition(definition));
    for (const auto measure : kMeasures) {
      double value = 0;
      RETURN_IF_FAILED(read(stream, value));
      RETURN_IF_FAILED(setMeasure(measure, value));
    }
    return read(stream, value_.highPrecision);
  }
  // Builds the document entry for one measure. The functions capture the member pointer by value,
  // because they outlive this call.
  static DocumentForm<SpatialReference>::Element element(const char16_t* xml, const char16_t* json,
                                                         double Reference::*measure) {
    return {xml, json,
            [measure](const SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
              return place.put(name, self.value_.*measure);
            },
            [measure](SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
              bool found = false;
              double value = 0;
              RETURN_IF_FAILED(place.get(name, value, found));
              // A missing element is accepted and leaves the measure as it is, which after
              // `setDefinition` is the default. A value that is present passes the same check as
              // one from a stream.
              return found ? self.setMeasure(measure, value) : S_OK;
            }};
  }

  Reference value_;
};

const StreamForm<SpatialReference> SpatialReference::streamForm({1}, {{std::mem_fn(&SpatialReference::saveValue),
                                                                       std::mem_fn(&SpatialReference::loadValue)}});

// The definition stands ahead of the other elements because `setDefinition` would reset anything
// read before it.
const DocumentForm<SpatialReference> SpatialReference::documentForm = {
    {u"Definition", u"definition",
     [](const SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
       return place.put(name, toUtf16(self.value_.system->definition));
     },
     [](SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
       BString text;
       bool found = false;
       RETURN_IF_FAILED(place.get(name, text, found));
       // This is the only element that a document must contain, as no default could replace the
       // system.
       if (!found) return refuse<ISpatialReference>(error::InvalidSpatialReference, u"The definition is missing.");
       return self.setDefinition(text.view());
     }},
    element(u"XYTolerance", u"xyTolerance", &Reference::xyTolerance),
    element(u"ZTolerance", u"zTolerance", &Reference::zTolerance),
    element(u"MTolerance", u"mTolerance", &Reference::mTolerance),
    element(u"XYResolution", u"xyResolution", &Reference::xyResolution),
    {u"HighPrecision", u"highPrecision",
     [](const SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
       return place.put(name, self.value_.highPrecision);
     },
     [](SpatialReference& self, const DocumentPlace& place, const ElementName& name) {
       bool found = false;
       // Absence is reported through `found` and not as a failure, so the flag is optional and
       // `found` needs no check.
       return place.get(name, self.value_.highPrecision, found);
     }},
};

// The new object holds its own copy of `value`, so its setters do not affect the caller's
// tolerances.
Ref<ISpatialReference> makeReference(const Reference& value) {
  return query<ISpatialReference>(make<SpatialReference, INativeReference>(value));
}

class SpatialReferenceFactory final
    : public Implements<SpatialReferenceFactory, Also<ISpatialReferenceFactory, ISpatialReferenceFactory3>,
                        Also<ISpatialReferenceFactory2, ISpatialReferenceFactory3>, ISpatialReferenceFactory3,
                        ISpatialReferenceMaker> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_SpatialReferenceFactory, .name = u"SpatialReferenceFactory"};

  HRESULT CreateGeographicCoordinateSystem(int32_t code, ISpatialReference** reference) noexcept override {
    return make(reference, [&] {
      System system = systemOfCode(code);
      // `systemOfCode` also serves `CreateFromCode`, which accepts any kind of system, so the kind
      // has to be checked here.
      if (system->kind != Kind::Geographic)
        throw Failure(error::InvalidSpatialReference, u"The code is not that of a geographic system.");
      return Reference(std::move(system));
    });
  }
  HRESULT CreateGeographicCoordinateSystemEx(int32_t code, ISpatialReference** reference) noexcept override {
    return CreateGeographicCoordinateSystem(code, reference);
  }
  // Returns a changed copy and leaves the source as it was. Tolerances and resolution are kept,
  // and the three integers are ignored.
  HRESULT CreateHighPrecision(ISpatialReference* source, int32_t, int32_t, int32_t,
                              ISpatialReference** reference) noexcept override {
    return make(reference, [&] {
      Reference value = referenceOf(source);
      value.highPrecision = true;
      return value;
    });
  }
  HRESULT CreateFromCode(int32_t code, ISpatialReference** reference) noexcept override {
    return make(reference, [&] { return Reference(systemOfCode(code)); });
  }
  HRESULT CreateFromText(BSTR text, ISpatialReference** reference) noexcept override {
    // Takes the same path as a stored definition in `setDefinition`, so the new reference starts
    // with default tolerances and a derived resolution.
    return make(reference, [&] { return Reference(systemOfText(toUtf8(view(text)))); });
  }

 private:
  template <class Value>
  static HRESULT make(ISpatialReference** reference, Value&& value) noexcept {
    // Calls `value` inside `produce` and not before it, so that a `Failure` thrown while the
    // system is looked up becomes a result code. The callers are `noexcept`, and an exception that
    // escaped them would end the program.
    return produce<ISpatialReferenceFactory>(reference, [&] { return makeReference(value()); });
  }
};

}  // namespace vorn::geometry

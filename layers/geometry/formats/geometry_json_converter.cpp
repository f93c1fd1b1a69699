// Converts geometries and spatial references to and from JSON objects.
#include <vorn/collections.h>
#include <vorn/external_serializer.h>
#include <vorn/geometry_exchange.h>

#include "core/errors.h"
#include "geometry/classes/native.h"
#include "geometry/formats/json_form.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/variant.h"

namespace vorn::geometry {

// Init stores the writer and the options. WriteObject needs the writer, while the geometry and
// spatial reference methods work on the JSON objects they are given and use at most the stored
// options, which are null before Init. The methods that read geometries share read, and both
// directions handle a geometry's reference through the spatial reference methods.
class GeometryJSONConverter final : public Implements<GeometryJSONConverter, IJSONConverterGeometry, IJSONSerializer,
                                                      Also<IExternalSerializer, IJSONSerializer>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometryJSONConverter, .name = u"GeometryJSONConverter"};

  // A null writer is accepted and removes the current one. A writer of the wrong kind is refused
  // before either field changes.
  HRESULT Init(IUnknown* writer, IPropertySet* options) noexcept override {
    const auto json = query<IJSONWriter>(writer);
    if (writer && !json) return refuse<IJSONSerializer>(E_NOINTERFACE, u"The writer is not a JSON writer.");
    writer_ = json;
    options_ = options;
    return S_OK;
  }
  HRESULT get_Writer(IUnknown** writer) noexcept override { return answer(writer, writer_); }
  // Builds the complete JSON object first and passes it to the writer in a single call, so an
  // error while building leaves nothing half written. The options given here only supply the
  // member's name; those from Init go to the spatial reference.
  HRESULT WriteObject(IUnknown* object, IPropertySet* options) noexcept override {
    if (!object) return E_POINTER;
    if (!writer_) return refuse<IJSONSerializer>(E_UNEXPECTED, u"The converter has no writer; call Init first.");
    const auto geometry = query<IGeometry>(object);
    const auto reference = query<ISpatialReference>(object);
    if (!geometry && !reference)
      return refuse<IJSONSerializer>(E_INVALIDARG, u"The object is neither a geometry nor a spatial reference.");
    Ref<IJSONObject> json;
    RETURN_IF_FAILED(create(CLSID_JSONObject, json));
    // An object that offers both interfaces is written as a geometry.
    RETURN_IF_FAILED(geometry ? WriteGeometry(geometry.get(), json.get())
                              : WriteSpatialReference(reference.get(), json.get()));
    const Variant value(json);
    return guard([&] { return writer_->WriteVariant(nameIn(options), &value); });
  }

  HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) noexcept override {
    if (!reference) return E_POINTER;
    // The reference fills json itself, so it must offer IJSONObjectSerialize; one that doesn't
    // yields E_NOINTERFACE.
    const auto members = query<IJSONObjectSerialize>(reference);
    return members ? members->SerializeJSONObject(options_.get(), json) : E_NOINTERFACE;
  }
  HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) noexcept override {
    RETURN_IF_FAILED(clearOut(reference));
    Ref<IJSONObjectSerialize> members;
    // A new reference object fills itself from json and is handed out only after that has
    // succeeded.
    RETURN_IF_FAILED(create(CLSID_SpatialReference, members));
    RETURN_IF_FAILED(members->DeserializeJSONObject(options_.get(), json));
    return answer(reference, query<ISpatialReference>(members));
  }

  HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json) noexcept override {
    if (!json) return E_POINTER;
    return attempt<IJSONConverterGeometry>([&] {
      const GeometryCore& core = coreOf(geometry);
      writeJson(core.shape, *json);
      // Without a reference the member is left out, and read takes its absence as no reference.
      if (!core.reference) return;
      Ref<IJSONObject> system;
      check(create(CLSID_JSONObject, system));
      check(WriteSpatialReference(core.reference.get(), system.get()));
      check(json->PutObject(BString(kReference), system.get()));
    });
  }
  HRESULT ReadPoint(IJSONObject* json, IGeometry** point) noexcept override {
    return read(json, vornGeometryPoint, point);
  }
  // The two unnamed arguments are ignored, as in ReadPolygon and ReadPolyline; the hasZ and hasM
  // members of the JSON object decide which values are read.
  HRESULT ReadMultipoint(IJSONObject* json, int32_t, void*, IGeometry** multipoint) noexcept override {
    return read(json, vornGeometryMultipoint, multipoint);
  }
  HRESULT ReadPolygon(IJSONObject* json, int32_t, void*, IGeometry** polygon) noexcept override {
    return read(json, vornGeometryPolygon, polygon);
  }
  HRESULT ReadPolyline(IJSONObject* json, int32_t, void*, IGeometry** polyline) noexcept override {
    return read(json, vornGeometryPolyline, polyline);
  }
  HRESULT ReadEnvelope(IJSONObject* json, IEnvelope** envelope) noexcept override {
    return read(json, vornGeometryEnvelope, envelope);
  }

 private:
  static constexpr char16_t kReference[] = u"spatialReference";

  // Gives an empty name if there are no options, no Name property, or a value that can't be turned
  // into text.
  static BString nameIn(IPropertySet* options) {
    Variant given, text;
    const bool named = options && hasValue(options->GetProperty(BString(u"Name"), &given)) &&
                       hasValue(convertValue(&text, &given, VT_BSTR));
    return named ? BString(view(text.bstrVal)) : BString();
  }

  template <class I>
  HRESULT read(IJSONObject* json, vornGeometryType type, I** geometry) noexcept {
    return produce<IJSONConverterGeometry>(geometry, [&] {
      if (!json) throw Failure(E_POINTER);
      Ref<IJSONObject> system;
      Ref<ISpatialReference> reference;
      VARIANT_BOOL found = VARIANT_FALSE;
      check(json->TryGetAsObject(BString(kReference), system.out(), &found));
      // An absent member leaves system null, so the geometry gets no reference; one that can't be
      // read fails the whole call.
      if (system) check(ReadSpatialReference(system.get(), reference.out()));
      return makeGeometryAs<I>(readJson(*json, type), reference);
    });
  }

  Ref<IJSONWriter> writer_;
  Ref<IPropertySet> options_;
};

}  // namespace vorn::geometry

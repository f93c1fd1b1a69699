/*
 * Creates the JSON objects and the geometry converter that the serializers use, and finds geometry
 * types by interface id or JSON name. One table serves these lookups through `typeWith`, where
 * vornGeometryNull means that there is no match. readJsonGeometry relies on it to choose the
 * converter method to call.
 */
#include "records/serializers/json_objects.h"

#include <algorithm>

#include <vorn/errors.h>

#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"

namespace vorn {
namespace {

struct JsonGeometryKind {
  vornGeometryType type;
  Guid iid;
  std::u16string_view name;
};
constexpr JsonGeometryKind kJsonGeometryKinds[] = {
    {vornGeometryPoint, IPoint::iid, u"Point"},          {vornGeometryMultipoint, IMultipoint::iid, u"Multipoint"},
    {vornGeometryPolyline, IPolyline::iid, u"Polyline"}, {vornGeometryPolygon, IPolygon::iid, u"Polygon"},
    {vornGeometryEnvelope, IEnvelope::iid, u"Envelope"},
};

// Searches the table by whichever member the pointer selects. Names must match exactly: `Point` is
// found, `point` is not.
template <class Key>
vornGeometryType typeWith(const Key& key, Key JsonGeometryKind::*member) noexcept {
  const auto kind = std::ranges::find(kJsonGeometryKinds, key, member);
  return kind == std::end(kJsonGeometryKinds) ? vornGeometryNull : kind->type;
}

// A missing or unknown name ends as vornGeometryNull, which readJsonGeometry refuses.
vornGeometryType declaredType(IJSONObject& json) {
  BString name;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(json.TryGetAsString(u"type"_bstr, name.out(), &found));
  return typeWith(name.view(), &JsonGeometryKind::name);
}

}  // namespace

Ref<IJSONObject> emptyJsonObject() { return createOrThrow<IJSONObject>(CLSID_JSONObject); }

Ref<IJSONConverterGeometry> newGeometryConverter() {
  return createOrThrow<IJSONConverterGeometry>(CLSID_GeometryJSONConverter);
}

void addJsonMembers(IUnknown& object, IJSONObject& json) {
  check(queryOrThrow<IJSONObjectSerialize>(&object)->SerializeJSONObject(nullptr, &json));
}

vornGeometryType jsonGeometryTypeOf(const Guid& iid) noexcept { return typeWith(iid, &JsonGeometryKind::iid); }

Ref<IGeometry> readJsonGeometry(IJSONConverterGeometry& converter, IJSONObject& json, vornGeometryType type) {
  // Looking the type up by itself tests whether the table has it. A concrete type from the caller
  // thus wins over the object's own `type`, which is then not even read.
  if (typeWith(type, &JsonGeometryKind::type) == vornGeometryNull) type = declaredType(json);
  Ref<IGeometry> geometry;
  Ref<IEnvelope> envelope;
  switch (type) {
    case vornGeometryPoint:
      check(converter.ReadPoint(&json, geometry.out()));
      return geometry;
    case vornGeometryMultipoint:
      check(converter.ReadMultipoint(&json, 0, nullptr, geometry.out()));
      return geometry;
    case vornGeometryPolyline:
      check(converter.ReadPolyline(&json, 0, nullptr, geometry.out()));
      return geometry;
    case vornGeometryPolygon:
      check(converter.ReadPolygon(&json, 0, nullptr, geometry.out()));
      return geometry;
    case vornGeometryEnvelope:
      check(converter.ReadEnvelope(&json, envelope.out()));
      return envelope;
    default:
      throw Failure(error::GeometryTypeUnsupported);
  }
}

FieldShapes::FieldShapes(IField& field) {
  // Both getters fail if there is nothing to return.
  Ref<IGeometryDef> definition;
  // A field without a geometry definition keeps the defaults, so this also works for fields that
  // hold no shapes.
  if (!hasValue(field.get_GeometryDef(definition.out())) || !definition) return;
  type = ask(*definition, &IGeometryDef::get_GeometryType);
  // Only this one failure means that there is no reference, which then stays null; others are
  // thrown.
  if (const HRESULT result = definition->get_SpatialReference(reference.out()); result != error::NoSpatialReference)
    check(result);
}

}  // namespace vorn

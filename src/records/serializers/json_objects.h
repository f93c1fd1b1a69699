// Converts fields, domains, spatial references and geometries to and from JSON objects. The functions throw on a
// failure.
#pragma once

#include <vorn/geometry_exchange.h>
#include <vorn/ref.h>

namespace vorn {

Ref<IJSONObject> emptyJsonObject();
Ref<IJSONConverterGeometry> newGeometryConverter();

// Adds the members of an object that implements IJSONObjectSerialize.
void addJsonMembers(IUnknown& object, IJSONObject& json);

// Returns the type of the geometries that implement the interface, or vornGeometryNull if JSON has no such type.
vornGeometryType jsonGeometryTypeOf(const Guid& iid) noexcept;
// If JSON has no geometries of this type, as for a field that accepts any, the object's member "type" decides.
Ref<IGeometry> readJsonGeometry(IJSONConverterGeometry& converter, IJSONObject& json, vornGeometryType type);

// What a geometry field says about its shapes.
struct FieldShapes {
  FieldShapes() = default;
  explicit FieldShapes(IField& field);

  vornGeometryType type = vornGeometryNull;
  Ref<ISpatialReference> reference;  // may be null
};

}  // namespace vorn

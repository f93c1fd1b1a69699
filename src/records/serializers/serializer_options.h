// The options of the serializers. `options` may be null. An option that cannot be converted counts as absent.
#pragma once

#include <vorn/collections.h>
#include <vorn/geometry_exchange.h>
#include <vorn/ref.h>

#include "platform/values/variant.h"

namespace vorn::serializer_option {

// Returns VT_EMPTY for an absent option.
inline Variant valueAs(IPropertySet* options, const char16_t* name, VARTYPE type) {
  Variant given, converted;
  if (!options || !hasValue(options->GetProperty(BString(name), given.out())) || given.isNull()) return {};
  if (type == VT_UNKNOWN && given.vt == VT_DISPATCH) return Ref<IUnknown>(given.punkVal);
  if (given.vt == type) return given;
  return hasValue(convertValue(&converted, &given, type)) ? converted : Variant();
}

inline BString name(IPropertySet* options) {
  const Variant value = valueAs(options, u"Name", VT_BSTR);
  return value.vt == VT_BSTR ? BString(view(value.bstrVal)) : BString();
}

inline Ref<IGeometryResultOptions> geometryOptions(IPropertySet* options) {
  const Variant value = valueAs(options, u"GeometryResultOptions", VT_UNKNOWN);
  return objectIn<IGeometryResultOptions>(value);
}

inline bool omitsGeometry(IPropertySet* options) {
  const Variant value = valueAs(options, u"WriteGeometry", VT_BOOL);
  return value.vt == VT_BOOL && !value.boolVal;
}

}  // namespace vorn::serializer_option

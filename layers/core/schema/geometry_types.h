// The names of the geometry types in documents.
#pragma once

#include <vorn/schema.h>

#include "core/persistence/named_values.h"

namespace vorn {

// In a geometry definition, shapes of any type have an empty name. No other document names that type.
inline constexpr NamedValue kDefinedGeometryTypeNames[] = {
    {vornGeometryPoint, u"vornGeometryPoint"},           {vornGeometryMultipoint, u"vornGeometryMultipoint"},
    {vornGeometryPolyline, u"vornGeometryPolyline"},     {vornGeometryPolygon, u"vornGeometryPolygon"},
    {vornGeometryMultiPatch, u"vornGeometryMultiPatch"}, {vornGeometryAny, u""},
};
inline constexpr NamedValues kGeometryTypeNames = NamedValues(kDefinedGeometryTypeNames).first(5);

}  // namespace vorn

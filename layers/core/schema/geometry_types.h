// The names of the geometry types in documents.
#pragma once

#include <vorn/schema.h>

#include "core/persistence/named_values.h"

namespace vorn {

// In the XML form of a geometry definition, shapes of any type have an empty name. No other document names that type.
inline constexpr NamedValue kXmlGeometryTypeNames[] = {
    {vornGeometryPoint, u"vornGeometryPoint"},           {vornGeometryMultipoint, u"vornGeometryMultipoint"},
    {vornGeometryPolyline, u"vornGeometryPolyline"},     {vornGeometryPolygon, u"vornGeometryPolygon"},
    {vornGeometryMultiPatch, u"vornGeometryMultiPatch"}, {vornGeometryAny, u""},
};
inline constexpr NamedValues kGeometryTypeNames = NamedValues(kXmlGeometryTypeNames).first(5);

}  // namespace vorn

// The names of the geometry types in XML and JSON.
#pragma once

#include <vorn/schema.h>

#include "core/persistence/named_values.h"

namespace vorn {

inline constexpr NamedValue kGeometryTypeNames[] = {
    {vornGeometryPoint, u"vornGeometryPoint"},           {vornGeometryMultipoint, u"vornGeometryMultipoint"},
    {vornGeometryPolyline, u"vornGeometryPolyline"},     {vornGeometryPolygon, u"vornGeometryPolygon"},
    {vornGeometryMultiPatch, u"vornGeometryMultiPatch"},
};

}  // namespace vorn

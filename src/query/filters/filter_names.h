// The names of a spatial filter's enumeration values in documents and display strings.
#pragma once

#include <vorn/query.h>

#include "core/persistence/named_values.h"

namespace vorn {

inline constexpr NamedValue kSearchOrderNames[] = {
    {vornSearchOrderSpatial, u"vornSearchOrderSpatial"},
    {vornSearchOrderAttribute, u"vornSearchOrderAttribute"},
};

inline constexpr NamedValue kSpatialRelNames[] = {
    {vornSpatialRelUndefined, u"vornSpatialRelUndefined"},
    {vornSpatialRelIntersects, u"vornSpatialRelIntersects"},
    {vornSpatialRelEnvelopeIntersects, u"vornSpatialRelEnvelopeIntersects"},
    {vornSpatialRelIndexIntersects, u"vornSpatialRelIndexIntersects"},
    {vornSpatialRelTouches, u"vornSpatialRelTouches"},
    {vornSpatialRelOverlaps, u"vornSpatialRelOverlaps"},
    {vornSpatialRelCrosses, u"vornSpatialRelCrosses"},
    {vornSpatialRelWithin, u"vornSpatialRelWithin"},
    {vornSpatialRelContains, u"vornSpatialRelContains"},
    {vornSpatialRelRelation, u"vornSpatialRelRelation"},
};

}  // namespace vorn

// The names of the tables in which a topology keeps its dirty areas and its errors.
#pragma once

#include <string>
#include <string_view>

#include <vorn/geometry.h>

namespace vorn {

inline constexpr char16_t c_TopologyNamePrefix[] = u"T_";
inline constexpr char16_t c_TopologyNameSeparator[] = u"_";

struct TopologyTable {
  std::u16string_view suffix;
  vornGeometryType shapeType;

  // For example "T_7_DirtyAreas".
  std::u16string nameFor(int32_t topologyId) const {
    const std::string digits = std::to_string(topologyId);
    return std::u16string(c_TopologyNamePrefix)
        .append(digits.begin(), digits.end())
        .append(c_TopologyNameSeparator)
        .append(suffix);
  }
};

// The dirty areas come first; the other tables hold errors.
inline constexpr TopologyTable c_topoMetadataTables[] = {
    {u"DirtyAreas", vornGeometryPolygon},
    {u"PointErrors", vornGeometryPoint},
    {u"LineErrors", vornGeometryPolyline},
    {u"PolyErrors", vornGeometryPolygon},
};

}  // namespace vorn

// Projects shapes as areas and lines on the earth rather than as lists of vertices, for searches above all.
#pragma once

#include "geometry/references/reference.h"

namespace vorn::geometry {

// Where an area is cut at the date line or a pole of a geographic system, the cut is a border of the result, or it lies
// inside: the result then continues a little beyond it. In a projected system, every cut is a border.
enum class Cuts { Border, Inside };

// Unlike `project`, this accepts a filter of any size, and the result may be of another type.
//  - Points, lines and polygons are projected vertex by vertex, exactly as they would be stored.
//  - An envelope becomes a polygon that follows its curved sides. One around the whole earth becomes infinite.
//  - A line or polygon that projecting its vertices would tear or fold, such as one around the whole world,
//    is followed in the same way.
// In the last two cases, whatever either system cannot represent is cut off. The result may be empty.
// There are three exceptions, which throw E_FAIL: a filter from an interrupted map that reaches into its gaps, one that
// reaches beyond the visible side of the earth if the target is a globe, and one from a projection without an inverse.
Shape projectedFilter(Shape filter, const System& from, const Reference& to, Cuts cuts);

// Follows every segment of a line, polygon or envelope in that way. The systems must differ. The shape is repaired if
// it is invalid, and loses its Z and M.
Shape followedImage(const Shape& shape, const System& from, const Reference& to, Cuts cuts = Cuts::Border);

}  // namespace vorn::geometry

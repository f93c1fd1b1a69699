// The classes of this layer.
#include "platform/class_table.h"

#include <vorn/geometry_editing.h>
#include <vorn/geometry_exchange.h>

namespace vorn::geometry {

static constexpr ClassRow kRows[] = {
    {u"Point", CLSID_Point, classMaker<class Point>},
    {u"Multipoint", CLSID_Multipoint, classMaker<class Multipoint>},
    {u"Polyline", CLSID_Polyline, classMaker<class Polyline>},
    {u"Polygon", CLSID_Polygon, classMaker<class Polygon>},
    {u"Path", CLSID_Path, classMaker<class Path>},
    {u"Ring", CLSID_Ring, classMaker<class Ring>},
    {u"Line", CLSID_Line, classMaker<class Line>},
    {u"Envelope", CLSID_Envelope, classMaker<class Envelope>},
    {u"SpatialTest", CLSID_SpatialTest, classMaker<class SpatialTest>},
    {u"SpatialReference", CLSID_SpatialReference, classMaker<class SpatialReference>},
    {u"SpatialReferenceFactory", CLSID_SpatialReferenceFactory, classMaker<class SpatialReferenceFactory>},
    {u"GeometryJSONConverter", CLSID_GeometryJSONConverter, classMaker<class GeometryJSONConverter>},
    {u"InnerGeometryServer", CLSID_InnerGeometryServer, classMaker<class InnerGeometryServer>},
};
// The rows are constexpr, so they are ready before this constructor runs, whatever the order of
// static initialization.
static const ObjectMap objectMap(kRows);

}  // namespace vorn::geometry

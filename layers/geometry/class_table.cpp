// The classes of this layer.
#include "interfaces/geometry.h"
#include "platform/class_table.h"

namespace vorn::geometry {

static constexpr ClassRow kRows[] = {
    {u"Point", CLSID_Point, classMaker<class Point>},
    {u"Multipoint", CLSID_Multipoint, classMaker<class Multipoint>},
    {u"Polyline", CLSID_Polyline, classMaker<class Polyline>},
    {u"Polygon", CLSID_Polygon, classMaker<class Polygon>},
    {u"Path", CLSID_Path, classMaker<class Path>},
    {u"Ring", CLSID_Ring, classMaker<class Ring>},
    {u"Envelope", CLSID_Envelope, classMaker<class Envelope>},
    {u"SpatialTest", CLSID_SpatialTest, classMaker<class SpatialTest>},
    {u"ProjectedCoordinateSystem", CLSID_ProjectedCoordinateSystem, classMaker<class ProjectedCoordinateSystem>},
    {u"GeographicCoordinateSystem", CLSID_GeographicCoordinateSystem, classMaker<class GeographicCoordinateSystem>},
    {u"UnknownCoordinateSystem", CLSID_UnknownCoordinateSystem, classMaker<class UnknownCoordinateSystem>},
    {u"SpatialReferenceFactory", CLSID_SpatialReferenceFactory, classMaker<class SpatialReferenceFactory>},
};
static const ObjectMap objectMap(kRows);

}  // namespace vorn::geometry

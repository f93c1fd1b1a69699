// Reads a GeoJSON file into a feature class, copies the class to another database, and writes the copy as GeoJSON:
//
//   geojson FILE.geojson COPY.geojson
//
// Without arguments it uses the parks below.
#include "geojson.h"

#include <fstream>
#include <sstream>

#include <vorn/bulk_load.h>
#include <vorn/dataset_names.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::make;

// The first park has a pond, which is a hole. The second one has two parts, and the third one has not been surveyed.
// They have a fountain, a path and two benches.
static const char kParks[] = R"({"type": "FeatureCollection", "features": [
  {"type": "Feature",
   "geometry": {"type": "Polygon", "coordinates": [[[9, 50], [9.4, 50], [9.4, 50.4], [9, 50.4], [9, 50]],
                                                   [[9.1, 50.1], [9.1, 50.2], [9.2, 50.2], [9.2, 50.1], [9.1, 50.1]]]},
   "properties": {"name": "Castle Park", "addr:street": "Mill Lane", "benches": 12}},
  {"type": "Feature",
   "geometry": {"type": "MultiPolygon", "coordinates": [[[[9.5, 50], [9.6, 50], [9.6, 50.1], [9.5, 50]]],
                                                        [[[9.7, 50], [9.8, 50], [9.8, 50.1], [9.7, 50]]]]},
   "properties": {"name": "Riverside", "addr:street": null, "benches": 2.5}},
  {"type": "Feature", "geometry": null, "properties": {"name": "Łąka", "addr:street": null, "benches": null}},
  {"type": "Feature", "geometry": {"type": "Point", "coordinates": [9.3, 50.3]},
   "properties": {"name": "Fountain", "addr:street": null, "benches": null}},
  {"type": "Feature", "geometry": {"type": "LineString", "coordinates": [[9, 50], [9.2, 50.3], [9.4, 50.4]]},
   "properties": {"name": "Lime Walk", "addr:street": null, "benches": null}},
  {"type": "Feature", "geometry": {"type": "MultiPoint", "coordinates": [[9.55, 50.01], [9.56, 50.02]]},
   "properties": {"name": "By the river", "addr:street": null, "benches": 2}}
]})";

// An island of Fiji, whose longitudes jump from 179 to -179 degrees, and a buoy whose longitude is beyond 180 degrees.
static const char kFiji[] = R"({"type": "FeatureCollection", "features": [
  {"type": "Feature",
   "geometry": {"type": "Polygon", "coordinates": [[[179, -17], [-179, -17], [-179, -16], [179, -16], [179, -17]]]},
   "properties": {"name": "Taveuni"}},
  {"type": "Feature", "geometry": {"type": "Point", "coordinates": [181.25, -16.5]}, "properties": {"name": "Buoy"}}
]})";

// Two parishes that were joined. The second one fills the hole in the first, but its border starts at another corner.
static const char kParishes[] = R"({"type": "FeatureCollection", "features": [
  {"type": "Feature",
   "geometry": {"type": "MultiPolygon", "coordinates": [
     [[[12.13, 43.71], [12.92, 43.68], [12.87, 44.23], [12.13, 43.71]],
      [[12.61, 43.83], [12.57, 43.91], [12.73, 43.97], [12.61, 43.83]]],
     [[[12.73, 43.97], [12.57, 43.91], [12.61, 43.83], [12.73, 43.97]]]]},
   "properties": {}}
]})";

static Ref<IFeatureClass> copyTo(const Ref<IWorkspace>& workspace, const char16_t* name,
                                 const Ref<IFeatureClass>& original) {
  Ref<IName> source, container;
  check(as<IDataset>(original)->get_FullName(source.out()));
  check(as<IDataset>(workspace)->get_FullName(container.out()));
  const auto target = make<IDatasetName>(CLSID_FeatureClassName);
  check(target->put_Name(BString(name)));
  check(target->putref_WorkspaceName(as<IWorkspaceName>(container).get()));
  check(make<IDataConverter>(CLSID_DataConverter)
            ->ConvertFeatureClass(source.get(), nullptr, nullptr, target.get(), nullptr, nullptr, nullptr, 0, 0,
                                  nullptr));
  return as<IFeatureClass>(town::openTable(workspace, name));
}

static std::string contentOf(const std::string& file) {
  std::stringstream content;
  content << std::ifstream(file).rdbuf();
  return content.str();
}

static std::string withoutSpaces(std::string text) {
  std::erase_if(text, [](char c) { return c == ' ' || c == '\n'; });
  return text;
}

int main(int argumentCount, char** arguments) {
  host::expect(argumentCount == 1 || argumentCount == 3, "Usage: geojson FILE.geojson COPY.geojson");
  const bool hasFiles = argumentCount == 3;
  const std::string source = hasFiles ? arguments[1] : "build/parks.geojson";
  const std::string target = hasFiles ? arguments[2] : "build/copy.geojson";
  const auto workspace = town::newWorkspace("build/geojson.db"), other = town::newWorkspace("build/geojson_copy.db");
  if (!hasFiles) std::ofstream(source) << kParks;

  const auto features = host::readGeoJson(source, workspace, u"Features");
  const auto copy = copyTo(other, u"Features", features);
  host::writeGeoJson(copy, target);

  int64_t count = 0;
  check(copy->FeatureCount(nullptr, &count));
  std::printf("Wrote %lld features to %s\n", static_cast<long long>(count), target.c_str());
  if (hasFiles) return 0;
  host::expect(withoutSpaces(contentOf(target)) == withoutSpaces(kParks),
               "The parks should be written as they were read.");

  // Write only what a search finds.
  const auto filter = make<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(BString(u"benches > 2")));
  Ref<IFeatureCursor> found;
  check(copy->Search(filter.get(), VARIANT_TRUE, found.out()));
  host::writeGeoJson(found, "build/benches.geojson");

  // The island becomes a polygon of two parts, on both sides of the 180th meridian.
  std::ofstream("build/fiji.geojson") << kFiji;
  const auto fiji = host::readGeoJson("build/fiji.geojson", workspace, u"Fiji");
  Ref<IFeature> island, buoy;
  Ref<IGeometry> shape;
  double area = 0, longitude = 0, latitude = 0;
  check(fiji->GetFeature(1, island.out()));
  check(island->get_Shape(shape.out()));
  check(as<IArea>(shape)->get_Area(&area));
  host::expect(area == 2, "The island should be 2 degrees wide and 1 degree high.");
  check(fiji->GetFeature(2, buoy.out()));
  check(buoy->get_Shape(shape.out()));
  check(as<IPoint>(shape)->QueryCoords(&longitude, &latitude));
  host::expect(longitude == -178.75, "The buoy should be on the map, where a search finds it.");

  // The parishes become one polygon, because parts of a GeoJSON polygon must not share a border.
  std::ofstream("build/parishes.geojson") << kParishes;
  host::writeGeoJson(host::readGeoJson("build/parishes.geojson", workspace, u"Parishes"), "build/parish.geojson");
  const std::string parish = contentOf("build/parish.geojson");
  host::expect(parish.find("12.87") != parish.npos && parish.find("12.61") == parish.npos,
               "The joined parishes should have an outer border only.");
}

// Creates a database with a feature class of parks, inserts a polygon, and reads it back.
#include <vorn/geometry.h>
#include <vorn/workspace.h>

#include "host.h"

using namespace vorn;
using host::as, host::check, host::make;

// Defines a schema, stores one row under it and fetches that row again. The steps depend on each
// other: the spatial reference goes into the geometry definition, that into the shape field, and
// the fields into the feature class, so each object is configured before it is handed on. Each
// call on a library object returns a result that goes through check. The feature exists as an
// object first and reaches the database with Store.
static Ref<IFieldEdit> newField(const char16_t* name, vornFieldType type) {
  const auto field = make<IFieldEdit>(CLSID_Field);
  check(field->put_Name(BString(name)));
  check(field->put_Type(type));
  return field;
}

int main(int argumentCount, char** arguments) {
  // The path is made absolute so that parent_path below is not empty, even for a bare file name
  // such as parks.db.
  const auto path = std::filesystem::absolute(argumentCount > 1 ? arguments[1] : "build/parks.db");
  std::filesystem::create_directories(path.parent_path());
  // The empty suffix names the database itself. The other two are SQLite's write-ahead log and
  // shared memory, which belong to one database and must not meet a new one. A missing file is no
  // error here.
  for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(path.string() + part);  // of the previous run
  const auto factory = make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
  Ref<IWorkspace> workspace;
  check(factory->Create(BString(path.parent_path().u16string()), BString(path.filename().u16string()), nullptr, 0,
                        nullptr));
  check(factory->OpenFromFile(BString(path.u16string()), 0, workspace.out()));

  // The shapes are polygons in UTM zone 32, whose EPSG code is 32632.
  Ref<ISpatialReference> utm32;
  check(make<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(32632, utm32.out()));
  const auto polygons = make<IGeometryDefEdit>(CLSID_GeometryDef);
  check(polygons->put_GeometryType(vornGeometryPolygon));
  check(polygons->putref_SpatialReference(utm32.get()));

  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  const auto name = newField(u"Name", vornFieldTypeString), shape = newField(u"Shape", vornFieldTypeGeometry);
  check(name->put_Length(40));
  check(shape->putref_GeometryDef(polygons.get()));
  for (const auto& field : {newField(u"OBJECTID", vornFieldTypeOID), name, shape}) check(fields->AddField(field.get()));

  Ref<IFeatureClass> parks;
  check(as<IWorkspaceOpen>(workspace)->CreateFeatureClass(BString(u"Parks"), fields.get(), nullptr, nullptr,
                                                          kSimpleFeatureType, BString(u"Shape"), nullptr, parks.out()));

  // Insert a park of 300 by 200 metres. The outline closes automatically.
  const WKSPoint corners[] = {{500000, 5500000}, {500000, 5500200}, {500300, 5500200}, {500300, 5500000}};
  const auto outline = make<IGeometry>(CLSID_Polygon);
  check(as<IPointCollection>(outline)->AddWKSPoints(std::size(corners), corners));
  const Variant townPark(u"Town Park");
  Ref<IFeature> park;
  check(parks->CreateFeature(park.out()));
  check(park->putref_Shape(outline.get()));
  check(park->put_Value(host::indexOf(parks, u"Name"), &townPark));
  check(park->Store());  // until now, the park was only in memory

  // Read it back from the database.
  int64_t id = 0;
  double area = 0;
  Ref<IGeometry> stored;
  check(park->get_OID(&id));
  // This replaces the object that was filled above, so the id has to be read first. The shape and
  // name below then come from the fetched row.
  check(parks->GetFeature(id, park.out()));
  check(park->get_Shape(stored.out()));
  check(as<IArea>(stored)->get_Area(&area));
  std::printf("%s has %.0f square metres\n", host::textOf(host::valueOf(park, u"Name")).c_str(), area);
  // 300 by 200 metres give 60000, compared without a tolerance.
  host::expect(area == 60000, "The area should be 60000.");
}

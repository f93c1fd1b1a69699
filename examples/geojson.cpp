// Reads a GeoJSON file into a feature class, and writes the class to another file:
//
//   geojson FILE.geojson COPY.geojson
//
// Without arguments it uses the parks below. All features must be points, or all lines, or all polygons. For a mixed
// file, create a class for each type. Heights, the ids of features, and the properties that no field can hold are left
// out. Numbers become doubles, which round integers beyond 2^53, true becomes 1, and a property that is a string in
// some features becomes one in all. A property without a name gets one.
#include <algorithm>
#include <fstream>
#include <functional>
#include <vector>

#include <vorn/field_checker.h>
#include <vorn/file_stream.h>
#include <vorn/geometry_exchange.h>
#include <vorn/json_reader.h>

#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make;

// The first park has a pond, which is a hole. The second one has two parts.
static const char kParks[] = R"({"type": "FeatureCollection", "features": [
  {"type": "Feature", "properties": {"name": "Castle Park", "addr:street": "Mill Lane", "benches": 12},
   "geometry": {"type": "Polygon", "coordinates": [[[9, 50], [9.4, 50], [9.4, 50.4], [9, 50.4], [9, 50]],
                   [[9.1, 50.1], [9.1, 50.2], [9.2, 50.2], [9.2, 50.1], [9.1, 50.1]]]}},
  {"type": "Feature", "properties": {"name": "Riverside"}, "geometry": {"type": "MultiPolygon",
   "coordinates": [[[[9.5, 50], [9.6, 50], [9.6, 50.1], [9.5, 50]]], [[[9.7, 50], [9.8, 50], [9.8, 50.1], [9.7, 50]]]]}}
]})";

// --- Reading -------------------------------------------------------------------------------------

// Passes on the features while the file is read, so that it can be of any size.
class Features final : public IJSONElementHandler {
 public:
  using Take = std::function<void(const Ref<IJSONObject>& feature)>;
  explicit Features(const Take& take) : take_(take) {}
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    const bool known = iid == IUnknown::iid || iid == IJSONElementHandler::iid;
    *out = known ? this : nullptr;
    return known ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() noexcept override { return 1; }  // a local variable needs no reference count
  uint32_t Release() noexcept override { return 1; }
  HRESULT get_ArrayName(BSTR* name) noexcept override {
    *name = BString(u"features").detach();
    return S_OK;
  }
  HRESULT OnElement(IJSONObject*, const VARIANT* element) noexcept override {
    host::expect(element->vt == VT_UNKNOWN, "A feature must be an object.");
    take_(as<IJSONObject>(Ref(element->punkVal)));
    return S_OK;
  }

 private:
  const Take& take_;
};

static void readFeatures(const std::string& path, const Features::Take& take) {
  const auto file = make<IStream>(CLSID_FileStream);
  check(as<IFileStream>(file)->Open(BString(std::filesystem::path(path).u16string()), FileStreamMode::Read));
  const auto reader = make<IJSONReader>(CLSID_JSONReader);
  check(reader->SetStream(file.get()));
  Features features(take);
  Ref<IJSONObject> root;
  check(reader->ReadObject(&features, root.out()));
}

// Both return null if the member is missing or null.
static Ref<IJSONObject> objectIn(const Ref<IJSONObject>& parent, const char16_t* name) {
  Ref<IJSONObject> value;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(parent->TryGetAsObject(BString(name), value.out(), &found));
  return value;
}
static Variant valueIn(const Ref<IJSONObject>& parent, std::u16string_view name) {
  Variant value;
  VARIANT_BOOL found = VARIANT_FALSE;
  if (parent) check(parent->TryGetAsVariant(BString(name), value.out(), &found));
  return found ? value : Variant::null();
}
// No field can hold an object or a list, and a number field would store true as -1.
static Variant propertyIn(const Ref<IJSONObject>& properties, std::u16string_view name) {
  const Variant value = valueIn(properties, name);
  if (value.vt == VT_UNKNOWN) return Variant::null();
  return value.vt == VT_BOOL ? Variant(value.boolVal ? 1 : 0) : value;
}

static std::vector<Variant> elementsOf(const Variant& array) {
  host::expect(array.vt == VT_UNKNOWN, "A list is missing.");
  const auto json = as<IJSONArray>(Ref(array.punkVal));
  int32_t count = 0;
  check(json->get_Count(&count));
  std::vector<Variant> elements(count);
  for (int32_t i = 0; i < count; ++i) check(json->GetValue(i, elements[i].out()));
  return elements;
}

// How the types of GeoJSON differ from those of the library, which have lists of paths or rings.
struct ShapeType {
  const char16_t* name;
  vornGeometryType type;
  enum { Same, OnePart, ListsOfRings } coordinates;
};
static const ShapeType kShapeTypes[] = {
    {u"Point", vornGeometryPoint, ShapeType::Same},
    {u"LineString", vornGeometryPolyline, ShapeType::OnePart},
    {u"MultiLineString", vornGeometryPolyline, ShapeType::Same},
    {u"Polygon", vornGeometryPolygon, ShapeType::Same},
    {u"MultiPolygon", vornGeometryPolygon, ShapeType::ListsOfRings},
};
static const ShapeType& typeOf(const Ref<IJSONObject>& geometry) {
  const Variant name = valueIn(geometry, u"type");
  for (const ShapeType& type : kShapeTypes)
    if (name.vt == VT_BSTR && view(name.bstrVal) == type.name) return type;
  host::expect(false, "A feature has a geometry of another type.");
  std::abort();
}

static bool hasHeights(const Variant& coordinates) {
  const auto elements = elementsOf(coordinates);
  return !elements.empty() && (elements[0].vt == VT_UNKNOWN ? hasHeights(elements[0]) : elements.size() > 2);
}

static Ref<IGeometry> shapeIn(const Ref<IJSONObject>& feature) {
  static const auto converter = make<IJSONConverterGeometry>(CLSID_GeometryJSONConverter);
  Ref<IGeometry> shape;
  const auto geometry = objectIn(feature, u"geometry");
  if (!geometry) return shape;
  const ShapeType& type = typeOf(geometry);
  const Variant given = valueIn(geometry, u"coordinates");
  const auto json = make<IJSONObject>(CLSID_JSONObject);
  check(json->PutBoolean(BString(u"hasZ"), flag(hasHeights(given))));
  if (type.coordinates == ShapeType::Same) {
    check(json->PutVariant(BString(u"coordinates"), &given));
  } else {
    Ref<IJSONArray> parts;
    check(json->PutNewArray(BString(u"coordinates"), parts.out()));
    if (type.coordinates == ShapeType::OnePart && !elementsOf(given).empty()) check(parts->AddVariant(&given));
    if (type.coordinates == ShapeType::ListsOfRings)
      for (const Variant& rings : elementsOf(given))
        for (const Variant& ring : elementsOf(rings)) check(parts->AddVariant(&ring));
  }
  if (type.type == vornGeometryPoint) check(converter->ReadPoint(json.get(), shape.out()));
  if (type.type == vornGeometryPolyline) check(converter->ReadPolyline(json.get(), 0, nullptr, shape.out()));
  if (type.type == vornGeometryPolygon) check(converter->ReadPolygon(json.get(), 0, nullptr, shape.out()));
  check(as<IZAware>(shape)->put_ZAware(VARIANT_FALSE));  // the field of the new class has no heights
  return shape;
}

// What the first reading of a file collects, because GeoJSON does not describe the features.
struct Contents {
  int count = 0;
  vornGeometryType shapeType = vornGeometryPoint;
  std::vector<std::pair<std::u16string, vornFieldType>> properties;

  void add(const Ref<IJSONObject>& feature) {
    ++count;
    if (const auto geometry = objectIn(feature, u"geometry")) shapeType = typeOf(geometry).type;
    const auto values = objectIn(feature, u"properties");
    int32_t valueCount = 0;
    if (values) check(values->get_Count(&valueCount));
    for (int32_t i = 0; i < valueCount; ++i) {
      BString name;
      check(values->GetName(i, name.out()));
      const Variant value = propertyIn(values, name.view());
      if (value.isNull()) continue;
      const auto type = value.vt == VT_BSTR ? vornFieldTypeString : vornFieldTypeDouble;
      const auto known = std::find_if(properties.begin(), properties.end(),
                                      [&](const auto& property) { return property.first == name.view(); });
      if (known == properties.end())
        properties.emplace_back(name.str(), type);
      else if (type == vornFieldTypeString)
        known->second = type;  // it can also hold the numbers
    }
  }
};

constexpr int32_t kFirstProperty = 2;  // behind the ObjectID and the shape

static Ref<IFeatureClass> createClass(const Ref<IWorkspace>& workspace, const Contents& contents) {
  constexpr int32_t kWgs84 = 4326;  // GeoJSON always has longitudes and latitudes
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  check(fields->AddField(town::newField(u"OBJECTID", vornFieldTypeOID).get()));
  const auto shape = town::newShapeField(contents.shapeType, kWgs84);
  check(shape->put_Name(BString(u"Geometry")));
  // Placeholders keep the checker from giving these names to properties. The library itself computes the values of
  // fields that are called Geometry_Area and Geometry_Length. The first one stands for the shape field, which the
  // checker would rename in a folder workspace.
  for (const char16_t* taken : {u"Geometry", u"Geometry_Area", u"Geometry_Length"})
    check(fields->AddField(town::newField(taken, vornFieldTypeString).get()));
  for (const auto& [name, type] : contents.properties) {
    const auto field = town::newField(name.c_str(), type);
    check(field->put_Length(0));  // a string of any length
    check(field->put_AliasName(BString(name)));
    check(fields->AddField(field.get()));
  }
  // SQL does not allow names such as "addr:street". The checker replaces them, and the aliases keep them.
  const auto checker = make<IFieldChecker>(CLSID_FieldChecker);
  Ref<IEnumFieldError> errors;
  Ref<IFields> accepted;
  check(checker->putref_ValidateWorkspace(workspace.get()));
  check(checker->Validate(as<IFields>(fields).get(), errors.out(), accepted.out()));
  const auto corrected = as<IFieldsEdit>(accepted);
  check(corrected->putref_Field(1, shape.get()));
  for (int measure = 0; measure < 2; ++measure) {
    Ref<IField> taken;
    check(corrected->get_Field(2, taken.out()));
    check(corrected->DeleteField(taken.get()));
  }
  Ref<IFeatureClass> created;
  check(as<IWorkspaceOpen>(workspace)->CreateFeatureClass(BString(u"Features"), accepted.get(), nullptr, nullptr,
                                                          kSimpleFeatureType, BString(u"Geometry"), nullptr,
                                                          created.out()));
  return created;
}

static Ref<IFeatureClass> import(const std::string& path, const Ref<IWorkspace>& workspace) {
  Contents contents;
  readFeatures(path, [&](const auto& feature) { contents.add(feature); });
  host::expect(contents.count > 0, "The file has no features.");
  const auto features = createClass(workspace, contents);

  Ref<IFeatureCursor> cursor;
  Ref<IFeatureBuffer> buffer;
  int done = 0;
  check(features->Insert(VARIANT_TRUE, cursor.out()));
  check(features->CreateFeatureBuffer(buffer.out()));
  readFeatures(path, [&](const Ref<IJSONObject>& feature) {
    check(buffer->putref_Shape(shapeIn(feature).get()));
    const auto values = objectIn(feature, u"properties");
    int32_t field = kFirstProperty;
    for (const auto& property : contents.properties) {
      const Variant value = propertyIn(values, property.first);
      check(buffer->put_Value(field++, &value));
    }
    check(cursor->InsertFeature(buffer.get(), nullptr));
    if (++done % 1000 && done < contents.count) return;
    std::printf("\rRead %d of %d features", done, contents.count);
    std::fflush(stdout);
  });
  check(cursor->Flush());  // commits the features
  std::printf("\n");
  return features;
}

// --- Writing -------------------------------------------------------------------------------------

// Adds a ring in the direction that GeoJSON requires: outer rings run counterclockwise, and holes clockwise.
static void addRing(const Ref<IGeometry>& shape, const Variant& ring, bool isHole, const Ref<IJSONArray>& group) {
  int32_t count = 0;
  check(as<IPointCollection>(shape)->get_PointCount(&count));
  std::vector<WKSPoint> points(count);
  check(as<IPointCollection>(shape)->QueryWKSPoints(0, count, points.data()));
  double clockwise = 0;  // twice the area; negative if the ring runs counterclockwise
  for (int32_t i = 0; i < count; ++i) {
    const WKSPoint &from = points[i], &to = points[(i + 1) % count];
    clockwise += (to.X - from.X) * (to.Y + from.Y);
  }
  std::vector<Variant> vertices = elementsOf(ring);
  if ((clockwise > 0) != isHole) std::reverse(vertices.begin(), vertices.end());
  Ref<IJSONArray> target;
  check(group->AddNewArray(target.out()));
  for (const Variant& vertex : vertices) check(target->AddVariant(&vertex));
}

// A polygon of the library is a list of rings in any order, and those within an odd number of others are holes. Writes
// each outer ring together with its holes. `rings` has the rings as JSON.
static void groupRings(const Ref<IGeometry>& polygon, const std::vector<Variant>& rings,
                       const Ref<IJSONArray>& target) {
  const auto count = static_cast<int32_t>(rings.size());
  std::vector<Ref<IGeometry>> parts(count);
  std::vector<double> areas(count);
  std::vector<WKSEnvelope> bounds(count);
  for (int32_t i = 0; i < count; ++i) {
    check(as<IGeometryCollection>(polygon)->get_Geometry(i, parts[i].out()));
    check(as<IArea>(parts[i])->get_Area(&areas[i]));
    check(as<IEnvelopeQuery>(parts[i])->QueryWKSEnvelope(&bounds[i]));
  }
  // A hole reduces the area of the ring around it, whereas another part adds to it.
  const auto isWithin = [&](int32_t inner, int32_t outer) {
    if (areas[inner] >= areas[outer] || !bounds[inner].Intersects(bounds[outer])) return false;
    const auto both = make<IGeometryCollection>(CLSID_Polygon);
    for (const int32_t i : {inner, outer}) check(both->AddGeometry(parts[i].get(), nullptr, nullptr));
    double area = 0;
    check(as<IArea>(both)->get_Area(&area));
    return area < areas[outer];
  };
  std::vector<std::vector<int32_t>> around(count);  // the rings that contain this one
  for (int32_t i = 0; i < count; ++i)
    for (int32_t j = 0; j < count; ++j)
      if (isWithin(i, j)) around[i].push_back(j);
  for (int32_t outer = 0; outer < count; ++outer) {
    if (around[outer].size() % 2) continue;
    Ref<IJSONArray> group;
    check(target->AddNewArray(group.out()));
    addRing(parts[outer], rings[outer], false, group);
    for (int32_t i = 0; i < count; ++i) {
      const bool isHole = around[i].size() == around[outer].size() + 1 &&
                          std::find(around[i].begin(), around[i].end(), outer) != around[i].end();
      if (isHole) addRing(parts[i], rings[i], true, group);
    }
  }
}

static void writeShape(const Ref<IGeometry>& shape, const Ref<IJSONObject>& feature) {
  static const auto converter = make<IJSONConverterGeometry>(CLSID_GeometryJSONConverter);
  if (!shape) return check(feature->PutNull(BString(u"geometry")));
  vornGeometryType type{};
  check(shape->get_GeometryType(&type));
  const auto converted = make<IJSONObject>(CLSID_JSONObject), geometry = make<IJSONObject>(CLSID_JSONObject);
  check(converter->WriteGeometry(shape.get(), converted.get()));
  const Variant coordinates = valueIn(converted, u"coordinates");
  const char16_t* const name = type == vornGeometryPoint      ? u"Point"
                               : type == vornGeometryPolyline ? u"MultiLineString"
                                                              : u"MultiPolygon";
  check(geometry->PutString(BString(u"type"), BString(name)));
  if (type == vornGeometryPolygon) {
    Ref<IJSONArray> target;
    check(geometry->PutNewArray(BString(u"coordinates"), target.out()));
    groupRings(shape, elementsOf(coordinates), target);
  } else {
    check(geometry->PutVariant(BString(u"coordinates"), &coordinates));
  }
  check(feature->PutObject(BString(u"geometry"), geometry.get()));
}

// Writes a class that `import` has made. For others, project the shapes (IQueryFilter::putref_OutputSpatialReference),
// and choose the fields. Dates are written as milliseconds since 1970.
static void write(const Ref<IFeatureClass>& features, const std::string& path) {
  std::ofstream file(path);
  file << R"({"type": "FeatureCollection", "features": [)";
  Ref<IFields> fields;
  Ref<IFeatureCursor> cursor;
  int32_t fieldCount = 0;
  const char* before = "\n";
  check(features->get_Fields(fields.out()));
  check(fields->get_FieldCount(&fieldCount));
  check(features->Search(nullptr, VARIANT_TRUE, cursor.out()));
  for (Ref<IFeature> feature; fetched(cursor->NextFeature(feature.out()));) {
    const auto json = make<IJSONObject>(CLSID_JSONObject), properties = make<IJSONObject>(CLSID_JSONObject);
    Ref<IGeometry> shape;
    check(feature->get_Shape(shape.out()));
    check(json->PutString(BString(u"type"), BString(u"Feature")));
    writeShape(shape, json);
    for (int32_t i = 0; i < fieldCount; ++i) {
      Ref<IField> field;
      vornFieldType type{};
      BString name;
      Variant value;
      check(fields->get_Field(i, field.out()));
      check(field->get_Type(&type));
      if (type == vornFieldTypeOID || type == vornFieldTypeGeometry || type == vornFieldTypeBlob) continue;
      check(field->get_AliasName(name.out()));
      check(feature->get_Value(i, value.out()));
      check(properties->PutVariant(name, &value));
    }
    check(json->PutObject(BString(u"properties"), properties.get()));
    BString text;
    check(json->ToText(text.out()));
    file << std::exchange(before, ",\n") << host::utf8(text.view());
  }
  file << "\n]}\n";
  host::expect(bool(file.flush()), "The file cannot be written.");
}

int main(int argumentCount, char** arguments) {
  host::expect(argumentCount == 1 || argumentCount == 3, "Usage: geojson FILE.geojson COPY.geojson");
  const auto workspace = town::newWorkspace("build/geojson.db");
  std::string source = "build/parks.geojson", copy = "build/copy.geojson";
  if (argumentCount == 3)
    source = arguments[1], copy = arguments[2];
  else
    std::ofstream(source) << kParks;

  write(import(source, workspace), copy);

  Contents original, copied;
  readFeatures(source, [&](const auto& feature) { original.add(feature); });
  readFeatures(copy, [&](const auto& feature) { copied.add(feature); });
  host::expect(copied.count == original.count && copied.properties.size() == original.properties.size(),
               "The copy should have the same features.");
  std::printf("Wrote %d features to %s\n", copied.count, copy.c_str());
}

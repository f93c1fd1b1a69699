// Reads GeoJSON files into feature classes, and writes them again. Copy this file and host.h to use it in a program of
// your own:
//
//   const auto parks = host::readGeoJson("parks.geojson", workspace, u"Parks");
//   host::writeGeoJson(parks, "copy.geojson");
//
//   Ref<IFeatureCursor> cursor;
//   check(parks->Search(filter.get(), VARIANT_TRUE, cursor.out()));
//   host::writeGeoJson(cursor, "found.geojson");
#pragma once

#include <algorithm>
#include <fstream>
#include <functional>
#include <utility>
#include <vector>

#include <vorn/field_checker.h>
#include <vorn/file_stream.h>
#include <vorn/geometry.h>
#include <vorn/json_reader.h>
#include <vorn/workspace.h>

#include "host.h"

namespace host {

// Creates a feature class with the features of a file, which can be of any size. Features of several geometry types
// give a class that takes every type. Each property becomes a field; if SQL does not allow its name, such as
// "addr:street", the field gets a similar one and keeps the original as its alias. `name`, too, must be allowed in SQL.
//
// Heights, the ids of features, and properties that are lists, objects or always null are left out. Coordinates are
// taken as longitudes and latitudes, and rounded to ten decimals. Numbers become doubles, which round integers beyond
// 2^53, and true becomes 1. A property that is a string in some features becomes one in all, and a property without a
// name gets one. Geometry collections are refused.
//
// Shapes beyond a longitude of 180 degrees are brought back to the map, and cut at its edge. Polygons whose longitudes
// jump from 180 to -180 degrees are cut there, too, but lines are not. A polygon that surrounds a pole is extended to
// it. Sides of polygons that are longer than 180 degrees, but do not jump there, are refused.
inline vorn::Ref<vorn::IFeatureClass> readGeoJson(const std::filesystem::path& file,
                                                  const vorn::Ref<vorn::IWorkspace>& workspace,
                                                  const std::u16string& name);

// Writes the features of a class, or those that a cursor returns, and replaces the file. Get the cursor from a search
// of a feature class or a selection. The features can have any coordinate system. The properties get the aliases of the
// fields as their names. ObjectIDs and heights are left out, dates become strings, and blobs and other objects become
// null. Parts of a polygon that overlap or share a border are merged, because GeoJSON does not allow them.
inline void writeGeoJson(const vorn::Ref<vorn::IUnknown>& features, const std::filesystem::path& file);

// The rest of this file is only used by these two functions.
namespace geojson {

using namespace vorn;

inline constexpr int32_t kWgs84 = 4326, kWgs84WithHeights = 4979;  // all GeoJSON files are in WGS 84
inline Ref<ISpatialReference> referenceOf(int32_t system) {
  Ref<ISpatialReference> reference;
  check(make<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(system, reference.out()));
  return reference;
}

// --- Reading -------------------------------------------------------------------------------------

inline Ref<IJSONObject> objectOf(const VARIANT& value) {
  expect(value.vt == VT_UNKNOWN, "A feature, its geometry or its properties are not an object.");
  return as<IJSONObject>(Ref(value.punkVal));
}
// Both return null if the member, or the object itself, is missing or null.
inline Variant valueIn(const Ref<IJSONObject>& object, std::u16string_view name) {
  Variant value;
  VARIANT_BOOL found = VARIANT_FALSE;
  if (object) check(object->TryGetAsVariant(BString(name), value.out(), &found));
  return found ? value : Variant::null();
}
inline Ref<IJSONObject> objectIn(const Ref<IJSONObject>& object, std::u16string_view name) {
  const Variant value = valueIn(object, name);
  return value.isNull() ? Ref<IJSONObject>() : objectOf(value);
}
inline double numberOf(const Variant& value) {
  expect(value.vt == VT_R8 || value.vt == VT_I4, "A feature has a coordinate that is not a valid number.");
  return value.vt == VT_R8 ? value.dblVal : value.lVal;
}
inline std::vector<Variant> elementsOf(const Variant& list) {
  expect(list.vt == VT_UNKNOWN, "The coordinates of a feature are not lists of numbers.");
  const auto json = as<IJSONArray>(Ref(list.punkVal));
  int32_t count = 0;
  check(json->get_Count(&count));
  std::vector<Variant> elements(count);
  for (int32_t i = 0; i < count; ++i) check(json->GetValue(i, elements[i].out()));
  return elements;
}

// Passes on each feature as soon as it is read, so that the file need not fit into memory.
class FeatureHandler final : public IJSONElementHandler {
 public:
  using Take = std::function<void(const Ref<IJSONObject>& feature)>;
  explicit FeatureHandler(const Take& take) : take_(take) {}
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
    ++number_;
    try {
      take_(objectOf(*element));
      return S_OK;
    } catch (const Error& error) {
      exception =
          std::make_exception_ptr(Error(error.code, "Feature " + std::to_string(number_) + ": " + error.what()));
      return E_ABORT;
    } catch (...) {
      exception = std::current_exception();
      return E_ABORT;
    }
  }
  std::exception_ptr exception;  // of `take`, because OnElement must not throw

 private:
  const Take& take_;
  int64_t number_ = 0;  // of the feature, from 1
};

inline void readFeatures(const std::filesystem::path& file, const FeatureHandler::Take& take) {
  const auto stream = make<IStream>(CLSID_FileStream);
  check(as<IFileStream>(stream)->Open(BString(file.u16string()), FileStreamMode::Read));
  const auto reader = make<IJSONReader>(CLSID_JSONReader);
  check(reader->SetStream(stream.get()));
  FeatureHandler handler(take);
  Ref<IJSONObject> root;
  const HRESULT result = reader->ReadObject(&handler, root.out());
  if (handler.exception) std::rethrow_exception(handler.exception);
  check(result);
  expect(valueIn(root, u"features").vt == VT_UNKNOWN, "The file is not a GeoJSON feature collection.");
}

inline vornGeometryType typeOf(const Ref<IJSONObject>& geometry) {
  static constexpr std::pair<std::u16string_view, vornGeometryType> kTypes[] = {
      {u"Point", vornGeometryPoint},         {u"MultiPoint", vornGeometryMultipoint},
      {u"LineString", vornGeometryPolyline}, {u"MultiLineString", vornGeometryPolyline},
      {u"Polygon", vornGeometryPolygon},     {u"MultiPolygon", vornGeometryPolygon}};
  const Variant name = valueIn(geometry, u"type");
  const auto known = std::find_if(std::begin(kTypes), std::end(kTypes), [&](const auto& each) {
    return name.vt == VT_BSTR && view(name.bstrVal) == each.first;
  });
  expect(known != std::end(kTypes), "A feature has a GeometryCollection, or another geometry that cannot be read.");
  return known->second;
}

using Points = std::vector<WKSPoint>;

// Appends the lists of positions within `coordinates`, at whatever depth: a Polygon has a list for each ring, and a
// MultiPolygon has a list of them for each polygon.
inline void addParts(const std::vector<Variant>& coordinates, std::vector<Points>& parts) {
  Points part;
  for (const Variant& each : coordinates) {
    const auto elements = elementsOf(each);
    if (elements.size() >= 2 && elements[0].vt != VT_UNKNOWN) {
      part.push_back({numberOf(elements[0]), numberOf(elements[1])});
      expect(std::abs(part.back().Y) < 91, "The coordinates of a feature are not longitudes and latitudes in degrees.");
    } else {
      addParts(elements, parts);
    }
  }
  if (!part.empty()) parts.push_back(std::move(part));
}

// Lets longitudes run on beyond 180 degrees where they would jump to -180, or the other way round. Returns true if the
// ring surrounds a pole, to which it is then extended.
inline bool unroll(Points& ring) {
  const auto hasSideAt = [&](double longitude) {
    const auto isSide = [&](const WKSPoint& a, const WKSPoint& b) { return a.X == longitude && b.X == longitude; };
    return std::adjacent_find(ring.begin(), ring.end(), isSide) != ring.end();
  };
  if (hasSideAt(-180) && hasSideAt(180)) return false;  // it fills the whole width of the map
  double before = ring.front().X;
  for (size_t i = 1; i < ring.size(); ++i) {
    const double length = std::abs(ring[i].X - std::exchange(before, ring[i].X));
    expect(
        length <= 180 || length > 340,
        "A side of a polygon spans more than half the earth. Add a position in its middle, or cut the polygon at the "
        "180th meridian.");
    ring[i].X -= 360 * std::rint((ring[i].X - ring[i - 1].X) / 360);
  }
  const WKSPoint first = ring.front(), last = ring.back();
  if (std::abs(last.X - first.X) < 180) return false;
  const double pole = std::copysign(90, first.Y);
  ring.insert(ring.end(), {{last.X, pole}, {first.X, pole}});
  return true;
}

inline Ref<IGeometry> shapeIn(const Ref<IJSONObject>& feature) {
  const auto geometry = objectIn(feature, u"geometry");
  if (!geometry) return {};
  const vornGeometryType type = typeOf(geometry);
  const auto shape = make<IGeometry>(geometryClassId(type));
  std::vector<Points> parts;
  bool hasPole = false;
  addParts({valueIn(geometry, u"coordinates")}, parts);
  for (Points& part : parts) {
    if (type == vornGeometryPoint) {
      check(as<IPoint>(shape)->PutCoords(part[0].X, part[0].Y));
      continue;
    }
    if (type == vornGeometryPolygon && unroll(part)) hasPole = true;
    const auto target =
        type == vornGeometryMultipoint ? shape : make<IGeometry>(type == vornGeometryPolygon ? CLSID_Ring : CLSID_Path);
    check(as<IPointCollection>(target)->AddWKSPoints(static_cast<int32_t>(part.size()), part.data()));
    if (target != shape) check(as<IGeometryCollection>(shape)->AddGeometry(target.get(), nullptr, nullptr));
  }
  // Project brings the shape back to the map, and cuts it at the 180th meridian, but only if the system changes. These
  // two have the same longitudes and latitudes.
  check(shape->putref_SpatialReference(referenceOf(kWgs84WithHeights).get()));
  check(shape->Project(referenceOf(kWgs84).get()));
  if (hasPole) check(as<IPolygon>(shape)->SimplifyPolygon());  // joins parts that have a side in common
  return shape;
}

// No field can hold an object or a list, and a number field would store true as -1.
inline Variant propertyIn(const Ref<IJSONObject>& properties, std::u16string_view name) {
  const Variant value = valueIn(properties, name);
  if (value.vt == VT_UNKNOWN) return Variant::null();
  return value.vt == VT_BOOL ? Variant(value.boolVal ? 1 : 0) : value;
}

// The geometry type and the properties of all features. A GeoJSON file does not list them, so it is read twice: first
// to find them, and then to insert the features.
struct Schema {
  vornGeometryType shapeType = vornGeometryNull;
  std::vector<std::pair<std::u16string, vornFieldType>> properties;

  void include(const Ref<IJSONObject>& feature) {
    if (const auto geometry = objectIn(feature, u"geometry")) {
      const vornGeometryType type = typeOf(geometry);
      shapeType = shapeType == vornGeometryNull || shapeType == type ? type : vornGeometryAny;
    }
    const auto values = objectIn(feature, u"properties");
    int32_t count = 0;
    if (values) check(values->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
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

inline constexpr int32_t kFirstProperty = 2;  // behind the ObjectID and the shape

inline Ref<IFeatureClass> createClass(const Ref<IWorkspace>& workspace, const std::u16string& name,
                                      const Schema& schema) {
  const auto fields = make<IFieldsEdit>(CLSID_Fields);
  const auto addField = [&](const std::u16string& fieldName, vornFieldType type) {
    const auto field = make<IFieldEdit>(CLSID_Field);
    check(field->put_Name(BString(fieldName)));
    check(field->put_AliasName(BString(fieldName)));
    check(field->put_Type(type));
    check(fields->AddField(field.get()));
    return field;
  };
  const auto shapes = make<IGeometryDefEdit>(CLSID_GeometryDef);
  check(shapes->put_GeometryType(schema.shapeType));
  check(shapes->putref_SpatialReference(referenceOf(kWgs84).get()));
  addField(u"OBJECTID", vornFieldTypeOID);
  check(addField(u"Shape", vornFieldTypeGeometry)->putref_GeometryDef(shapes.get()));
  // The library computes the values of fields with these names. These placeholders make the checker rename properties
  // that are called the same.
  for (const char16_t* computed : {u"Shape_Area", u"Shape_Length"}) addField(computed, vornFieldTypeDouble);
  for (const auto& [property, type] : schema.properties) addField(property, type);

  const auto checker = make<IFieldChecker>(CLSID_FieldChecker);
  Ref<IEnumFieldError> errors;
  Ref<IFields> accepted;
  check(checker->putref_ValidateWorkspace(workspace.get()));
  check(checker->Validate(as<IFields>(fields).get(), errors.out(), accepted.out()));
  for (int computed = 0; computed < 2; ++computed) {
    Ref<IField> field;
    check(accepted->get_Field(kFirstProperty, field.out()));
    check(as<IFieldsEdit>(accepted)->DeleteField(field.get()));
  }
  Ref<IFeatureClass> created;
  check(as<IWorkspaceOpen>(workspace)->CreateFeatureClass(
      BString(name), accepted.get(), nullptr, nullptr, kSimpleFeatureType, BString(u"Shape"), nullptr, created.out()));
  return created;
}

inline void insertFeatures(const std::filesystem::path& file, const Schema& schema,
                           const Ref<IFeatureClass>& features) {
  Ref<IFeatureCursor> cursor;
  Ref<IFeatureBuffer> buffer;
  check(features->Insert(VARIANT_TRUE, cursor.out()));
  check(features->CreateFeatureBuffer(buffer.out()));
  readFeatures(file, [&](const Ref<IJSONObject>& feature) {
    check(buffer->putref_Shape(shapeIn(feature).get()));
    const auto values = objectIn(feature, u"properties");
    int32_t field = kFirstProperty;
    for (const auto& property : schema.properties) {
      const Variant value = propertyIn(values, property.first);
      check(buffer->put_Value(field++, &value));
    }
    check(cursor->InsertFeature(buffer.get(), nullptr));
  });
  check(cursor->Flush());  // commits the features
}

// --- Writing -------------------------------------------------------------------------------------

inline Points pointsOf(const Ref<IGeometry>& shape) {
  int32_t count = 0;
  check(as<IPointCollection>(shape)->get_PointCount(&count));
  Points points(count);
  check(as<IPointCollection>(shape)->QueryWKSPoints(0, count, points.data()));
  return points;
}
inline std::vector<Ref<IGeometry>> partsOf(const Ref<IGeometry>& shape) {
  int32_t count = 0;
  check(as<IGeometryCollection>(shape)->get_GeometryCount(&count));
  std::vector<Ref<IGeometry>> parts(count);
  for (int32_t i = 0; i < count; ++i) check(as<IGeometryCollection>(shape)->get_Geometry(i, parts[i].out()));
  return parts;
}

// Returns a closed ring in the direction that GeoJSON requires: outer rings run counterclockwise, and holes clockwise.
inline Points ringOf(const Ref<IGeometry>& shape, bool isHole) {
  Points ring = pointsOf(shape);
  ring.push_back(ring[0]);
  double clockwise = 0;  // twice the area; negative if the ring runs counterclockwise
  for (size_t i = 1; i < ring.size(); ++i) clockwise += (ring[i].X - ring[i - 1].X) * (ring[i].Y + ring[i - 1].Y);
  if ((clockwise > 0) != isHole) std::reverse(ring.begin(), ring.end());
  return ring;
}

// A polygon of the library is a list of rings in any order, and those within an odd number of others are holes. Returns
// each outer ring together with its holes.
inline std::vector<std::vector<Points>> polygonsOf(const Ref<IGeometry>& shape) {
  struct Ring {
    Ref<IGeometry> shape;
    double area = 0;
    WKSEnvelope bounds;
    bool isHole = false;
    const Ring* around = nullptr;  // the smallest ring that contains this one
  };
  std::vector<Ring> rings;
  for (const auto& part : partsOf(shape)) {
    Ring& ring = rings.emplace_back();
    ring.shape = part;
    check(as<IArea>(part)->get_Area(&ring.area));
    check(as<IEnvelopeQuery>(part)->QueryWKSEnvelope(&ring.bounds));
  }
  // A hole reduces the area of the ring around it, whereas another part adds to it.
  const auto isWithin = [](const Ring& inner, const Ring& outer) {
    if (inner.area >= outer.area || !inner.bounds.Intersects(outer.bounds)) return false;
    const auto both = make<IGeometryCollection>(CLSID_Polygon);
    for (const Ring* ring : {&inner, &outer}) check(both->AddGeometry(ring->shape.get(), nullptr, nullptr));
    double area = 0;
    check(as<IArea>(both)->get_Area(&area));
    return area < outer.area;
  };
  for (Ring& ring : rings)
    for (const Ring& other : rings)
      if (isWithin(ring, other)) {
        ring.isHole = !ring.isHole;
        if (!ring.around || other.area < ring.around->area) ring.around = &other;
      }
  std::vector<std::vector<Points>> polygons;
  for (const Ring& outer : rings) {
    if (outer.isHole) continue;
    auto& polygon = polygons.emplace_back();
    polygon.push_back(ringOf(outer.shape, false));
    for (const Ring& ring : rings)
      if (ring.isHole && ring.around == &outer) polygon.push_back(ringOf(ring.shape, true));
  }
  return polygons;
}

// Writes a position, or a list of positions or of other lists. Those within another list have no name.
inline void writeList(const Ref<IJSONWriter>& json, const char16_t* name, const WKSPoint& position) {
  check(json->StartArray(BString(name)));
  check(json->WriteDoubleElement(position.X));
  check(json->WriteDoubleElement(position.Y));
  check(json->EndArray());
}
template <class T>
void writeList(const Ref<IJSONWriter>& json, const char16_t* name, const std::vector<T>& list) {
  check(json->StartArray(BString(name)));
  for (const T& each : list) writeList(json, nullptr, each);
  check(json->EndArray());
}

template <class T>
void writeGeometry(const Ref<IJSONWriter>& json, const char16_t* type, const T& coordinates) {
  check(json->StartObject(BString(u"geometry")));
  check(json->WriteString(BString(u"type"), BString(type)));
  writeList(json, u"coordinates", coordinates);
  check(json->EndObject());
}

inline void writeShape(const Ref<IJSONWriter>& json, const Ref<IGeometry>& shape) {
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  if (shape) check(shape->get_IsEmpty(&isEmpty));
  if (isEmpty) return check(json->WriteNull(BString(u"geometry")));
  vornGeometryType type{};
  check(shape->get_GeometryType(&type));
  if (type == vornGeometryPoint) {
    WKSPoint position;
    check(as<IPoint>(shape)->QueryCoords(&position.X, &position.Y));
    writeGeometry(json, u"Point", position);
  } else if (type == vornGeometryMultipoint) {
    writeGeometry(json, u"MultiPoint", pointsOf(shape));
  } else if (type == vornGeometryPolyline) {
    std::vector<Points> lines;
    for (const auto& part : partsOf(shape)) lines.push_back(pointsOf(part));
    if (lines.size() == 1) return writeGeometry(json, u"LineString", lines[0]);
    writeGeometry(json, u"MultiLineString", lines);
  } else {
    const auto polygons = polygonsOf(shape);
    if (polygons.size() == 1) return writeGeometry(json, u"Polygon", polygons[0]);
    writeGeometry(json, u"MultiPolygon", polygons);
  }
}

}  // namespace geojson

inline vorn::Ref<vorn::IFeatureClass> readGeoJson(const std::filesystem::path& file,
                                                  const vorn::Ref<vorn::IWorkspace>& workspace,
                                                  const std::u16string& name) {
  using namespace geojson;
  Schema schema;
  readFeatures(file, [&](const auto& feature) { schema.include(feature); });
  const auto features = createClass(workspace, name, schema);
  try {
    insertFeatures(file, schema, features);
  } catch (...) {
    static_cast<void>(as<IDataset>(features)->Delete());
    throw;
  }
  return features;
}

inline void writeGeoJson(const vorn::Ref<vorn::IUnknown>& features, const std::filesystem::path& file) {
  using namespace geojson;
  auto cursor = query<IFeatureCursor>(features);
  if (!cursor) check(as<IFeatureClass>(features)->Search(nullptr, VARIANT_TRUE, cursor.out()));
  Ref<IFields> fields;
  int32_t fieldCount = 0;
  check(cursor->get_Fields(fields.out()));
  check(fields->get_FieldCount(&fieldCount));
  std::vector<std::pair<int32_t, BString>> properties;  // indexes of fields, and their aliases
  for (int32_t i = 0; i < fieldCount; ++i) {
    Ref<IField> field;
    vornFieldType type{};
    BString alias;
    check(fields->get_Field(i, field.out()));
    check(field->get_Type(&type));
    check(field->get_AliasName(alias.out()));
    if (type != vornFieldTypeOID && type != vornFieldTypeGeometry) properties.emplace_back(i, alias);
  }

  const auto reference = referenceOf(kWgs84);
  std::ofstream output(file);
  output << R"({"type": "FeatureCollection", "features": [)";
  const auto json = make<IJSONWriter>(CLSID_JSONWriter);
  const char* separator = "\n";
  for (Ref<IFeature> feature; fetched(cursor->NextFeature(feature.out()));) {
    Ref<IGeometry> shape;
    check(feature->get_ShapeCopy(shape.out()));
    if (shape) check(shape->Project(reference.get()));
    if (const auto polygon = query<IPolygon>(shape)) check(polygon->SimplifyPolygon());
    check(json->Init());
    check(json->StartObject(nullptr));
    check(json->WriteString(BString(u"type"), BString(u"Feature")));
    writeShape(json, shape);
    check(json->StartObject(BString(u"properties")));
    for (const auto& [field, name] : properties) {
      Variant value;
      check(feature->get_Value(field, value.out()));
      if (value.vt == VT_EMPTY) continue;  // the search has not fetched it
      if (value.vt == VT_DATE) check(VariantChangeTypeEx(&value, &value, 0, 0, VT_BSTR));
      if (value.vt == VT_UNKNOWN) value = Variant::null();
      check(json->WriteVariant(name, &value));
    }
    check(json->EndObject());
    check(json->EndObject());
    SAFEARRAY* text = nullptr;
    check(json->GetOutput(&text));
    output << std::exchange(separator, ",\n");
    output.write(static_cast<const char*>(text->data), text->count);
    check(SafeArrayDestroy(text));
  }
  output << "\n]}\n";
  expect(bool(output.flush()), "The file cannot be written.");
}

}  // namespace host

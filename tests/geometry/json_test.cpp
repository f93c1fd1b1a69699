// The JSON converter for geometries and spatial references.
#include <gmock/gmock.h>

#include <vorn/errors.h>
#include <vorn/external_serializer.h>

#include "samples.h"
#include "support/geometry_documents.h"
#include "support/persisted.h"

namespace vorn {

// Runs each sample twice, first without a spatial reference and then with one, and sends it
// through text and back. The geometry's own type is passed as the type to expect, so the reader
// also has to accept what the writer put down.
TEST(GeometryJsonTest, EveryTypeRoundTrips) {
  for (const auto& system : {Ref<ISpatialReference>(), reference(kUtm32)})
    for (const auto& original : samples()) {
      // Setting the reference even when it is null makes the first pass start from a geometry
      // without one, whatever the sample came with.
      ASSERT_EQ(original->putref_SpatialReference(system.get()), S_OK);
      const std::u16string json = geometryToJson(original.get());
      SCOPED_TRACE(toUtf8(json));
      Ref<IGeometry> copy;
      ASSERT_EQ(geometryFromJson(json, get(original, &IGeometry::get_GeometryType), copy), S_OK);
      EXPECT_TRUE(isEqual(original, copy));
      const auto its = ask(*copy, &IGeometry::get_SpatialReference);
      // Both directions matter: a reference that was set must come back equal, and one that was
      // not set must come back as null rather than as some default.
      EXPECT_TRUE(system ? its && equal(its.get(), system.get()) : !its);
    }
}

TEST(GeometryJsonTest, InvalidJsonIsRejectedWithAReason) {
  // Each row breaks one rule. Without "hasZ" or "hasM" a position has exactly two numbers, so
  // [1,2,3] has one too many, while "hasM":true makes [1,2] one short. Null is refused for x or y,
  // and a ring such as [0,0],[0,1],[1,1] fails because it does not return to its start.
  const struct {
    vornGeometryType type;
    const char* json;
    // A fragment of the error text is enough to match, so the wording around it can change without
    // breaking a row.
    const char* reason;
    // Rows that leave the result out expect this general code; the others name a more specific
    // one.
    HRESULT result = E_INVALIDARG;
  } cases[] = {
      {vornGeometryPoint, R"({"x":1,"y":2})", "[coordinates]", error::MissingJsonParameter},
      {vornGeometryPoint, R"({"coordinates":"1 2"})", "\"coordinates\"", DISP_E_TYPEMISMATCH},
      {vornGeometryPoint, R"({"hasZ":1,"coordinates":[1,2]})", "\"hasZ\"", DISP_E_TYPEMISMATCH},
      {vornGeometryPoint, R"({"coordinates":[1,2,3]})", "too many numbers"},
      {vornGeometryPoint, R"({"hasM":true,"coordinates":[1,2]})", "too few"},
      {vornGeometryPoint, R"({"coordinates":[1,"2"]})", "not a number"},
      {vornGeometryPoint, R"({"coordinates":[[1,2],[3,4]]})", "not a number"},
      {vornGeometryPoint, R"({"coordinates":[1,null]})", "finite"},
      {vornGeometryPoint, R"({"coordinates":[1,2],"spatialReference":4326})", "\"spatialReference\"",
       DISP_E_TYPEMISMATCH},
      {vornGeometryPoint, R"({"coordinates":[1,2],"spatialReference":{"definition":"EPSG:1"}})", "spatial reference",
       error::InvalidSpatialReference},
      {vornGeometryMultipoint, R"({"type":"Envelope","coordinates":[[0,0],[1,1]]})", "not of type Multipoint"},
      {vornGeometryMultipoint, R"({"coordinates":[[0,0],null]})", "not nested deeply enough"},
      {vornGeometryPolyline, R"({"coordinates":[[0,0],[1,1]]})", "not nested deeply enough"},
      {vornGeometryPolyline, R"({"coordinates":[[[0,0],["INF",1]]]})", "finite"},
      {vornGeometryPolyline, R"({"coordinates":[[[0,0],[1,1]],[]]})", "no vertices"},
      {vornGeometryPolygon, R"({"coordinates":[[[0,0],[0,1],[1,1]]]})", "ring"},
      {vornGeometryPolygon, R"({"coordinates":[[[0,0]]]})", "ring"},
      {vornGeometryEnvelope, R"({"coordinates":[[0,0]]})", "two corners"},
  };
  for (const auto& [type, json, reason, result] : cases) {
    SCOPED_TRACE(json);
    Ref<IGeometry> none;
    EXPECT_EQ(geometryFromJson(toUtf16(json), type, none), result);
    // A failed read must leave the output empty, not hand back a half-built geometry.
    EXPECT_FALSE(none);
    EXPECT_THAT(toUtf8(takeErrorText()), testing::HasSubstr(reason));
  }
}

TEST(GeometryJsonTest, ReadsTheSpatialReferenceOfAGeometryDef) {
  const auto definition = create<IJSONObject>(CLSID_JSONObject);
  ASSERT_EQ(definition->Parse(BString(savedJson(sampleOf(CLSID_GeometryDef).get()))), S_OK);
  Ref<IJSONObject> json;
  VARIANT_BOOL found = VARIANT_FALSE;
  // ReadSpatialReference expects just the nested object, so it is taken out of the saved
  // definition first.
  ASSERT_EQ(definition->TryGetAsObject(BString(u"spatialReference"), json.out(), &found), S_OK);
  const auto converter = create<IJSONConverterGeometry>(CLSID_GeometryJSONConverter);
  Ref<ISpatialReference> read;
  ASSERT_EQ(converter->ReadSpatialReference(json.get(), read.out()), S_OK);
  EXPECT_TRUE(equal(read.get(), reference(kUtm32).get()));
}

TEST(GeometryJsonTest, WritesIntoAnOpenDocument) {
  const auto serializer = create<IJSONSerializer>(CLSID_GeometryJSONConverter);
  // The first vertex has a z of 5 and no m, the second an m of 7 and no z. Each gap must be
  // written as null, so that the number after it keeps its position.
  const auto road = withZs(vornGeometryPolyline, {{0, 0.5, 5}, {1, 1, kNone, 7}});
  // Init accepts a null writer; the missing writer is reported only when something is to be
  // written.
  ASSERT_EQ(serializer->Init(nullptr, nullptr), S_OK);
  EXPECT_EQ(serializer->WriteObject(road.get(), nullptr), E_UNEXPECTED);

  const auto writer = create<IJSONWriter>(CLSID_JSONWriter);
  const auto options = create<IPropertySet>(CLSID_PropertySet);
  const Variant name(u"road");
  ASSERT_EQ(options->SetProperty(BString(u"Name"), &name), S_OK);
  ASSERT_EQ(serializer->Init(writer.get(), nullptr), S_OK);
  ASSERT_EQ(writer->StartObject(nullptr), S_OK);
  // This and the next call fail inside the open object. The exact text compared at the end shows
  // that neither of them left anything in the output.
  EXPECT_EQ(serializer->WriteObject(options.get(), options.get()), E_INVALIDARG);
  EXPECT_EQ(serializer->WriteObject(newGeometry(vornGeometryPath).get(), options.get()),
            error::GeometryTypeUnsupported);
  EXPECT_EQ(serializer->WriteObject(road.get(), options.get()), S_OK);
  ASSERT_EQ(writer->EndObject(), S_OK);
  Variant output;
  ASSERT_EQ(writer->GetOutput(&output.parray), S_OK);
  // GetOutput fills in only the array pointer, so the variant must be marked as an array of bytes
  // before its elements can be read.
  output.vt = VT_ARRAY | VT_UI1;
  const auto text = elementsOf<char>(output);
  EXPECT_EQ(std::string(text.begin(), text.end()),
            R"({"road":{"type":"Polyline","hasZ":true,"hasM":true,"coordinates":[[[0,0.5,5,null],[1,1,null,7]]]}})");
}

}  // namespace vorn

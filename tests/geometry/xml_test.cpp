// Geometries as record values in XML: without their spatial reference, or as bytes.
#include <gmock/gmock.h>

#include "samples.h"
#include "support/geometry_documents.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// The bytes go into a string so that a test can cut them with substr and pass them to byteFormOf.
// Zero bytes survive, because the string is built from a range and not from a C string.
std::string storedForm(const Ref<IGeometry>& geometry) {
  const std::vector<char> bytes = bytesOf(geometry);
  return {bytes.begin(), bytes.end()};
}

TEST(GeometryXmlTest, AFlagOmitsTheSpatialReference) {
  const auto place = point(1, 2);
  ASSERT_EQ(place->putref_SpatialReference(reference(kUtm32).get()), S_OK);
  // The run with false shows that the value of the flag counts, and not merely its presence in the
  // property set.
  for (const bool without : {false, true}) {
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    const Variant flag(without);
    ASSERT_EQ(properties->SetProperty(BString(c_bstr_xml_serialize_NoSpatialReference), &flag), S_OK);
    std::string xml;
    ASSERT_EQ(saveXml(place.get(), u"Value", properties.get(), xml), S_OK);
    Ref<IUnknown> read;
    ASSERT_EQ(loadXml(xml, nullptr, read), S_OK);
    // The shapes must compare equal in both runs, so a lost reference shows only when it is asked
    // for.
    EXPECT_TRUE(isEqual(place, query<IGeometry>(read)));
    EXPECT_EQ(!ask(*query<IGeometry>(read), &IGeometry::get_SpatialReference), without);
  }
}

TEST(GeometryXmlTest, TheByteFormRoundTrips) {
  for (const auto& original : samples()) {
    const auto type = std::ranges::find(kXmlByteTypes, get(original, &IGeometry::get_GeometryType), &XmlByteType::type);
    if (type == std::end(kXmlByteTypes)) continue;  // an envelope
    const std::string xml = byteFormOf(type->name, storedForm(original));
    Ref<IUnknown> read;
    ASSERT_EQ(loadXml(xml, nullptr, read), S_OK) << xml;
    EXPECT_TRUE(isEqual(original, query<IGeometry>(read))) << xml;
  }
}

TEST(GeometryXmlTest, DamagedBytesAreRejectedWithAReason) {
  const std::string bytes = storedForm(polygon(square(0, 0, 1)));
  // Each case damages one thing: the last byte is cut off, nothing is left, sound polygon bytes
  // stand under the name of another type, the element is absent, or its text is not base 64.
  const std::pair<std::string, const char*> cases[] = {
      {byteFormOf(u"PolygonB", bytes.substr(0, bytes.size() - 1)), "damaged"},
      {byteFormOf(u"PolygonB", ""), "damaged"},
      {byteFormOf(u"PolylineB", bytes), "another kind"},
      {byteFormOf(u"MultiPatchB", bytes), "no class is known"},
      {xmlValue(u"PolygonB", ""), "missing"},
      {xmlValue(u"PolygonB", "<Bytes>not *base* 64</Bytes>"), "\"Bytes\""},
  };
  for (const auto& [xml, reason] : cases) {
    Ref<IUnknown> none;
    // Failure codes are negative, so S_FALSE would not pass as a rejection.
    EXPECT_LT(loadXml(xml, nullptr, none), S_OK) << xml;
    EXPECT_THAT(toUtf8(takeErrorText()), testing::HasSubstr(reason)) << xml;
  }
}

}  // namespace
}  // namespace vorn

// The stored forms of shapes: round trips of every type, and damaged input.
#include <gmock/gmock.h>

#include <cstring>
#include <ctime>

#include <vorn/persistence.h>
#include <vorn/streams.h>

#include "framework/streams/stream.h"
#include "framework/text/utf8.h"
#include "geometry/formats/blob.h"
#include "samples.h"
#include "support/persisted.h"

namespace vorn {

TEST(GeometryFormsTest, EveryTypeRoundTripsThroughStreamAndXml) {
  for (const auto& original : samples()) {
    // The samples get a spatial reference first, so that the test also shows whether both forms
    // keep it.
    ASSERT_EQ(original->putref_SpatialReference(reference(kUtm32).get()), S_OK);
    const auto stream = create<IStream>(CLSID_MemoryStream);
    ASSERT_EQ(SaveObject(original.get(), stream.get(), false), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    Ref<IGeometry> fromStream;
    ASSERT_EQ(read(stream.get(), fromStream), S_OK);

    std::string xml;
    ASSERT_EQ(saveXml(original.get(), u"Shape", nullptr, xml), S_OK);
    Ref<IUnknown> fromXml;
    ASSERT_EQ(loadXml(xml, nullptr, fromXml), S_OK) << xml;

    // Puts both copies through the same checks. The query gives null if the XML led to an object
    // that is no shape, which the first assertion catches.
    for (const auto& copy : {fromStream, query<IGeometry>(fromXml)}) {
      ASSERT_TRUE(copy);
      EXPECT_TRUE(isEqual(original, copy)) << xml;
      Ref<ISpatialReference> system;
      ASSERT_EQ(copy->get_SpatialReference(system.out()), S_OK);
      EXPECT_TRUE(ask(query<IClone>(system), &IClone::IsEqual, query<IClone>(reference(kUtm32)).get()));
    }
  }
}

// A row uses the modified flag to decide whether to store its shape.
TEST(GeometryFormsTest, LoadingDifferentCoordinatesSetsTheModifiedFlag) {
  // With x = 1 the stream holds the place that the point already has, and the flag must stay
  // clear. With x = 2 the place differs, and the flag must be set.
  for (const double x : {1, 2}) {
    const auto place = point(1, 1);
    const auto stream = create<IStream>(CLSID_MemoryStream);
    ASSERT_EQ(query<IPersistStream>(point(x, 1))->Save(stream.get(), false), S_OK);
    ASSERT_EQ(stream->Seek(0, SeekFrom::Start, nullptr), S_OK);
    // Clears what building the point may have left in the flag, so that only the load can set it.
    resetMark(place);
    ASSERT_EQ(query<IPersistStream>(place)->Load(stream.get()), S_OK);
    EXPECT_EQ(isModified(place), x != 1);
  }
}

// Other programs write this format, too.
TEST(GeometryFormsTest, TheXmlFormatIsAsDocumented) {
  Ref<IUnknown> loaded;
  // Spaces separate ordinates, commas separate points and semicolons separate parts. With HasZ and
  // HasM, the order is x, y, z, m: "0.1 -2e3 5.25 inf" is the point (0.1, -2000) with Z 5.25 and
  // an infinite M. The prefix g is arbitrary, as only its namespace identifies the type; the next
  // test uses t.
  ASSERT_EQ(loadXml("<Shape xmlns:g='http://www.vorn.example/schemas/current' "
                    "xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xsi:type='g:Polyline'>"
                    "<HasZ>true</HasZ><HasM>true</HasM>"
                    "<Coordinates>0.1 -2e3 5.25 inf, 1 1 nan 3;\n 7 7 5 4, 8 9 6 -inf</Coordinates></Shape>",
                    nullptr, loaded),
            S_OK);
  const auto line = query<IGeometry>(loaded);
  EXPECT_EQ(partsOf(line), (std::vector<Points>{{{0.1, -2000}, {1, 1}}, {{7, 7}, {8, 9}}}));
  // A NaN is not equal to itself, so it needs a matcher of its own.
  EXPECT_THAT(zsOf(line), testing::ElementsAre(5.25, testing::IsNan(), 5, 6));
  EXPECT_THAT(valuesOf(line, &IPoint::get_M), testing::ElementsAre(kInfinity, 3, 4, -kInfinity));
}

TEST(GeometryFormsTest, InvalidCoordinateStringsAreRejected) {
  // Among the faults are a missing y, a comma or semicolon with nothing behind it, a third
  // ordinate without HasZ, a word, a NaN as x and a number too large for a double. In the last
  // text, each ring has just two points.
  for (const char* text : {"1", "1 2,", "1 2; ", "1 2 3", "1 2,x", "nan 1", "1e999 2, 3 4", "0 0, 1 1; 2 2, 3 3"}) {
    const std::string xml = std::string(
                                "<Shape xmlns:t='http://www.vorn.example/schemas/current' "
                                "xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' xsi:type='t:Polygon'>"
                                "<Coordinates>") +
                            text + "</Coordinates></Shape>";
    Ref<IUnknown> none;
    // Failure codes are negative and S_OK is 0, so this accepts any failure but no success code.
    EXPECT_LT(loadXml(xml, nullptr, none), S_OK) << text;
    EXPECT_FALSE(none) << text;
  }
}

TEST(GeometryBytesTest, EveryTypeRoundTrips) {
  for (const auto& original : samples()) {
    const std::vector<char> bytes = bytesOf(original);
    const auto type = get(original, &IGeometry::get_GeometryType);
    // The type and the bounds are read straight from the bytes, without building a shape, and must
    // agree with what the shape itself says.
    EXPECT_EQ(geometry::blobType(bytes.data(), bytes.size()), type);
    const WKSEnvelope bounds = geometry::blobBounds(bytes.data(), bytes.size()), expected = boundsOf(original);
    EXPECT_EQ(bounds.IsEmpty(), expected.IsEmpty());
    // Bounds that are not empty must match bit for bit. For empty ones, it is enough that both
    // sides are empty.
    EXPECT_TRUE(bounds.IsEmpty() || std::memcmp(&bounds, &expected, sizeof bounds) == 0);

    const auto copy = newGeometry(type);
    const auto target = query<IGeometryBytes>(copy);
    // Use an unaligned address, as SQLite may.
    std::vector<char> moved(bytes.size() + 1);
    std::memcpy(moved.data() + 1, bytes.data(), bytes.size());
    ASSERT_EQ(target->ImportBytes(moved.data() + 1, static_cast<uint32_t>(bytes.size())), S_OK);
    EXPECT_TRUE(isEqual(original, copy));
    // The import filled a new shape, yet the flag stays clear. This differs from loading a stream,
    // where new coordinates set it.
    EXPECT_FALSE(isModified(copy));
    EXPECT_EQ(bytesOf(copy), bytes);

    SAFEARRAY* array = nullptr;
    ASSERT_EQ(target->ExportArray(&array), S_OK);
    ASSERT_EQ(array->count, bytes.size());
    EXPECT_EQ(std::memcmp(array->data, bytes.data(), bytes.size()), 0);
    EXPECT_EQ(SafeArrayDestroy(array), S_OK);
  }
}

TEST(GeometryBytesTest, DamagedBytesAreRejectedOrReadAsAValidShape) {
  for (const auto& original : samples()) {
    const std::vector<char> bytes = bytesOf(original);
    const auto geometry = clone(original);
    const auto target = query<IGeometryBytes>(geometry);
    // Tries each length from 0 to one byte less than the whole. The cut bytes have a vector of
    // their own, so that reading on past the cut would leave its memory and not find the rest of
    // the shape.
    for (size_t size = 0; size < bytes.size(); ++size) {
      const std::vector<char> cut(bytes.begin(), bytes.begin() + size);
      EXPECT_EQ(target->ImportBytes(cut.data(), static_cast<uint32_t>(size)), E_FAIL) << size;
    }
    EXPECT_TRUE(isEqual(original, geometry)) << "a failed import changes nothing";

    const auto test = create<ISpatialTest>(CLSID_SpatialTest);
    ASSERT_EQ(test->Init(polygon(square(-1, -1, 5)).get(), vornSpatialRelIntersects, nullptr), S_OK);
    // Flips each bit of the blob once, always starting from the intact bytes. Bit 13, for example,
    // is in byte 13 / 8 = 1 with the mask 1 << 5.
    for (size_t bit = 0; bit < 8 * bytes.size(); ++bit) {
      std::vector<char> flipped = bytes;
      flipped[bit / 8] ^= 1 << bit % 8;
      VARIANT_BOOL passes = VARIANT_FALSE;
      // Either answer is fine for damaged bytes, and so is an error. The call only has to return.
      static_cast<void>(test->PassesBytes(flipped.data(), static_cast<uint32_t>(flipped.size()), &passes));
      if (succeeded(target->ImportBytes(flipped.data(), static_cast<uint32_t>(flipped.size())))) {
        const bool isEmpty = ask(geometry, &IGeometry::get_IsEmpty);  // an envelope with a NaN is empty
        // A flipped bit may give another valid shape, but no accepted count may change how many
        // bytes the shape takes. The exception is an empty shape, which exports as a header alone.
        EXPECT_EQ(bytesOf(geometry).size(), isEmpty ? sizeof(geometry::BlobHeader) : flipped.size())
            << "an accepted blob exports at the same size";
      }
    }
  }
}

TEST(GeometryBytesTest, ImportingJunkFailsWithAMessage) {
  constexpr char kJunk[] = "These bytes are not a shape.";
  EXPECT_EQ(query<IGeometryBytes>(newGeometry(vornGeometryPolygon))->ImportBytes(kJunk, sizeof kJunk), E_FAIL);
  EXPECT_THAT(toUtf8(takeErrorText()), testing::HasSubstr("The bytes of the shape are damaged."));
}

TEST(GeometryBytesTest, HugeCountsAreRejectedWithoutAllocating) {
  const std::vector<char> bytes = bytesOf(shape(vornGeometryPolyline, {{{0, 0}, {1, 1}}, {{5, 5}, {6, 6}}}));
  const auto geometry = newGeometry(vornGeometryPolyline);
  for (const size_t place : {4, 40}) {  // the offsets of the point count and the part count
    std::vector<char> huge = bytes;
    // Makes all 32 bits of the count ones. The size of the input shows that so many points or
    // parts cannot be there.
    std::memset(huge.data() + place, 0xFF, 4);
    EXPECT_EQ(query<IGeometryBytes>(geometry)->ImportBytes(huge.data(), static_cast<uint32_t>(huge.size())), E_FAIL);
  }
  // These bytes are intact and only of the wrong type, so the error is E_INVALIDARG and not the
  // E_FAIL of damaged bytes.
  EXPECT_EQ(query<IGeometryBytes>(newGeometry(vornGeometryPolygon))
                ->ImportBytes(bytes.data(), static_cast<uint32_t>(bytes.size())),
            E_INVALIDARG)
      << "a polygon rejects a polyline's bytes";
}

TEST(GeometryBytesTest, ManyRingsAreStoredQuickly) {
  constexpr int kRings = 40000;
  // The first three cases are separate squares of 5 by 5, so the area is 40000 * 25 = 1000000. In
  // the last, each square lies inside the one before, and rings alternate between filled and hole.
  // With n rings the area is 4n² - 4(n - 1)² + ..., which is 2n(n + 1): for n = 2, 16 - 4 = 12.
  const struct {
    const char* what;
    Points (*ring)(int i);
    double area;
  } cases[] = {
      {"a field of islands", [](int i) { return square(i % 200 * 10, i / 200 * 10, 5); }, kRings * 25.0},
      {"a row", [](int i) { return square(i * 10, 0, 5); }, kRings * 25.0},
      {"a column", [](int i) { return square(0, i * 10, 5); }, kRings * 25.0},
      {"each in the one before", [](int i) { return square(i, i, 2 * (kRings - i)); }, 2.0 * kRings * (kRings + 1)},
  };
  for (const auto& [what, ring, area] : cases) {
    SCOPED_TRACE(what);
    const auto polygon = newGeometry(vornGeometryPolygon), part = newGeometry(vornGeometryRing);
    for (int i = 0; i < kRings; ++i) {
      // One ring object is used for all parts. It must be emptied each time, or the points of
      // earlier squares would pile up in it.
      EXPECT_EQ(part->SetEmpty(), S_OK);
      const Points points = ring(i);
      ASSERT_EQ(query<IPointCollection>(part)->AddWKSPoints(4, points.data()), S_OK);
      ASSERT_EQ(query<IGeometryCollection>(polygon)->AddGeometry(part.get(), nullptr, nullptr), S_OK);
    }
    // The clock starts after the polygon is built, so only storing it and computing its area
    // count. std::clock measures processor time, which other programs on the machine hardly
    // affect.
    const std::clock_t start = std::clock();
    static_cast<void>(bytesOf(polygon));
    // The areas are whole numbers far below 2^53, which a double holds exactly, so no tolerance is
    // needed.
    EXPECT_EQ(get(polygon, &IArea::get_Area), area);
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
  }
}

}  // namespace vorn

// Values and shapes on their way into a table and back.
#include "storage/rows.h"

#include <algorithm>
#include <limits>

#include "core/persistence.h"
#include "geometry/shapes.h"
#include "interfaces/streams.h"
#include "platform/variant.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using namespace stored;

struct Case {
  vornFieldType type;
  std::vector<Variant> values;
};

template <class T>
std::vector<Variant> numbers(T odd) {
  using Limits = std::numeric_limits<T>;
  return {Limits::lowest(), Limits::max(), T{0}, odd, Variant::null()};
}

Variant blob(const std::string& bytes) {
  const auto stream = create<IByteBufferStream>(CLSID_MemoryStream);
  EXPECT_EQ(stream->ImportFromMemory(bytes.data(), static_cast<uint32_t>(bytes.size())), S_OK);
  return stream;
}
std::string bytesOf(const Variant& value) {
  void* data = nullptr;
  uint32_t size = 0;
  EXPECT_EQ(query<IByteBufferStream>(value.punkVal)->GetBuffer(&data, &size), S_OK);
  return {static_cast<char*>(data), size};
}

Variant xml(std::string_view text) {
  Variant value = makeArray(VT_UI1, text.size());
  std::ranges::copy(text, elementsOf<uint8_t>(value).begin());
  return value;
}

const Case kCases[] = {
    {vornFieldTypeSmallInteger, numbers<int16_t>(-7)},
    {vornFieldTypeInteger, numbers<int32_t>(-7)},
    {vornFieldTypeBigInteger, numbers<int64_t>(-7)},
    {vornFieldTypeSingle, numbers<float>(0.1f)},
    {vornFieldTypeDouble, numbers<double>(0.1)},
    {vornFieldTypeString,
     {u"", Variant::null(), u"plain", u"'; DROP TABLE Things; --", u"\" /* */ ? :a %s \\", std::u16string(u"a\0b", 3),
      u"stra\u00DFe \U0001F30D", std::u16string(1, char16_t{0xD800}), std::u16string(100000, u'x')}},
    {vornFieldTypeDate,
     {Variant::ofDate(0), Variant::ofDate(45000.75), Variant::ofDate(-36522.25), Variant::ofDate(-657434.0),
      Variant::ofDate(2958465.999988426), Variant::ofDate(3000000.5), Variant::ofDate(0.1 / 86400), Variant::null()}},
    {vornFieldTypeDateOnly, {Variant::ofDate(45000), Variant::ofDate(-36522), Variant::ofDate(4000000)}},
    {vornFieldTypeTimeOnly, {Variant::ofDate(0.75), Variant::ofDate(0)}},
    {vornFieldTypeGUID, {u"{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}", Variant::null()}},
    {vornFieldTypeXML, {xml("<a>'\0</a>"), Variant::null()}},
};

TEST(StoredRowsTest, ValuesComeBackAsTheyWentIn) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  for (const Case& example : kCases) {
    const std::u16string name = u"Things" + std::u16string(1, u'a' + example.type);
    const auto things = newTable(workspace, name.c_str(),
                                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"V", example.type)}));
    for (const Variant& value : example.values) insert(things, {{}, value});
    const auto recycled = search(things), kept = search(things, {}, false);
    for (size_t i = 0; i < example.values.size(); ++i) {
      SCOPED_TRACE(testing::Message() << "type " << example.type << " value " << i);
      const auto row = next(recycled);
      ASSERT_TRUE(row);
      EXPECT_TRUE(equalValues(valueOf(row, 1), example.values[i]));
      EXPECT_TRUE(equalValues(valueOf(next(kept), 1), example.values[i]));
    }
    EXPECT_FALSE(next(recycled));
    EXPECT_FALSE(next(recycled));
  }
}

TEST(StoredRowsTest, BlobsAreKeptWithTheirRow) {
  const Folder folder;
  const auto things = newTable(newWorkspace(folder.file()), u"Things",
                               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"V", vornFieldTypeBlob)}));
  for (const char* bytes : {"one", "", "three"}) insert(things, {{}, blob(bytes)});
  const auto rows = search(things);
  const Variant first = valueOf(next(rows), 1);
  EXPECT_EQ(bytesOf(valueOf(next(rows), 1)), "");
  EXPECT_EQ(bytesOf(valueOf(next(rows), 1)), "three");
  EXPECT_EQ(bytesOf(first), "one");  // a recycled row leaves what others hold
}

TEST(StoredRowsTest, ShapesComeBackAsTheyWentIn) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto hole = shape(vornGeometryPolygon, {square(0, 0, 10), square(2, 2, 3), square(20, 0, 5)});
  const std::vector<Ref<IGeometry>> polygons = {hole, newGeometry(vornGeometryPolygon), polygon(square(1, 1, 1)), {}};
  const std::vector<Ref<IGeometry>> lines = {shape(vornGeometryPolyline, {{{0, 0}, {1, 1}}, {{5, 5}, {6, 7}, {8, 8}}})};
  const std::vector<Ref<IGeometry>> points = {point(-1e300, 1e300), newGeometry(vornGeometryPoint)};
  for (const auto& [type, shapes] :
       {std::pair{vornGeometryPolygon, polygons}, {vornGeometryPolyline, lines}, {vornGeometryPoint, points}}) {
    const std::u16string name = u"Shapes" + std::u16string(1, u'a' + type);
    const auto table = query<ITable>(newFeatureClass(
        workspace, name.c_str(), newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", type)})));
    for (const auto& each : shapes) insert(table, {{}, each ? Variant(each) : Variant::null()});
    for (const bool recycling : {true, false}) {
      const auto rows = search(table, {}, recycling);
      for (const auto& each : shapes) {
        const auto feature = query<IFeature>(next(rows));
        ASSERT_TRUE(feature);
        Ref<IGeometry> read;
        ASSERT_EQ(feature->get_Shape(read.out()), S_OK);
        EXPECT_EQ(!read, !each);
        EXPECT_TRUE(!each || equal(read.get(), each.get()));
      }
    }
  }
}

}  // namespace
}  // namespace vorn

// Round trips of values and shapes through a table.
#include "storage/rows.h"

#include <algorithm>
#include <cmath>

#include <vorn/streams.h>

#include "framework/cloning/cloning.h"
#include "geometry/shapes.h"
#include "platform/values/variant.h"
#include "support/field_values.h"
#include "support/persisted.h"
#include "support/stream_bytes.h"
#include "support/stream_stubs.h"

namespace vorn {
namespace {

using namespace stored;

// The values are kept in a list because their order matters. A test recomputes which value a row
// must hold from the row's position, so a reader of the table needs the same sequence as its
// writer.
struct Case {
  vornFieldType type;
  std::vector<Variant> values;
};

// A stream goes into the Variant as an object and not as an array of bytes, so the way back in
// bytesOf starts from punkVal.
Variant blob(const std::string& bytes) { return streamOf(bytes); }
// The prefix vorn:: picks the helper of the enclosing namespace, which takes a stream, and not
// this function of the same name. The value must hold an object, since punkVal is read without a
// look at vt.
std::string bytesOf(const Variant& value) { return vorn::bytesOf(query<IByteBufferStream>(value.punkVal)); }

// The array is made with its final size first, because the copy writes through a range over
// existing elements and cannot grow it. One character becomes one VT_UI1 element, with no
// terminator added.
Variant xml(std::string_view text) {
  Variant value = makeArray(VT_UI1, text.size());
  std::ranges::copy(text, elementsOf<uint8_t>(value).begin());
  return value;
}

// The values sit at the edges of their types. Among the strings are an embedded zero, which
// survives here because its length of 3 is given, an unpaired surrogate, and one of 100000
// characters. Among the dates, -657434 is the first day of the year 100, 2958465.999988426 is the
// last second of 9999 (86399 / 86400 = 0.999988426), and 3000000.5 lies beyond that year. A
// negative date counts its fraction forwards, so -36522.25 is 06:00 on day -36522. Null stands
// beside the empty string, as the two must stay distinct.
std::vector<Case> cases() {
  return {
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
      {vornFieldTypeTimestampOffset,
       {moment(u"2024-05-06T07:08:09+02:00"), moment(u"0101-01-01T00:00:00-11:30"),
        moment(u"9999-12-30T00:00:00.125+00:00"), Variant::null()}},
      {vornFieldTypeXML, {xml("<a>'\0</a>"), Variant::null()}},
  };
}

// Two objects are compared by content with equal, since a value read back is another object than
// the one stored. Any other pair goes to equalValues, also an object against a null, so that equal
// is not called with a plain value.
bool isSame(const Variant& a, const Variant& b) {
  return a.vt == VT_UNKNOWN && b.vt == VT_UNKNOWN ? equal(a.punkVal, b.punkVal) : equalValues(a, b);
}

// The empty first Variant takes the place of the ObjectID, so that value lands in field 1. This
// presumes a table whose first field is the ObjectID and whose second takes the value.
void store(const Ref<ITable>& table, const Variant& value) {
  EXPECT_EQ(createRow(table, {{}, value})->Store(), S_OK) << lastError();
}

// Each value is written three ways: by an insert cursor, by Store on a new row, and by an update.
TEST(StoredRowsTest, ValuesRoundTrip) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  for (const Case& example : cases()) {
    // The tables share one workspace, where a second table of the same name would be refused, so
    // the number of the type becomes a letter. A type numbered 4 gives "Thingse".
    const std::u16string name = u"Things" + std::u16string(1, u'a' + example.type);
    const auto things = newTable(workspace, name.c_str(),
                                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"V", example.type)}));
    for (const Variant& value : example.values) insert(things, {{}, value});
    for (const Variant& value : example.values) store(things, value);
    for (const Variant& value : example.values) {
      // The new row must start with a value other than the one it is about to get, or an update
      // that did nothing would go unnoticed. The comparison serves as an index: it is 1 for the
      // first value and 0 for the others, so the first value replaces the second, and the others
      // replace the first. Each case therefore needs at least two values.
      const auto row = getRow(things, insert(things, {{}, example.values[&value == &example.values[0]]}));
      setValue(row, 1, value);
      EXPECT_EQ(row->Store(), S_OK) << lastError();
    }
    // Two cursors walk the same rows in step, one that recycles its row and one that gives out a
    // new row each time, as they may differ in how they fill a row.
    const auto recycled = search(things), kept = search(things, {}, false);
    // The three passes wrote the same values in the same order, so the remainder finds the
    // expected one. With two values, rows 0 to 5 hold values 0, 1, 0, 1, 0, 1.
    for (size_t i = 0; i < 3 * example.values.size(); ++i) {
      SCOPED_TRACE(testing::Message() << "type " << example.type << " value " << i);
      const Variant& value = example.values[i % example.values.size()];
      const auto row = next(recycled);
      ASSERT_TRUE(row);
      EXPECT_TRUE(isSame(valueOf(row, 1), value));
      EXPECT_TRUE(isSame(valueOf(next(kept), 1), value));
    }
    // The end is asked for twice, because a cursor that has run out must stay at its end and not
    // start again or fail.
    EXPECT_FALSE(next(recycled));
    EXPECT_FALSE(next(recycled));
  }
}

TEST(StoredRowsTest, DatesSortChronologicallyOverTheWholeRange) {
  const Folder folder;
  const auto days = newTable(newWorkspace(folder.file()), u"Days",
                             newFields({newField(u"ID", vornFieldTypeOID), newField(u"D", vornFieldTypeDate)}));
  // The days go in from the latest to the earliest, so the ids 1 to 6 run against time. Ids 4 and
  // 5 are the telling pair: -36522.75 is 18:00 and -36522.25 is 06:00 of the same day, so 5 comes
  // before 4 although its number is greater. Sorting by the bare number would give 6, 4, 5.
  for (const double day : {3000000.5, 2958465.0, 0.0, -36522.75, -36522.25, -657434.0})
    insert(days, {{}, Variant::ofDate(day)});
  EXPECT_EQ(oidsOf(search(days, ordered(u"", u"ORDER BY D"))), (std::vector<int64_t>{6, 5, 4, 3, 2, 1}));
  // Day 0 is 1899-12-30 and stays outside, which leaves ids 4, 5 and 6.
  EXPECT_EQ(count(days, where(u"D < '1899-01-01'")), 3);
}

TEST(StoredRowsTest, APartOfADateComparesLikeAString) {
  const Folder folder;
  const auto days = newTable(newWorkspace(folder.file()), u"Days",
                             newFields({newField(u"ID", vornFieldTypeOID), newField(u"H\u00F6he", vornFieldTypeDate)}));
  // These are days in 1982, 2009 and 2036, with ids 1, 2 and 3, so that one falls on either side
  // of the incomplete dates in the clauses below.
  for (const double day : {30000.0, 40000.0, 50000.5}) insert(days, {{}, Variant::ofDate(day)});
  EXPECT_EQ(oidsOf(search(days, where(u"H\u00F6he < '2000'"))), std::vector<int64_t>{1});
  // The clause spells the field in two other ways. SQLite itself ignores case just for ASCII
  // letters, so matching Ö with ö takes more than passing the name on.
  EXPECT_EQ(oidsOf(search(days, where(u"H\u00D6HE > '2000' AND h\u00F6he < '2010-01'"))), std::vector<int64_t>{2});
  EXPECT_EQ(oidsOf(search(days, ordered(u"", u"ORDER BY H\u00D6HE DESC"))), (std::vector<int64_t>{3, 2, 1}));
}

// Only what the library writes is rounded to whole seconds. Editing another field copies the times.
TEST(StoredRowsTest, TimesThatOthersHaveStoredAreReadAsTheyAre) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto trips =
      newTable(workspace, u"Trips",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Leaves", vornFieldTypeDate),
                          newField(u"Clock", vornFieldTypeTimeOnly), newField(u"Seats", vornFieldTypeInteger)}));
  // The row is written in SQL, so that its times keep their fractions of a second, which a write
  // through the library would round away.
  check(workspace->ExecuteSQL(
      BString(u"INSERT INTO Trips VALUES (1, '2024-05-31 12:14:59.99999', '12:14:59.99999', 40)")));
  check(query<IWorkspaceEdit>(workspace)->StartEditing());
  // The first pass reads what SQL has stored, the second what is left after Store has written the
  // row. The loop's value serves as a label in the messages, and the number of seats written is 52
  // both times.
  for (const int seats : {40, 52}) {
    const auto trip = getRow(trips, 1);
    ASSERT_TRUE(trip);
    // Day 45443 is 2024-05-31, and 12:14:59.99999 is 44099.99999 seconds. Rounded to a whole
    // second the value would be off by about 1.2e-10 days, so the tolerance must stay below that.
    // It cannot be much smaller either, as neighbouring doubles of this size are 7.3e-12 apart.
    EXPECT_NEAR(valueOf(trip, 1).date, 45443 + 44099.99999 / 86400, 1e-11) << seats;
    EXPECT_DOUBLE_EQ(valueOf(trip, 2).date, 44099.99999 / 86400) << seats;
    setValue(trip, 3, 52);
    EXPECT_EQ(trip->Store(), S_OK) << lastError();
  }
}

// SQL and other tools can put any number into any column.
TEST(StoredRowsTest, ANumberTooWideForItsFieldIsNotTruncated) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto things = newTable(workspace, u"Things",
                               newFields({newField(u"ID", vornFieldTypeOID), newField(u"S", vornFieldTypeSmallInteger),
                                          newField(u"I", vornFieldTypeInteger), newField(u"F", vornFieldTypeSingle)}));
  // Cut to the width of their fields, 65537 (65536 + 1) and 4294967297 (2^32 + 1) would both turn
  // into a plausible 1. 32767.5 lies above the largest 16-bit integer, and -1e300 is beyond the
  // range of a float. The last row holds 0.1, which a float can only approximate, and that must
  // not count as too wide.
  ASSERT_EQ(workspace->ExecuteSQL(
                BString(u"INSERT INTO Things (S, I, F) VALUES "
                        u"(65537, 1, 1), (1, 4294967297, 1), (32767.5, 1, 1), (1, 1, -1e300), (1, 1, 0.1)")),
            S_OK);
  const auto rows = search(things);
  Ref<IRow> row;
  // Each failure must still move the cursor on. If it stayed at the bad row, the fifth row,
  // expected below, would never be reached.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(rows->NextRow(row.out()), error::ValueTypeMismatch) << i;
  EXPECT_EQ(oidsOf(rows), std::vector<int64_t>{5});
}

// SQLite stores a fraction in an integer field as it is.
TEST(StoredRowsTest, IntegersThatSqlHasMultipliedAreReadAsPutValueRoundsThem) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto cities = newTable(workspace, u"Cities",
                               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Pop", vornFieldTypeInteger),
                                          newField(u"Wards", vornFieldTypeSmallInteger)}));
  // Times 1.02, 25 gives 25.5 and -75 gives -76.5, halves on both sides of zero, while 100 gives a
  // whole number. 2'000'000'011 becomes about 2'040'000'011, which still fits into 32 bits.
  const std::vector<int> populations{10187, 25, -75, 100, 2'000'000'011};
  // The remainder keeps the second number within a small integer, also after the multiplication:
  // 10187 gives 187, and 2'000'000'011 gives 11.
  for (const int population : populations) insert(cities, {{}, population, population % 1000});
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Cities SET Pop = Pop * 1.02, Wards = Wards * 1.02")), S_OK);
  for (int64_t id = 0; const int population : populations) {
    // The expected values are not written down but made by putting the same fractions into a row
    // buffer. The test thus fixes that reading and putting agree, whichever way a half is rounded.
    const auto expected = newBuffer(cities, {{}, population * 1.02, population % 1000 * 1.02});
    const auto city = getRow(cities, ++id);
    ASSERT_TRUE(city);
    for (const int32_t field : {1, 2}) EXPECT_TRUE(equalValues(valueOf(city, field), valueOf(expected, field))) << id;
    // Storing the old number shows that a row with fractions in it can still be changed. The count
    // below finds 10187 again, where SQL had left 10390.74.
    setValue(city, 1, population);
    EXPECT_EQ(city->Store(), S_OK) << lastError();
  }
  EXPECT_EQ(count(cities, where(u"Pop = 10187")), 1);
}

// Stored as it is, such a value would make the row unreadable, or put a polygon among points.
TEST(StoredRowsTest, ARowOfAnotherTableIsConvertedOrRefused) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  // The tables differ in field 1 alone, so that a row of one has the same layout as a row of
  // another and just the type of the value stands in the way.
  const auto newThings = [&](const char16_t* name, const Ref<IFieldEdit>& field) {
    return newTable(workspace, name, newFields({newField(u"ID", vornFieldTypeOID), field}));
  };
  // The value is first stored in its own table and fetched as a row of that table, which then goes
  // to an insert cursor of the other. The result is returned unchecked, because some callers
  // expect a refusal.
  const auto copy = [](const Ref<ITable>& from, const Variant& value, const Ref<ITable>& to) {
    Variant oid;
    return openInsert(to, false)->InsertRow(getRow(from, insert(from, {{}, value})).get(), oid.out());
  };
  const auto texts = newThings(u"Texts", newField(u"V", vornFieldTypeString));
  const auto numbers = newThings(u"Numbers", newField(u"V", vornFieldTypeSmallInteger));
  // "tall" is no number at all, and "70000" is one that exceeds 32767, so the content decides and
  // not the type of the field: "12" is accepted.
  EXPECT_EQ(copy(texts, u"tall", numbers), error::ValueTypeMismatch);
  EXPECT_EQ(copy(texts, u"70000", numbers), error::ValueTypeMismatch);
  EXPECT_EQ(copy(texts, u"12", numbers), S_OK) << lastError();
  // Finding 12 first and nothing after it also proves that the two refused rows have left nothing
  // behind.
  const auto rows = search(numbers);
  EXPECT_EQ(valueOf(next(rows), 1).iVal, 12);
  EXPECT_FALSE(next(rows));

  const auto areas = newThings(u"Areas", newShapeField(u"Shape", vornGeometryPolygon));
  const auto places = newThings(u"Places", newShapeField(u"Shape", vornGeometryPoint));
  EXPECT_EQ(copy(areas, polygon(square(0, 0, 1)), places), error::GeometryTypeUnsupported);
  EXPECT_EQ(count(places), 0);
}

TEST(StoredRowsTest, BlobsAreKeptWithTheirRow) {
  const Folder folder;
  const auto things = newTable(newWorkspace(folder.file()), u"Things",
                               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"V", vornFieldTypeBlob)}));
  for (const char* bytes : {"one", "", "three"}) insert(things, {{}, blob(bytes)});
  const auto rows = search(things);
  // The first blob is fetched now but compared last, after the cursor has moved on by two rows.
  const Variant first = valueOf(next(rows), 1);
  EXPECT_EQ(bytesOf(valueOf(next(rows), 1)), "");
  EXPECT_EQ(bytesOf(valueOf(next(rows), 1)), "three");
  EXPECT_EQ(bytesOf(first), "one");  // recycling a row does not change a blob that the client holds
}

// A host's stream that reports bytes, but has no buffer.
struct HollowStream final : Implements<HollowStream, StubsOfStream<IByteBufferStream>> {
  static constexpr ClassInfo about{.name = u"HollowStream"};
  // The reported size of 4 contradicts the missing buffer on purpose, so a stream like this cannot
  // be mistaken for an empty blob.
  HRESULT get_Size(uint32_t* size) noexcept override { return answer(size, 4); }
  HRESULT Reserved15() noexcept override { return E_NOTIMPL; }
  HRESULT SaveToFile(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT LoadFromFile(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT PutBuffer(void*, uint32_t, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT ImportFromMemory(const void*, uint32_t) noexcept override { return E_NOTIMPL; }
  // The comma sets the pointer to null and then returns the result of get_Size, so a caller gets a
  // size of 4 with no data. One that went by the size alone would read four bytes at a null
  // address.
  HRESULT GetBuffer(void** data, uint32_t* size) noexcept override { return *data = nullptr, get_Size(size); }
};

TEST(StoredRowsTest, ABlobWithoutABufferIsRefused) {
  // Both streams report the same size, but there are no bytes that could prove them equal, so they
  // must count as different.
  const Variant hollow(make<HollowStream, IByteBufferStream>()), other(make<HollowStream, IByteBufferStream>());
  EXPECT_FALSE(equalValues(hollow, other));
  // The clone is not returned but fails, and guard turns that failure into the HRESULT that is
  // compared here.
  EXPECT_EQ(guard([&] { static_cast<void>(cloneObject(hollow.punkVal)); }), E_POINTER);

  const Folder folder;
  const auto things = newTable(newWorkspace(folder.file()), u"Things",
                               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"V", vornFieldTypeBlob)}));
  insert(things, {{}, blob("kept")});
  const auto row = getRow(things, 1);
  setValue(row, 1, hollow);
  EXPECT_EQ(row->Store(), E_POINTER);
  // The row is fetched anew, because the one above still holds the hollow stream. The refused
  // Store must have left the old blob in the table.
  EXPECT_EQ(bytesOf(valueOf(getRow(things, 1), 1)), "kept");
}

TEST(StoredRowsTest, ShapesRoundTrip) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto hole = shape(vornGeometryPolygon, {square(0, 0, 10), square(2, 2, 3), square(20, 0, 5)});
  // The second polygon is an object without any points, and the last entry is no object at all.
  // The two must not be confused on the way through the table.
  const std::vector<Ref<IGeometry>> polygons = {hole, newGeometry(vornGeometryPolygon), polygon(square(1, 1, 1)), {}};
  const std::vector<Ref<IGeometry>> lines = {shape(vornGeometryPolyline, {{{0, 0}, {1, 1}}, {{5, 5}, {6, 7}, {8, 8}}}),
                                             newGeometry(vornGeometryPolyline)};
  const std::vector<Ref<IGeometry>> points = {point(-1e300, 1e300), newGeometry(vornGeometryPoint)};
  const auto flock = newGeometry(vornGeometryMultipoint);
  for (const auto& each : {point(1, 2), point(-3, 4)})
    EXPECT_EQ(query<IPointCollection>(flock)->AddPoint(query<IPoint>(each).get(), nullptr, nullptr), S_OK);
  const std::vector<Ref<IGeometry>> flocks = {flock, newGeometry(vornGeometryMultipoint)};
  for (const auto& [type, shapes] : {std::pair{vornGeometryPolygon, polygons},
                                     {vornGeometryPolyline, lines},
                                     {vornGeometryPoint, points},
                                     {vornGeometryMultipoint, flocks}}) {
    const std::u16string name = u"Shapes" + std::u16string(1, u'a' + type);
    const auto table = query<ITable>(newFeatureClass(
        workspace, name.c_str(), newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", type)})));
    // A missing shape is passed as a null and not as a Variant around an empty reference.
    for (const auto& each : shapes) insert(table, {{}, each ? Variant(each) : Variant::null()});
    for (const bool recycling : {true, false}) {
      const auto rows = search(table, {}, recycling);
      for (const auto& each : shapes) {
        const auto feature = query<IFeature>(next(rows));
        ASSERT_TRUE(feature);
        Ref<IGeometry> read;
        ASSERT_EQ(feature->get_Shape(read.out()), S_OK);
        // A null must come back as a null, and an empty geometry as an object. Reading a null
        // shape is no error either, since get_Shape has to return S_OK for it.
        EXPECT_EQ(!read, !each);
        EXPECT_TRUE(!each || equal(read.get(), each.get()));
      }
    }
  }
}

// Measures may be missing.
TEST(StoredRowsTest, HeightsAndMeasuresRoundTrip) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  // The point is made aware of heights and measures before it gets any. NAN as m makes a point
  // whose measure is missing although it is aware of measures.
  const auto vertex = [](double x, double y, double z, double m) {
    auto place = point(x, y);
    EXPECT_EQ(query<IZAware>(place)->put_ZAware(VARIANT_TRUE), S_OK);
    EXPECT_EQ(query<IMAware>(place)->put_MAware(VARIANT_TRUE), S_OK);
    EXPECT_EQ(query<IPoint>(place)->put_Z(z), S_OK);
    EXPECT_EQ(query<IPoint>(place)->put_M(m), S_OK);
    return place;
  };
  const auto track = newGeometry(vornGeometryPolyline);
  EXPECT_EQ(query<IZAware>(track)->put_ZAware(VARIANT_TRUE), S_OK);
  EXPECT_EQ(query<IMAware>(track)->put_MAware(VARIANT_TRUE), S_OK);
  for (const double part : {0.0, 100.0}) {
    const auto path = newGeometry(vornGeometryPath);
    EXPECT_EQ(query<IZAware>(path)->put_ZAware(VARIANT_TRUE), S_OK);
    EXPECT_EQ(query<IMAware>(path)->put_MAware(VARIANT_TRUE), S_OK);
    for (const double step : {0.0, 1.0, 2.0}) {
      // The middle vertex of either part has no measure, between neighbours that have one. In the
      // second part the measures are 100, missing and about 100.67, at a height of 8748.86.
      const auto place = vertex(part + step, -step, 8848.86 - part, step == 1 ? NAN : part + step / 3);
      EXPECT_EQ(query<IPointCollection>(path)->AddPoint(query<IPoint>(place).get(), nullptr, nullptr), S_OK);
    }
    EXPECT_EQ(query<IGeometryCollection>(track)->AddGeometry(path.get(), nullptr, nullptr), S_OK);
  }
  const std::pair<vornGeometryType, Ref<IGeometry>> shapes[] = {{vornGeometryPoint, vertex(1, 2, -11034, 1e300)},
                                                                {vornGeometryPoint, vertex(1, 2, 0, NAN)},
                                                                {vornGeometryPolyline, track}};
  for (const auto& [type, given] : shapes) {
    const auto shape = newShapeField(u"Shape", type);
    // The definition is changed through the object that the field hands out, and before the table
    // is created from that field.
    const auto definition = query<IGeometryDefEdit>(ask(*shape, &IField::get_GeometryDef));
    EXPECT_EQ(definition->put_HasZ(VARIANT_TRUE), S_OK);
    EXPECT_EQ(definition->put_HasM(VARIANT_TRUE), S_OK);
    // The type cannot tell these tables apart, as two of the shapes are points, so the position in
    // the list makes the name: Shapesa, Shapesb, Shapesc.
    const std::u16string name = u"Shapes" + std::u16string(1, u'a' + (&given - &shapes[0].second) / 2);
    const auto table =
        query<ITable>(newFeatureClass(workspace, name.c_str(), newFields({newField(u"ID", vornFieldTypeOID), shape})));
    insert(table, {{}, given});
    store(table, given);
    const auto rows = search(table);
    // The two rows were written by a cursor and by Store. The comparison has to take two missing
    // measures as the same, although NaN is not equal to itself.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(equal(valueOf(next(rows), 1).punkVal, given.get())) << type << " " << i;
  }
}

TEST(StoredRowsTest, ObjectIdsMayExceed32Bits) {
  const Folder folder;
  const auto table = query<ITable>(
      newFeatureClass(newWorkspace(folder.file()), u"Wide",
                      newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
  // The low 32 bits of this id are 1, the id of the first row. Code that cut it to 32 bits would
  // therefore find a wrong row instead of none.
  constexpr int64_t kWide = (int64_t{1} << 40) + 1;
  insert(table, {{}, point(0, 0)});
  const auto buffer = newBuffer(table, {{}, point(5, 5)});
  EXPECT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(kWide), S_OK);
  EXPECT_EQ(query<ICursorImpl>(openInsert(table))->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
  EXPECT_GT(insert(table, {{}, point(9, 9)}), kWide) << "no id is given twice";

  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  // The envelope holds the point at (5, 5) and leaves out those at (0, 0) and (9, 9), so a hit
  // must carry the wide id.
  EXPECT_EQ(filter->putref_Geometry(envelope(4, 4, 6, 6).get()), S_OK);
  EXPECT_EQ(filter->put_SpatialRel(vornSpatialRelIntersects), S_OK);
  const auto found = next(search(table, filter, false));
  ASSERT_TRUE(found);
  EXPECT_EQ(oidOf(found), kWide);
  EXPECT_TRUE(isSame(valueOf(found, 0), kWide));

  Variant ids = makeArray(VT_I8, 1);
  elementsOf<int64_t>(ids)[0] = kWide;
  Ref<ICursor> rows;
  EXPECT_EQ(table->GetRows(ids, VARIANT_FALSE, rows.out()), S_OK);
  const auto row = next(rows);
  ASSERT_TRUE(row);
  const Variant moved(point(50, 50));
  EXPECT_EQ(row->put_Value(1, &moved), S_OK);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  // The moved point has left the envelope. A spatial search that still found it would be working
  // with the old position of the wide id.
  EXPECT_EQ(count(table, filter), 0);
  EXPECT_EQ(row->Delete(), S_OK) << lastError();
  Ref<IRow> gone;
  EXPECT_EQ(table->GetRow(kWide, gone.out()), error::RowNotFound);
}

// A row describes its first few fields inline, and allocates for more.
TEST(StoredRowsTest, RowsWithManyFieldsRoundTrip) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  for (const int32_t width : {12, 13, 200}) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    std::vector<Variant> values;
    for (int32_t i = 0; i < width; ++i) {
      const std::u16string name = toUtf16("F" + std::to_string(i));
      ASSERT_EQ(fields->AddField(newField(name.c_str(), vornFieldTypeInteger).get()), S_OK);
      // Each value equals the index of its field, so a value that ends up in the wrong field
      // shows. There is no ObjectID here, hence the values start at field 0.
      values.emplace_back(i);
    }
    const auto table = newTable(workspace, toUtf16("Wide" + std::to_string(width)).c_str(), fields);
    insert(table, values);
    insert(table, values);
    const auto cursor = search(table);
    // The change is not stored. The second row must nevertheless show 0 in its first field, and
    // not the -1 left over from the first.
    setValue(next(cursor), 0, -1);  // makes the cursor set its recycled row up again
    const auto row = next(cursor);
    for (int32_t i = 0; i < width; ++i) EXPECT_TRUE(isSame(valueOf(row, i), values[i])) << width << " " << i;
  }
}

// SQLite keeps copies of all changed pages until the statement has ended.
TEST(StoredRowsTest, ALongChangeWithinATransactionIsStored) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString)}));
  insert(notes, {{}, std::u16string(3000, u'x')});
  // Each statement doubles the rows, so ten of them turn one into 1024, with 3000 characters in
  // each.
  for (int i = 0; i < 10; ++i)
    ASSERT_EQ(workspace->ExecuteSQL(BString(u"INSERT INTO Notes (Text) SELECT Text FROM Notes")), S_OK) << lastError();
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Notes SET Text = 'y' || Text")), S_OK) << lastError();
  ASSERT_EQ(transactions->CommitTransaction(), S_OK);
  // The pattern fits a text that was changed exactly once: an untouched one starts with x, and one
  // changed twice with yy.
  EXPECT_EQ(count(notes, where(u"Text LIKE 'yx%'")), 1024);
}

}  // namespace
}  // namespace vorn

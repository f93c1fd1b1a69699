// Time offsets, their effect on searches, and the conversion of times between zones.
#include <optional>

#include <vorn/time_values.h>
#include <vorn/value_transformers.h>

#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "storage/rows.h"

namespace vorn::stored {
namespace {

// Checks offsets from UTC, their use when a search returns timestamps, and a transformer that
// moves the times in rows from one zone to another. The offset tests set a value, read it back
// from copies, and hand it to a query filter. The transformer tests share a fixture with one
// stored row: they name the fields and zones first, then convert values, copies of rows or rows in
// place. Two zones nine hours apart make a converted time easy to tell from an untouched one.
TEST(TimeOffsetTest, SplitsIntoHoursAndMinutesAndReadsBack) {
  // The sign of the hours covers the minutes too: -1 and 30 make -(60 + 30) = -90. With zero hours
  // the minutes carry the sign themselves, as in 0 and -30.
  const struct {
    int16_t hours, minutes, total;
  } cases[] = {{0, 0, 0}, {0, -30, -30}, {-1, 30, -90}, {5, 45, 345}, {23, 59, 1439}, {-23, 59, -1439}};
  const auto offset = create<ITimeOffset>(CLSID_TimeOffset);
  for (const auto& each : cases) {
    ASSERT_EQ(offset->SetHoursMinutes(each.hours, each.minutes), S_OK);
    // The value has to survive both a clone and a round trip through XML.
    for (const auto& copy : {cloneOf(offset), query<ITimeOffset>(throughXml(offset.get()))}) {
      int16_t hours = 0, minutes = 0;
      EXPECT_EQ(copy->GetHoursMinutes(&hours, &minutes), S_OK);
      EXPECT_EQ(std::pair(hours, minutes), std::pair(each.hours, each.minutes));
      EXPECT_EQ(ask(*copy, &ITimeOffset::get_OffsetMinutes), each.total);
    }
  }
  // Negative minutes are refused beside nonzero hours, and so are 24 hours or 60 minutes in either
  // direction.
  for (const auto& [hours, minutes] : {std::pair<int16_t, int16_t>{1, -5}, {24, 0}, {-24, 0}, {0, 60}, {0, -60}})
    EXPECT_EQ(offset->SetHoursMinutes(hours, minutes), E_INVALIDARG);
  // An offset must stay below a full day of 24 * 60 = 1440 minutes, so 1439 is the largest.
  for (const int16_t total : {-1440, 1440}) EXPECT_EQ(offset->put_OffsetMinutes(total), E_INVALIDARG);
  // The refused calls changed nothing: the object still holds -23:59 from the last case.
  EXPECT_NE(savedXml(offset.get()).find(">-23</HoursOffset>"), std::string::npos);
}

TEST(TimeOffsetTest, ASearchExpressesTimestampsInTheFiltersOffset) {
  const Folder folder;
  const auto table =
      newTable(newWorkspace(folder.file()), u"Visits",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Seen", vornFieldTypeTimestampOffset)}));
  for (const char16_t* text : {u"2024-05-06T07:08:09+02:00", u"2024-05-06T00:00:00Z", u"0100-01-01T01:00:00Z"}) {
    const auto timestamp = create<ITimestampOffset>(CLSID_TimestampOffset);
    ASSERT_EQ(timestamp->put_Text(BString(text)), S_OK);
    insert(table, {{}, timestamp});
  }
  // A fourth row without a timestamp, to see that null passes through the conversion.
  insert(table, {});
  const auto textOf = [](const Ref<IRow>& row) {
    return ask(*query<ITimestampOffset>(valueOf(row, 1).punkVal), &ITimestampOffset::get_Text).str();
  };
  const auto offset = create<ITimeOffset>(CLSID_TimeOffset);
  ASSERT_EQ(offset->put_OffsetMinutes(-90), S_OK);
  const auto filter = query<IQueryFilter3>(where(u""));
  ASSERT_EQ(filter->putref_OutputTimeOffset(offset.get()), S_OK);
  // A recycling cursor may reuse its row object, so each text below is read before the next row is
  // fetched.
  for (const bool recycling : {false, true}) {
    const auto rows = search(table, filter, recycling);
    // 07:08:09 at +02:00 is 05:08:09 UTC, and 90 minutes less gives 03:38:09.
    EXPECT_EQ(textOf(next(rows)), u"2024-05-06T03:38:09-01:30");
    EXPECT_EQ(textOf(next(rows)), u"2024-05-05T22:30:00-01:30");
    // 90 minutes before 01:00 would fall in the year 99, so the timestamp stays in UTC.
    EXPECT_EQ(textOf(next(rows)), u"0100-01-01T01:00:00+00:00") << "there is no earlier year";
    EXPECT_EQ(valueOf(next(rows), 1).vt, VT_NULL);
  }
  // The row comes from an update cursor with the offset applied, and storing it untouched must
  // leave the original +02:00 in the table.
  EXPECT_EQ(next(update(table, filter))->Store(), S_OK);
  EXPECT_EQ(textOf(getRow(table, 1)), u"2024-05-06T07:08:09+02:00") << "changing the offset is not an edit";
}

// Holds a row with a date, a time written as text and a note, and a transformer from UTC to Tokyo,
// which is nine hours ahead all year.
class TimeTransformerTest : public testing::Test {
 protected:
  // These are field indexes in the order of the table's definition below.
  enum Field { kId, kStart, kEnd, kNote };
  void SetUp() override {
    ASSERT_EQ(tokyo->put_TimeZoneName(BString(u"Asia/Tokyo")), S_OK);
    insert(table, {{}, Variant::ofDate(kMidnight), u"20240506200000", u"soon"});
  }
  void convert(const char16_t* start, const char16_t* end, const char16_t* format = u"yyyyMMddHHmmss") {
    ASSERT_EQ(transformer->SetTimeFields(BString(start), BString(end), utc.get(), tokyo.get(), BString(format)), S_OK);
  }
  // Returns which of the row's two times have been converted, exactly once.
  static std::string convertedIn(const Ref<IRow>& row) {
    // A minus stands for the old value and a plus for the one shifted by nine hours. Anything
    // else, such as a time shifted twice, gives a question mark.
    const auto state = [](bool isOld, bool isNew) { return isOld ? '-' : isNew ? '+' : '?'; };
    const double start = valueOf(row, kStart).date;
    const Variant end = valueOf(row, kEnd);
    // The first character is for the start and the second for the end, where 20:00 plus nine hours
    // is 05:00 on the next day.
    return {state(start == kMidnight, start == kNineOClock),
            state(equalValues(end, Variant(u"20240506200000")), equalValues(end, Variant(u"20240507050000")))};
  }
  // Fetches the row again and does not store it, so each call starts from the unconverted values.
  std::string convertInPlace() {
    const auto row = getRow(table, 1);
    EXPECT_EQ(transformer->TransformRowInPlace(row.get()), S_OK) << lastError();
    return convertedIn(row);
  }

  // Dates count days, with the time of day as the fraction: nine hours are 9 / 24 = 0.375.
  static constexpr double kMidnight = 45000, kNineOClock = 45000.375;
  const Folder folder;
  const Ref<ITable> table =
      newTable(newWorkspace(folder.file()), u"Visits",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"Began", vornFieldTypeDate),
                          newField(u"Ended", vornFieldTypeString), newField(u"Note", vornFieldTypeString)}));
  const Ref<ITimeReference> utc = create<ITimeReference>(CLSID_TimeReference);
  const Ref<ITimeReference> tokyo = create<ITimeReference>(CLSID_TimeReference);
  const Ref<ITimeValueTransformer> transformer = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
};

TEST_F(TimeTransformerTest, AValueKeepsItsTypeAndFormat) {
  // Text, integers and floating-point numbers are read by the format and written back in the same
  // type. Formats without a time of day, yyyyMMdd and yyyy, leave the value as it is. Null gives
  // S_FALSE and no value, and text that does not fit the format is an error.
  const struct {
    const char16_t* format;
    Variant value, expected;
    HRESULT result = S_OK;
  } cases[] = {
      {u"", Variant::ofDate(kMidnight), Variant::ofDate(kNineOClock)},
      {u"dd.MM.yyyy HH:mm:ss", u"31.12.2023 15:00:00", u"01.01.2024 00:00:00"},
      {u"yyyyMMddHHmmss", int64_t{20240506200000}, int64_t{20240507050000}},
      {u"yyyyMMddHHmmss", 20240506200000.0, 20240507050000.0},
      {u"yyyyMMdd", 20240506, 20240506},
      {u"yyyy", int16_t{2024}, int16_t{2024}},
      {u"yyyy", Variant::null(), {}, S_FALSE},
      {u"yyyy", u"soon", {}, E_INVALIDARG},
  };
  for (const auto& each : cases) {
    convert(u"Began", u"", each.format);
    Variant converted;
    EXPECT_EQ(transformer->TransformValue(&each.value, &converted), each.result) << &each - cases;
    EXPECT_TRUE(equalValues(converted, each.expected)) << &each - cases;
  }
}

TEST_F(TimeTransformerTest, ConvertsACopyOrTheRowItself) {
  const auto row = getRow(table, 1);
  Ref<IRow> copy;
  // Without a set-up the call succeeds but returns no row.
  EXPECT_EQ(transformer->TransformRow(row.get(), copy.out()), S_OK);
  EXPECT_FALSE(copy) << "no fields are set up";

  convert(u"Began", u"Ended");
  ASSERT_EQ(transformer->TransformRow(row.get(), copy.out()), S_OK) << lastError();
  // The copy has the shifted times and keeps the row's id, while the source row is unchanged.
  EXPECT_EQ(convertedIn(copy), "++");
  EXPECT_EQ(oidOf(copy), 1);
  EXPECT_EQ(convertedIn(row), "--");

  ASSERT_EQ(transformer->TransformRowInPlace(row.get()), S_OK);
  ASSERT_EQ(row->Store(), S_OK);
  EXPECT_EQ(convertedIn(getRow(table, 1)), "++") << "converting in place is an edit";

  // The copy follows the table's present fields, ID, Ended and Note, so the note moves from index
  // 3 to index 2. The row fetched earlier still has four fields.
  ASSERT_EQ(table->DeleteField(fieldOf(table, u"Began").get()), S_OK) << lastError();
  ASSERT_EQ(transformer->TransformRow(row.get(), copy.out()), S_OK) << lastError();
  EXPECT_TRUE(equalValues(valueOf(copy, 2), Variant(u"soon"))) << "the row still has the deleted field";

  EXPECT_EQ(transformer->TransformRowInPlace(nullptr), E_INVALIDARG);
  EXPECT_EQ(transformer->SetTimeFields(BString(u"Began"), nullptr, utc.get(), nullptr, nullptr), E_INVALIDARG);
  // After the refused set-up this row cannot be converted in place, although TransformRow has just
  // accepted it.
  EXPECT_EQ(transformer->TransformRowInPlace(row.get()), E_INVALIDARG);
  // The format is checked during the set-up, before there is any value to convert.
  EXPECT_EQ(transformer->SetTimeFields(BString(u"Ended"), nullptr, utc.get(), tokyo.get(), BString(u"dd/MM/yyyy")),
            E_INVALIDARG);
}

TEST_F(TimeTransformerTest, LeavesDaysAndTimesOfDayAsTheyAre) {
  // A second file in the folder, since the fixture's workspace already uses the default one.
  const auto hours =
      newTable(newWorkspace(folder.file("hours")), u"Hours",
               newFields({newField(u"ID", vornFieldTypeOID), newField(u"OnDay", vornFieldTypeDateOnly),
                          newField(u"Opens", vornFieldTypeTimeOnly), newField(u"Changed", vornFieldTypeDate)}));
  const auto row =
      getRow(hours, insert(hours, {{}, Variant::ofDate(45000), Variant::ofDate(0.75), Variant::ofDate(0)}));
  const auto names = create<IStringArray>(CLSID_StringArray);
  // All three fields are named, so what protects the first two is their type and not their absence
  // from the list.
  for (const char16_t* name : {u"OnDay", u"Opens", u"Changed"}) ASSERT_EQ(names->Add(BString(name)), S_OK);
  ASSERT_EQ(transformer->SetFieldList(names.get(), utc.get(), tokyo.get()), S_OK);
  ASSERT_EQ(transformer->TransformRowInPlace(row.get()), S_OK);
  EXPECT_EQ(valueOf(row, 1).date, 45000);
  EXPECT_EQ(valueOf(row, 2).date, 0.75);
  // Only the field with both date and time moves, from 0 by nine hours to 0.375.
  EXPECT_EQ(valueOf(row, 3).date, 0.375);
}

// A host's row that keeps its values in a stored row, and accepts new ones only through IRowValueWriter.
class HostRow final : public Implements<HostRow, Also<IRowBuffer, IRow>, IRow, IRowValueWriter, When<IWrappingRow>> {
 public:
  static constexpr ClassInfo about{.name = u"HostRow"};
  explicit HostRow(Ref<IRow> values) : values_(std::move(values)) {}
  std::optional<Ref<IRow>> inner;  // if set, the row implements IWrappingRow
  bool offers(const IWrappingRow*) const noexcept { return inner.has_value(); }

  // Reading inner is valid here because the interface is offered only while inner is set.
  HRESULT get_InnerRow(IUnknown** row) noexcept override { return answer(row, *inner); }
  HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept override { return values_->put_Value(index, value); }
  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override { return values_->get_Value(index, value); }
  HRESULT get_Fields(IFields** fields) noexcept override { return values_->get_Fields(fields); }
  // Writing by this route fails, so a successful conversion must have gone through WriteValue.
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return E_NOTIMPL; }
  HRESULT get_HasOID(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT get_OID(int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Table(ITable**) noexcept override { return E_NOTIMPL; }
  HRESULT Store() noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }

 private:
  const Ref<IRow> values_;
};

TEST_F(TimeTransformerTest, ConvertsAHostsRowOrTheRowThatItWraps) {
  convert(u"Began", u"Ended");
  // Two separate objects for the same stored row; nothing is stored, so a change to one does not
  // show in the other.
  const auto own = getRow(table, 1), wrapped = getRow(table, 1);
  const auto row = make<HostRow, HostRow>(own);
  // The first pass offers IWrappingRow but wraps nothing: the call succeeds and converts nothing.
  // The second converts the wrapped row and leaves the host's own values alone.
  for (const auto& inner : {Ref<IRow>(), wrapped}) {
    row->inner = inner;
    EXPECT_EQ(transformer->TransformRowInPlace(row.get()), S_OK);
    EXPECT_EQ(convertedIn(own), "--");
  }
  EXPECT_EQ(convertedIn(wrapped), "++");
  // Without the interface the host's row is converted itself.
  row->inner.reset();
  EXPECT_EQ(transformer->TransformRowInPlace(row.get()), S_OK);
  EXPECT_EQ(convertedIn(own), "++");
}

TEST_F(TimeTransformerTest, EverySetUpLooksTheFieldsUpAgain) {
  // Both names mean the same field, since case is ignored. It must be shifted once; twice would
  // show as a question mark.
  convert(u"Began", u"began");
  EXPECT_EQ(convertInPlace(), "+-");
  // No field is called From yet, so only Ended is converted.
  convert(u"Ended", u"From");
  EXPECT_EQ(convertInPlace(), "-+");

  const auto aliases = create<IPropertySet>(CLSID_PropertySet);
  const Variant from(u"FROM"), ended(u"Ended");
  // The property's name and its value are the two names of one field: From now leads to Began, and
  // Until to Ended.
  ASSERT_EQ(aliases->SetProperty(BString(u"Began"), &from), S_OK);
  ASSERT_EQ(aliases->SetProperty(BString(u"Until"), &ended), S_OK);
  ASSERT_EQ(transformer->putref_FieldAliases(aliases.get()), S_OK);
  // Setting the aliases is enough for From to be found, without another call to SetTimeFields.
  EXPECT_EQ(convertInPlace(), "++");

  const auto list = create<IStringArray>(CLSID_StringArray);
  for (const char16_t* name : {u"Note", u"Missing", u"until"}) ASSERT_EQ(list->Add(BString(name)), S_OK);
  // The list replaces the earlier pair, so Began is left alone. The missing name is ignored, and
  // until reaches Ended through its alias.
  ASSERT_EQ(transformer->SetFieldList(list.get(), utc.get(), tokyo.get()), S_OK);
  EXPECT_EQ(convertInPlace(), "-+") << "the note is not a time, and is skipped";
}

TEST_F(TimeTransformerTest, FindsItsFieldsInRowsOfOtherTables) {
  convert(u"Began", nullptr);
  // Converts a row of Visits first, so that the transformer has already worked with one table when
  // it meets the other.
  EXPECT_EQ(convertInPlace(), "+-");
  const auto other = newTable(workspaceOfTable(table.get()), u"Plans",
                              newFields({newField(u"Made", vornFieldTypeDate), newField(u"Began", vornFieldTypeDate)}));
  // Both dates start out equal, so a conversion of Made, which was not named, would show.
  insert(other, {Variant::ofDate(kMidnight), Variant::ofDate(kMidnight)});
  // The table has no id field to fetch the row by, so it comes from a search.
  const auto row = next(search(other));
  ASSERT_EQ(transformer->TransformRowInPlace(row.get()), S_OK);
  EXPECT_EQ(valueOf(row, 0).date, kMidnight);
  EXPECT_EQ(valueOf(row, 1).date, kNineOClock);
}

}  // namespace
}  // namespace vorn::stored

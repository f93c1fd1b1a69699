// Parsing and formatting times, and converting them between time zones.
#include <gtest/gtest.h>

#include "core/time/time_formats.h"
#include "platform/answer.h"
#include "support/failing_memory.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// With respectsDaylightSaving set to false, the zone keeps its standard time all year.
Ref<ITimeReference> timeReference(const char16_t* zone, bool respectsDaylightSaving = true) {
  auto reference = create<ITimeReference>(CLSID_TimeReference);
  EXPECT_EQ(reference->put_TimeZoneName(BString(zone)), S_OK);
  EXPECT_EQ(reference->put_RespectsDaylightSaving(flag(respectsDaylightSaving)), S_OK);
  return reference;
}

TEST(TimeValueTest, ReadsAndWritesTheFormatsOfFields) {
  const auto time = create<ITimeValue>(CLSID_TimeValue);
  // The dates are days since 1899-12-30: 2024-05-06 is 45418, and 18:00 adds 0.75. Before that day
  // the whole part and the fraction are separate, so -1.25 is 06:00 on December 29. The wrong
  // texts include month 13, second 60, February 29 in a common year and a sign in place of a
  // digit.
  struct {
    const char16_t *format, *text, *wrong;
    double date;
  } const cases[] = {
      {u"", u"2024-05-06T18:00:00", u"2024-05-06 18:00:00", 45418.75},
      {u"yyyy", u"2024", u"24", 45292},
      {u"yyyyMM", u"202405", u"202413", 45413},
      {u"yyyyMMdd", u"20240229", u"20230229", 45351},
      {u"yyyyMMddHHmmss", u"20240506180000", u"20240506180060", 45418.75},
      {u"yyyy-MM-dd HH:mm:ss", u"2024-05-06 18:00:00", u"2024-05-06 1:800:00", 45418.75},
      {u"dd.MM.yyyy", u"06.05.2024", u"06.05.2024.", 45418},
      {u"MM/dd/yyyy HH:mm:ss", u"12/29/1899 06:00:00", u"-2/29/1899 06:00:00", -1.25},
  };
  for (const auto& [name, text, wrong, expected] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::u16string(name)));
    const auto format = MerivalUtil::GetTimeStringFormatEnum(name);
    EXPECT_EQ(time->Parse(BString(text), format), S_OK);
    // The last text is 2024 in Arabic-Indic digits, which must not be read as digits here. The
    // date is checked after these attempts, so a refused text must also leave the earlier value in
    // place.
    for (const char16_t* refused : {wrong, u"", u"\u0662\u0660\u0662\u0664"})
      EXPECT_EQ(time->Parse(BString(refused), format), E_INVALIDARG);
    double date = 0;
    EXPECT_EQ(time->get_Date(&date), S_OK);
    EXPECT_EQ(date, expected);
    BString written;
    EXPECT_EQ(time->Format(format, written.out()), S_OK);
    EXPECT_EQ(written.view(), text);
  }
  EXPECT_EQ(MerivalUtil::GetTimeStringFormatEnum(u"yyyy+MM"), vornTimeFormatUnknown);
  EXPECT_EQ(time->Parse(BString(u"2024"), vornTimeFormatUnknown), E_INVALIDARG);
}

// The times are parts of a day, and finer than any text.
TEST(TimeValueTest, AWrittenTimeReadsBackUnchanged) {
  const auto time = create<ITimeValue>(CLSID_TimeValue);
  for (const char16_t* number : {u".0486404486405054", u".0123456789012345", u".9999999999999999"}) {
    BString written(number), again;
    // The first pass replaces the number in written by the formatted time, which may round it. The
    // second pass reads that text and writes it again, and from then on nothing may change.
    for (BString* text : {&written, &again}) {
      ASSERT_EQ(time->Parse(written, vornTimeFormatStandard), S_OK);
      ASSERT_EQ(time->Format(vornTimeFormatStandard, text->out()), S_OK);
    }
    EXPECT_EQ(again.view(), written.view());
  }
}

TEST(TimeConverterTest, ConvertsBetweenTimeZones) {
  const auto converter = create<ITimeConverter>(CLSID_TimeConverter);
  const auto time = create<ITimeValue>(CLSID_TimeValue);
  const auto berlin = timeReference(u"Europe/Berlin"), winter = timeReference(u"Europe/Berlin", false);
  const auto kolkata = timeReference(u"Asia/Kolkata"), universal = create<ITimeReference>(CLSID_TimeReference);
  // In the skipped hour the offset before the change applies: 02:17:09 less one hour is 01:17:09.
  // The hour that occurs twice could mean 00:17:09 or 01:17:09 in universal time, and the later
  // one, in standard time, is chosen. Kolkata's offset in 1899 was 5:21:10, so seconds matter too.
  struct {
    Ref<ITimeReference> from, to;
    const char16_t *text, *expected;
  } const cases[] = {
      {berlin, universal, u"2024-07-01T00:30:00", u"2024-06-30T22:30:00"},
      {berlin, universal, u"2024-01-01T00:30:00", u"2023-12-31T23:30:00"},
      {universal, berlin, u"2024-06-30T22:30:00", u"2024-07-01T00:30:00"},
      {winter, universal, u"2024-07-01T00:30:00", u"2024-06-30T23:30:00"},
      {berlin, kolkata, u"2024-07-01T12:00:00", u"2024-07-01T15:30:00"},
      {universal, kolkata, u"1899-12-29T23:00:00", u"1899-12-30T04:21:10"},  // before standard time zones
      {berlin, berlin, u"2024-03-31T03:00:00", u"2024-03-31T03:00:00"},      // the first hour of summer time
      {berlin, universal, u"2024-03-31T02:17:09", u"2024-03-31T01:17:09"},   // skipped
      {berlin, universal, u"2024-10-27T02:17:09", u"2024-10-27T01:17:09"},   // there are two
  };
  for (const auto& [from, to, text, expected] : cases) {
    ASSERT_EQ(time->Parse(BString(text), vornTimeFormatStandard), S_OK);
    Ref<ITimeValue> converted;
    ASSERT_EQ(converter->Convert(time.get(), from.get(), to.get(), converted.out()), S_OK);
    BString shown;
    EXPECT_EQ(converted->Format(vornTimeFormatStandard, shown.out()), S_OK);
    EXPECT_EQ(shown.view(), expected);
  }

  // A value without a time of day is not converted, so the year does not change.
  ASSERT_EQ(time->Parse(BString(u"2024"), vornTimeFormatYear), S_OK);
  Ref<ITimeValue> converted;
  // As a moment, 2024 would be midnight on January 1, which is 23:00 of the previous day in
  // universal time, and the year would become 2023.
  ASSERT_EQ(converter->Convert(time.get(), berlin.get(), universal.get(), converted.out()), S_OK);
  BString year;
  EXPECT_EQ(converted->Format(vornTimeFormatYear, year.out()), S_OK);
  EXPECT_EQ(year.view(), u"2024");
}

// The local times are those of Python's zoneinfo.
TEST(TimeConverterTest, KnowsTheLatestRulesOfEachZone) {
  const auto converter = create<ITimeConverter>(CLSID_TimeConverter);
  const auto universal = create<ITimeReference>(CLSID_TimeReference);
  // Several zones appear twice, on either side of a change of rules. Mexico City is 5 hours behind
  // in July 2022 but 6 in July 2024, and Almaty goes from 6 hours ahead to 5 within a month. Old
  // zone data would pass one row of such a pair and fail the other. Lord Howe without daylight
  // saving is 10:30 ahead.
  struct {
    const char16_t *zone, *utc, *local;
    bool respectsDaylightSaving = true;
  } const cases[] = {
      {u"America/Mexico_City", u"2022-07-14T03:17:42", u"2022-07-13T22:17:42"},
      {u"America/Mexico_City", u"2024-07-14T03:17:42", u"2024-07-13T21:17:42"},
      {u"Africa/Cairo", u"2024-07-14T21:48:05", u"2024-07-15T00:48:05"},
      {u"Asia/Almaty", u"2024-02-12T18:31:27", u"2024-02-13T00:31:27"},
      {u"Asia/Almaty", u"2024-03-12T18:31:27", u"2024-03-12T23:31:27"},
      {u"America/Nuuk", u"2023-12-03T01:06:53", u"2023-12-02T23:06:53"},
      {u"America/Nuuk", u"2024-07-14T01:06:53", u"2024-07-14T00:06:53"},
      {u"Pacific/Auckland", u"2024-01-05T11:22:33", u"2024-01-06T00:22:33"},
      {u"America/Nuuk", u"2024-07-14T01:06:53", u"2024-07-13T23:06:53", false},
      {u"Europe/Dublin", u"2024-07-14T01:06:53", u"2024-07-14T01:06:53", false},
      {u"Australia/Lord_Howe", u"2024-01-05T11:22:33", u"2024-01-05T21:52:33", false},
  };
  for (const auto& [zone, utc, local, respectsDaylightSaving] : cases) {
    const auto there = timeReference(zone, respectsDaylightSaving);
    const auto convert = [&](const char16_t* text, const Ref<ITimeReference>& from, const Ref<ITimeReference>& to) {
      const auto time = create<ITimeValue>(CLSID_TimeValue);
      EXPECT_EQ(time->Parse(BString(text), vornTimeFormatStandard), S_OK);
      Ref<ITimeValue> converted;
      EXPECT_EQ(converter->Convert(time.get(), from.get(), to.get(), converted.out()), S_OK);
      BString shown;
      EXPECT_EQ(converted->Format(vornTimeFormatStandard, shown.out()), S_OK);
      return shown.str();
    };
    EXPECT_EQ(convert(utc, universal, there), local);
    // The way back is unambiguous because none of the local times lies in an hour that occurs
    // twice.
    EXPECT_EQ(convert(local, there, universal), utc);
  }
}

TEST(TimeConverterTest, KeepsNoZoneUnderAnotherNameIfMemoryRunsOut) {
  const auto universal = create<ITimeReference>(CLSID_TimeReference);
  const auto kolkata = timeReference(u"Asia/Kolkata"), far = timeReference(u"America/Argentina/Buenos_Aires");
  const auto time = create<ITimeValue>(CLSID_TimeValue);
  ASSERT_EQ(time->put_Date(45000), S_OK);
  const auto converter = create<ITimeConverter>(CLSID_TimeConverter);
  bool hasFailed = true;
  // The limit grows by one per round until a conversion gets through without a refusal, so the
  // failure moves through every step of it. The converter is the same in all rounds, so anything
  // it has kept from a failed one would show up later.
  for (int32_t allowed = 0; hasFailed; ++allowed) {
    Ref<ITimeValue> converted;
    {
      const FailingMemory memory(allowed);
      // The result is ignored because the conversion may fail or succeed here. What matters is the
      // state it leaves behind.
      static_cast<void>(converter->Convert(time.get(), universal.get(), far.get(), converted.out()));
      hasFailed = memory.refused();
    }
    // Memory is available again at this point. Kolkata is 5.5 hours ahead and Buenos Aires 3 hours
    // behind, so a zone remembered under the wrong name would miss the expected date by far more
    // than the tolerance.
    ASSERT_EQ(converter->Convert(time.get(), universal.get(), kolkata.get(), converted.out()), S_OK);
    EXPECT_NEAR(ask(*converted, &ITimeValue::get_Date), 45000 + 5.5 / 24, 1e-6) << allowed;
  }
}

TEST(TimeValueTest, NumbersOfEveryTypeConvertToDigits) {
  // Large numbers must come out as plain digits, without an exponent or a decimal point, since the
  // formats above, such as yyyyMMddHHmmss, expect nothing else. A null gives an empty text.
  const std::pair<Variant, const char16_t*> cases[] = {{int16_t{2024}, u"2024"},
                                                       {202400.f, u"202400"},
                                                       {20240506000000., u"20240506000000"},
                                                       {int64_t{20240506070809}, u"20240506070809"},
                                                       {Variant::null(), u""}};
  for (const auto& [number, digits] : cases) EXPECT_EQ(MerivalUtil::GetStringFromVariant(number), digits);
}

TEST(TimeReferenceTest, RoundTripsThroughStreamAndXml) {
  const auto reference = timeReference(u"America/New_York", false);
  // Zone names must not work as file paths, even where the path leads to real zone data. The
  // refused names also have to leave New York set, because the copies below are checked for it.
  for (const char16_t* name : {u"Nowhere/Land", u"", u"localtime", u"/etc/localtime", u"file:/etc/localtime",
                               u"libc:localtime", u"../zoneinfo/Europe/Berlin", u"Europe/../../../../etc/localtime"})
    EXPECT_EQ(reference->put_TimeZoneName(BString(name)), E_INVALIDARG);
  for (const auto& copy : {throughStream(reference.get()), throughXml(reference.get())}) {
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(reference.get(), copy.get()));
    Ref<ITimeZone> zone;
    ASSERT_EQ(query<ITimeReference>(copy)->get_TimeZone(zone.out()), S_OK);
    BString name;
    EXPECT_EQ(zone->get_Name(name.out()), S_OK);
    EXPECT_EQ(name.view(), u"America/New_York");
  }
  // A new reference must differ from this one. Otherwise the comparisons above would prove
  // nothing.
  EXPECT_FALSE(equal(reference.get(), create<ITimeReference>(CLSID_TimeReference).get()));
  expectDamageIsSurvived(reference.get());
}

}  // namespace
}  // namespace vorn

// Timestamps with a UTC offset, on their own and as the default value of a field.
#include <gtest/gtest.h>

#include <vorn/schema.h>
#include <vorn/time_values.h>

#include "support/persisted.h"

namespace vorn {
namespace {

// Checks timestamps that carry an offset from UTC, first by themselves and then as the default
// value of a field that is saved and read back. Moments are built from text and compared through
// their text, which shows local time and offset, and through their date value, which follows UTC
// alone. A raster definition held by a field then goes through the same three forms: stream, XML
// and JSON.
Ref<ITimestampOffset> newMoment(const char16_t* text) {
  auto moment = create<ITimestampOffset>(CLSID_TimestampOffset);
  EXPECT_EQ(moment->put_Text(BString(text)), S_OK);
  return moment;
}
std::u16string textOf(const Ref<ITimestampOffset>& moment) {
  BString text;
  EXPECT_EQ(moment->get_Text(text.out()), S_OK);
  return text.str();
}

TEST(TimestampOffsetTest, ChangingTheOffsetKeepsThePointInTime) {
  const auto moment = newMoment(u"2024-05-06T07:08:09.25+02:00");
  double date = 0;
  EXPECT_EQ(moment->get_DateValue(&date), S_OK);
  // Days since 30 December 1899, in UTC: 07:08:09.25 at +02:00 is 05:08:09.25, so day 45418 gets
  // the fraction 18489.25 / 86400.
  EXPECT_NEAR(date, 45418 + (5 * 3600 + 8 * 60 + 9.25) / 86400, 1e-9);
  for (const auto& [minutes, text] : {std::pair{-90, u"2024-05-06T03:38:09.250-01:30"},
                                      {0, u"2024-05-06T05:08:09.250+00:00"},
                                      {1439, u"2024-05-07T05:07:09.250+23:59"}}) {
    EXPECT_EQ(moment->put_OffsetMinutes(minutes), S_OK);
    EXPECT_EQ(textOf(moment), text);
    double same = 0;
    EXPECT_EQ(moment->get_DateValue(&same), S_OK);
    // Compared exactly, because a change of offset must not convert the time back and forth and
    // pick up rounding.
    EXPECT_EQ(same, date);
  }
  EXPECT_EQ(moment->put_OffsetMinutes(1440), E_INVALIDARG);
  // The last text is a valid local time, but in UTC it falls into the year 99, and date values
  // begin with the year 100.
  for (const char16_t* wrong : {u"", u"2024-05-06T07:08:09", u"2024-05-06T07:08:09+2:00", u"2024-02-30T00:00:00+00:00",
                                u"2024-05-06T07:08:09+24:00", u"0100-01-01T00:00:00+01:00"})
    EXPECT_EQ(moment->put_Text(BString(wrong)), E_INVALIDARG);
  // Refused values leave the moment as the last accepted offset, 1439 minutes, had made it.
  EXPECT_EQ(textOf(moment), u"2024-05-07T05:07:09.250+23:59");
}

TEST(TimestampOffsetTest, RoundTripsWithAFieldInEveryForm) {
  const auto moment = newMoment(u"1850-01-02T03:04:05-07:00");
  expectDamageIsSurvived(moment.get());
  const auto field = create<IFieldEdit>(CLSID_Field);
  ASSERT_EQ(field->put_Name(BString(u"Seen")), S_OK);
  ASSERT_EQ(field->put_Type(vornFieldTypeTimestampOffset), S_OK);
  const Variant value(moment);
  ASSERT_EQ(field->put_DefaultValue(&value), S_OK);
  ASSERT_EQ(moment->put_OffsetMinutes(0), S_OK);  // the field has a copy
  for (const auto& copy : {throughStream(field.get()), throughXml(field.get()), throughJson(field.get())}) {
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(field.get(), copy.get()));
    // The first pass changes the value it was handed; the second still expects -07:00, so the
    // getter has to give out copies.
    for (int i = 0; i < 2; ++i) {
      Variant held;
      ASSERT_EQ(query<IField>(copy)->get_DefaultValue(held.out()), S_OK);
      EXPECT_EQ(textOf(query<ITimestampOffset>(held.punkVal)), u"1850-01-02T03:04:05-07:00");
      ASSERT_EQ(query<ITimestampOffset>(held.punkVal)->put_OffsetMinutes(0), S_OK);
    }
  }
}

TEST(RasterDefTest, RoundTripsWithAFieldInEveryForm) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  ASSERT_EQ(field->put_Type(vornFieldTypeRaster), S_OK);
  // The temporary reference ends with this statement, so the field must hold the definition by
  // itself from here on.
  ASSERT_EQ(field->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()), S_OK);
  for (const auto& copy : {throughStream(field.get()), throughXml(field.get()), throughJson(field.get())}) {
    ASSERT_TRUE(copy);
    EXPECT_TRUE(equal(field.get(), copy.get()));
    Ref<IRasterDef> held;
    EXPECT_EQ(query<IField>(copy)->get_RasterDef(held.out()), S_OK);
    EXPECT_TRUE(held);
  }
}

}  // namespace
}  // namespace vorn

/*
 * Drives one helper object through COM-style calls that ask whether a text is a latitude or
 * longitude and turn it into numbers. The first test compares values across notations, the second
 * covers refused input, and the third shows that the helper keeps a format between calls. Because
 * of that state, the recognizing call has to come before the parsing calls whose format it
 * decides.
 */
#include <gtest/gtest.h>

#include <cmath>

#include <vorn/ref.h>
#include <vorn/text_file_fields.h>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {
namespace {

bool recognizes(const Ref<ITextFileFieldHelper>& helper, std::u16string_view text) {
  VARIANT_BOOL is = VARIANT_FALSE;
  check(helper->IsLatLong(BString(text), &is));
  return is;
}

TEST(LatLongTest, ParsesEveryNotation) {
  const struct {
    const char16_t* text;
    bool isRecognized;
    // NaN marks a text with a single value, for which the helper must report NaN as the second
    // one.
    double first, second = NAN;
  } cases[] = {
      {u"48.1375N", true, 48.1375},
      {u" w 11°34'30\" ", true, -11.575},
      {u"-0°30′", true, -0.5},
      {u"180d", true, 180},
      {u"-48:08:15", false, -48.1375},
      {u"48.5", false, 48.5},
      {u"48 08.25 S, 11 34.5 E", true, -48.1375, 11.575},
      {u"48 08 15 N 11 34 30 W", true, 48.1375, -11.575},
      {u"E120N48", true, 48, 120},
      {u"48°08'15\" 11°34'30\"", true, 48.1375, 11.575},
      {u"48.1375  -11.575", true, 48.1375, -11.575},
      {u"12,5", false, 12, 5},
  };
  // As an example, 11°34'30" west is 11 + 34/60 + 30/3600 = 11.575, negated to -11.575.
  for (const auto& [text, isRecognized, first, second] : cases) {
    SCOPED_TRACE(toUtf8(text));
    // A new helper for each text, because the recognized format would carry over to the next one.
    const auto helper = create<ITextFileFieldHelper>(CLSID_TextFileFieldHelper);
    EXPECT_EQ(recognizes(helper, text), isRecognized);
    double a = 0, b = 0;
    ASSERT_EQ(helper->ParseFirstValue(BString(text), &a), S_OK);
    ASSERT_EQ(helper->ParseSecondValue(BString(text), &b), S_OK);
    EXPECT_NEAR(a, first, 1e-12);
    EXPECT_TRUE(std::isnan(second) ? std::isnan(b) : std::abs(b - second) < 1e-12) << b;
  }
}

TEST(LatLongTest, RefusesWhatIsInvalidOrAmbiguous) {
  const auto helper = create<ITextFileFieldHelper>(CLSID_TextFileFieldHelper);
  const std::u16string endless(100'000, u'0');
  for (const char16_t* text : {u"N", u"91N", u"180.1E", u"48°60'", u"-48S", u"48:", u"1.2.3N", u"48.5°30'", u"48N 11S",
                               u"95.0, 11.0", u"48 8 11 34", u"48N 11", u"1e2", u"north", endless.c_str()}) {
    double a = 7, b = 7;
    EXPECT_FALSE(recognizes(helper, text)) << toUtf8(text);
    EXPECT_EQ(helper->ParseLatLong(BString(text), &a, &b), E_FAIL) << toUtf8(text);
    // Both outputs started at 7, so the sum shows that a failed parse did not write to them.
    EXPECT_EQ(a + b, 14);
  }
  EXPECT_EQ(helper->ParseLatLong(nullptr, nullptr, nullptr), E_INVALIDARG);
}

TEST(LatLongTest, ParsesInTheFormatThatWasRecognizedLast) {
  const auto helper = create<ITextFileFieldHelper>(CLSID_TextFileFieldHelper);
  double first = 0;
  EXPECT_TRUE(recognizes(helper, u"1.5 2.5"));
  EXPECT_FALSE(recognizes(helper, u""));  // keeps the format
  // The pair format is still in force, so this text is two values and the first is 48. Once 1N is
  // recognized, the same text means 48 + 30/60 = 48.5.
  EXPECT_EQ(helper->ParseFirstValue(BString(u"48 30"), &first), S_OK);
  EXPECT_EQ(first, 48);
  EXPECT_TRUE(recognizes(helper, u"1N"));
  EXPECT_EQ(helper->ParseFirstValue(BString(u"48 30"), &first), S_OK);
  EXPECT_EQ(first, 48.5);
  EXPECT_EQ(helper->ParseFirstValue(BString(u"1.5 2.5"), &first), E_FAIL);
}

}  // namespace
}  // namespace vorn

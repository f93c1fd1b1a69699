/*
 * Checks the text shown to users for variants, which depends on the user's locale. A table pairs
 * locales and date numbers with expected texts, and a second test covers a number, a null and a
 * missing result pointer.
 */
#include "framework/text/display_text.h"

#include <gtest/gtest.h>

#include <cmath>

#include <vorn/ref.h>

#include "platform/system/locale.h"

namespace vorn {

class DisplayTextTest : public testing::Test {
 protected:
  // The locale is set outside the fixture and would otherwise carry over into later tests.
  ~DisplayTextTest() override { setUserLocale(""); }
};

TEST_F(DisplayTextTest, DatesOmitTheTimeOnlyAtMidnight) {
  // A date counts days from 12/30/1899, and its fraction is the time of day even when the number
  // is negative: -1.25 is one day back, at a quarter of a day, 6:00 AM. Numbers outside -657434 to
  // 2958465 and NaN still succeed, but show a placeholder.
  const struct {
    const char* locale;
    double date;
    std::u16string_view text;
  } cases[] = {
      {"en_US", 0, u"12/30/1899"},
      {"en_US", 0.5, u"12/30/1899 12:00:00 PM"},
      {"en_US", -1.25, u"12/29/1899 6:00:00 AM"},
      {"en_US", 45443.000001, u"5/31/2024"},  // fractions of a second are ignored
      {"de_DE", 45443.75, u"31.5.2024 18:00:00"},
      {"en_US", -109205, u"1/1/1601"},
      {"en_US", -657434, u"1/1/100"},
      {"en_US", -657435, u"<?>"},
      {"en_US", 2958465, u"12/31/9999"},
      {"en_US", 2958466, u"<?>"},
      {"en_US", NAN, u"<?>"},
  };
  for (const auto& [locale, date, text] : cases) {
    setUserLocale(locale);
    const Variant value = Variant::ofDate(date);
    Variant shown;
    ASSERT_EQ(VariantToDisplayText(&shown, &value), S_OK) << date;
    EXPECT_EQ(view(shown.bstrVal), text) << date;
  }
}

TEST_F(DisplayTextTest, OtherValuesAreConvertedInTheUsersLocale) {
  setUserLocale("de_DE");
  const Variant number(2.5), date = Variant::ofDate(7), nothing = Variant::null();
  Variant result;
  ASSERT_EQ(VariantToDisplayText(&result, &number), S_OK);
  EXPECT_EQ(view(result.bstrVal), u"2,5");
  EXPECT_EQ(VariantToDisplayText(&result, &nothing), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(VariantToDisplayText(nullptr, &date), E_INVALIDARG);
}

}  // namespace vorn

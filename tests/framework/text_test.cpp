// Case-insensitive comparison, GUID strings and UTF-8 conversion.
#include "framework/text/text.h"

#include <gtest/gtest.h>

#include "framework/text/utf8.h"
#include "framework/text/value_text.h"

namespace vorn {
namespace {

using std::literals::operator""sv;

int sign(int value) { return (value > 0) - (value < 0); }

TEST(TextTest, NamesCompareCaseInsensitively) {
  struct {
    std::u16string_view a, b;
    int folded, lowered;
  } const cases[] = {
      {u"", u"", 0, 0},
      {u"ObjectID", u"OBJECTID", 0, 0},
      {u"@AZ[`az{", u"@az[`AZ{", 0, 0},  // letters only, not their neighbours
      {u"@@@@", u"````", -1, -1},
      {u"[[[[", u"{{{{", -1, -1},
      {u"Shape", u"Shape_Area", -1, -1},
      {u"a_b", u"aBb", -1, -1},  // "_" sorts before lowercase letters
      {u"abc", u"ABD", -1, -1},
      {u"GRÖSSE", u"größe", 0, -1},  // one letter may fold into two
      {u"ÄPFEL", u"äpfel", 0, 0},
      {u"\u212A1", u"k1", 0, 0},  // the Kelvin sign
      {u"\U00010400x", u"\U00010428X", 0, -1},
      {u"a\xD800", u"A\xD800", 0, 0},  // an unpaired surrogate
      {u"zoo", u"ähre", -1, -1},
      {u"x\0y"sv, u"X\0Z"sv, -1, -1},
      {u"a", u"", 1, 1},
      {u"ab", u"ABC", -1, -1},
      {u"École2", u"éCOLE1", 1, 1},
      {u"\uFFFD", u"\U00010400", -1, 1},  // folded strings are ordered by code point, the others by code unit
  };
  for (const auto& [a, b, folded, lowered] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::u16string(a)));
    EXPECT_EQ(sign(MerivalUtil::CompareFoldCase(a, b)), folded);
    EXPECT_EQ(sign(MerivalUtil::CompareFoldCase(b, a)), -folded);
    EXPECT_EQ(MerivalUtil::ihash(a) == MerivalUtil::ihash(b), folded == 0);
    EXPECT_EQ(sign(wcsicmp(a, b)), lowered);
    EXPECT_EQ(sign(wcsicmp(b, a)), -lowered);
  }
}

TEST(TextTest, GuidsRoundTripThroughStrings) {
  const Guid id{"12345678-9abc-def0-1234-56789abcdef0"};
  EXPECT_EQ(FormatGuidString(id), u"{12345678-9ABC-DEF0-1234-56789ABCDEF0}");
  Guid read;
  EXPECT_EQ(VORN_CLSIDFromString(u"{12345678-9abc-DEF0-1234-56789abcdef0}", read), S_OK);
  EXPECT_EQ(read, id);
  for (const std::u16string_view wrong :
       {u"", u"12345678-9ABC-DEF0-1234-56789ABCDEF0", u"{12345678-9ABC-DEF0-1234-56789ABCDEF}",
        u"{12345678-9ABC-DEF0-1234-56789ABCDEFG}", u"{12345678_9ABC-DEF0-1234-56789ABCDEF0}",
        u"{12345678-9ABC-DEF0-1234-56789ABCDEF0} "})
    EXPECT_EQ(VORN_CLSIDFromString(wrong, read), CO_E_CLASSSTRING);
  EXPECT_EQ(read, id);

  Guid made;
  ASSERT_EQ(CoCreateGuid(&made), S_OK);
  const std::u16string text = FormatGuidString(made);
  EXPECT_EQ(text[15], u'4') << "a version 4 (random) GUID";
  EXPECT_NE(made, read);
}

TEST(TextTest, TextOfMoreThanFourGigabytesIsRefused) {
  const std::string_view huge("", size_t{1} << 32);  // would be taken for an empty string if its length were cut
  BSTR text = nullptr;
  EXPECT_EQ(answer(&text, huge), E_OUTOFMEMORY);
  SAFEARRAY* bytes = nullptr;
  EXPECT_EQ(readBytes(huge, bytes), DISP_E_OVERFLOW);
}

TEST(TextTest, EveryStringRoundTripsThroughUtf8) {
  for (const std::u16string_view text : {u"", u"plain", u"Größe", u"\U0001F30D!", u"half \xD83C of a pair"})
    EXPECT_EQ(toUtf16(toUtf8(text)), text);
  EXPECT_EQ(toUtf8(u"é\U0001F30D"), "\xC3\xA9\xF0\x9F\x8C\x8D");
  EXPECT_EQ(toUtf16("a\xFFz"), u"a\uFFFDz");
}

}  // namespace
}  // namespace vorn

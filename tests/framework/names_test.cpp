/*
 * Checks that names are compared and hashed without regard to case. Each pair is compared in both
 * directions.
 */
#include <gtest/gtest.h>

#include "framework/text/text.h"

namespace vorn {

TEST(NamesTest, CaseDoesNotMatterInAnyScript) {
  const struct {
    std::u16string_view a, b;
    int32_t order;
  } cases[] = {
      {u"Name", u"nAME", 0},    {u"", u"", 0},
      {u"a", u"", 1},           {u"AB", u"a_b", 1},
      {u"ab", u"ABC", -1},      {u"STRASSE", u"straße", 0},
      {u"Größe", u"GRÖSSE", 0}, {u"École2", u"éCOLE1", 1},
      {u"\u212A", u"k", 0},     {u"𐐀x", u"𐐨X", 0},
      {u"\uFFFD", u"𐐀", -1},  // ordered by code point, not by code unit
  };
  // Folding may change the length, as ß equals ss. It goes to lower case: b sorts after the
  // underscore, while B would sort before it. Equal names must have equal hashes; differing hashes
  // hold for these pairs, not in general.
  for (const auto& [a, b, order] : cases) {
    const auto sign = [](int32_t value) { return (value > 0) - (value < 0); };
    EXPECT_EQ(sign(MerivalUtil::CompareFoldCase(a, b)), order) << testing::PrintToString(a);
    EXPECT_EQ(sign(MerivalUtil::CompareFoldCase(b, a)), -order) << testing::PrintToString(a);
    EXPECT_EQ(MerivalUtil::ihash(a) == MerivalUtil::ihash(b), order == 0) << testing::PrintToString(a);
  }
}

}  // namespace vorn

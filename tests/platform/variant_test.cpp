// Variant conversion and comparison.
#include "platform/values/variant.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include <vorn/ref.h>

#include "../../examples/host.h"
#include "platform/members.h"
#include "platform/system/locale.h"
#include "support/failing_memory.h"

namespace vorn {
namespace {

constexpr int64_t kLargest = std::numeric_limits<int64_t>::max();

Variant ofType(VARTYPE type, int64_t bits) {
  Variant result(bits);
  result.vt = type;
  return result;
}

std::u16string describe(const VARIANT& value) {
  Variant text;
  static_cast<void>(VariantChangeTypeEx(&text, &value, LOCALE_ENGLISH_US, 0, VT_BSTR));
  return std::u16string(view(text.bstrVal));
}

class VariantTest : public testing::Test {
 protected:
  VariantTest() { setUserLocale("en_US"); }
  ~VariantTest() override { setUserLocale(""); }
};

TEST_F(VariantTest, ConvertsBetweenTypes) {
  setUserLocale("de_DE");
  struct {
    Variant source;
    VARTYPE type;
    Variant expected;  // empty if the conversion fails with `refusal`
    HRESULT refusal = DISP_E_TYPEMISMATCH;
    uint32_t locale = LOCALE_ENGLISH_US;
  } const cases[] = {
      // Numbers
      {int32_t{-7}, VT_I2, int16_t{-7}},
      {int32_t{40000}, VT_I2, {}, DISP_E_OVERFLOW},
      {2.5, VT_I4, int32_t{2}},
      {3.5, VT_I4, int32_t{4}},
      {-0.4, VT_UI1, ofType(VT_UI1, 0)},
      {int32_t{-1}, VT_UI4, {}, DISP_E_OVERFLOW},
      {9.3e18, VT_I8, {}, DISP_E_OVERFLOW},
      {std::nan(""), VT_I4, {}, DISP_E_OVERFLOW},
      {1e39, VT_R4, {}, DISP_E_OVERFLOW},
      {kLargest, VT_UI8, ofType(VT_UI8, kLargest)},
      {true, VT_I4, int32_t{-1}},
      {0.1, VT_BOOL, true},
      {Variant(), VT_R8, 0.0},
      {Variant::null(), VT_I4, {}},
      {2e8, VT_DATE, {}, DISP_E_OVERFLOW},
      // Numbers to strings
      {kLargest, VT_BSTR, u"9223372036854775807"},
      {ofType(VT_UI8, -1), VT_BSTR, u"18446744073709551615"},
      {0.1 + 0.2, VT_BSTR, u"0.30000000000000004"},
      {0.1f, VT_BSTR, u"0.1"},
      {1e300, VT_BSTR, u"1e+300"},
      {-1234.5, VT_BSTR, u"-1234.5", S_OK, LOCALE_USER_DEFAULT},
      {-HUGE_VAL, VT_BSTR, u"-INF"},
      {Variant(), VT_BSTR, u""},
      // Strings to numbers
      {u"9223372036854775807", VT_I8, kLargest},
      {u"18446744073709551615", VT_UI8, ofType(VT_UI8, -1)},
      {u" +12 ", VT_I2, int16_t{12}},
      {u"-1.5E3", VT_R8, -1500.0},
      {u"0.1000000000000000055511151231257827021181583404541015625", VT_R8, 0.1},
      {u"-INF", VT_R8, -HUGE_VAL},
      {u"1e999", VT_R8, {}, DISP_E_OVERFLOW},
      {u"300", VT_UI1, {}, DISP_E_OVERFLOW},
      {u"", VT_I4, {}},
      {u"-", VT_I4, {}},
      {u"--5", VT_I4, {}},
      {u"+-5", VT_I4, {}},
      {u"12 apples", VT_I4, {}},
      {u"nan", VT_R8, {}},
      {u"0x10", VT_I4, {}},
      {u"True", VT_BOOL, true},
      {u"0", VT_BOOL, false},
      // Dates
      {Variant::ofDate(45443 + 47107 / 86400.0), VT_BSTR, u"2024-05-31 13:05:07", S_OK, LOCALE_USER_DEFAULT},
      {Variant::ofDate(45443), VT_BSTR, u"2024-05-31"},
      {Variant::ofDate(0.5), VT_BSTR, u"12:00:00"},
      {Variant::ofDate(-1.25), VT_BSTR, u"1899-12-29 06:00:00"},
      {Variant::ofDate(-693593), VT_BSTR, u"0001-01-01"},
      {Variant::ofDate(2958466), VT_BSTR, u"Y10000-01-01"},
      {Variant::ofDate(2e8), VT_BSTR, {}, DISP_E_OVERFLOW},
      {u"2024-5-31 13:05", VT_DATE, Variant::ofDate(45443 + 785 / 1440.0)},
      {u"1899-12-29T06:00:00.000", VT_DATE, Variant::ofDate(-1.25)},
      {u"2023-02-29", VT_DATE, {}},
      {u"2024-05-31 24:00", VT_DATE, {}},
      {u"yesterday", VT_DATE, {}},
      {u" ", VT_DATE, {}},
      {u"45443", VT_DATE, {}},
      {Variant::ofDate(45443.75), VT_R8, 45443.75},
  };
  for (const auto& [source, type, expected, refusal, locale] : cases) {
    SCOPED_TRACE(testing::PrintToString(describe(source)) + " as type " + std::to_string(type));
    Variant target(u"before");
    const HRESULT result = VariantChangeTypeEx(&target, &source, locale, 0, type);
    if (expected.vt == VT_EMPTY) {
      EXPECT_EQ(result, refusal);
      EXPECT_EQ(describe(target), u"before");
      continue;
    }
    ASSERT_EQ(result, S_OK);
    EXPECT_EQ(target.vt, type);
    if (type == VT_BSTR) {
      EXPECT_EQ(describe(target), describe(expected));
    } else if (type == VT_DATE) {
      EXPECT_NEAR(target.date, expected.date, 1e-9);
    } else {
      EXPECT_EQ(VarCmp(&target, &expected, locale, 0), 1) << testing::PrintToString(describe(target));
    }
  }
}

TEST_F(VariantTest, TheHelpersOfTheExamplesConvertDates) {
  using namespace std::chrono;
  const struct {
    sys_time<milliseconds> time;
    const char16_t* text;
  } cases[] = {
      {sys_days(2024y / 5 / 31) + 13h + 5min + 7s, u"2024-05-31 13:05:07"},
      {sys_days(1899y / 12 / 30) + 6h, u"06:00:00"},
      {sys_days(1899y / 12 / 29) + 6h, u"1899-12-29 06:00:00"},
      {sys_days(1863y / 5 / 1), u"1863-05-01"},
      {sys_days(1863y / 5 / 1) + 23h + 59min + 59s, u"1863-05-01 23:59:59"},
  };
  for (const auto& [time, text] : cases) {
    EXPECT_EQ(describe(host::dateOf(time)), text);
    const Variant source(text);
    Variant date;
    ASSERT_EQ(VariantChangeTypeEx(&date, &source, LOCALE_ENGLISH_US, 0, VT_DATE), S_OK);
    EXPECT_TRUE(host::timeOf(date) == time) << testing::PrintToString(std::u16string(text));
  }
}

// Such a string could be stored, but a program that lists the rows would fail there.
TEST_F(VariantTest, TheHelpersOfTheExamplesRefuseTextThatIsNotUtf8) {
  for (const char* text : {"\xED\xA0\x80", "Caf\xE9"})
    EXPECT_THROW(host::utf16(text), std::filesystem::filesystem_error);
  EXPECT_EQ(host::utf16("Łąka 🌳"), u"Łąka 🌳");
}

TEST_F(VariantTest, ConvertsInPlaceAndThroughAReference) {
  Variant value(u"12");
  ASSERT_EQ(VariantChangeTypeEx(&value, &value, LOCALE_USER_DEFAULT, 0, VT_I4), S_OK);
  EXPECT_EQ(value.lVal, 12);

  double date = 45443;
  VARIANT reference{};
  reference.vt = VT_BYREF | VT_DATE;
  reference.byref = &date;
  ASSERT_EQ(VariantChangeTypeEx(&value, &reference, LOCALE_ENGLISH_US, 0, VT_BSTR), S_OK);
  EXPECT_EQ(view(value.bstrVal), u"2024-05-31");
}

TEST_F(VariantTest, ComparesValues) {
  Ref<ICreateErrorInfo> object, other;
  ASSERT_EQ(CreateErrorInfo(object.out()), S_OK);
  ASSERT_EQ(CreateErrorInfo(other.out()), S_OK);
  const auto bytes = [](std::string_view text) {
    Variant result;
    result.parray = SafeArrayCreateVector(VT_UI1, 0, static_cast<uint32_t>(text.size()));
    result.vt = VT_ARRAY | VT_UI1;
    std::copy(text.begin(), text.end(), static_cast<char*>(result.parray->data));
    return result;
  };
  struct {
    Variant left, right;
    HRESULT expected;
  } const cases[] = {
      {int32_t{1}, int32_t{2}, 0},
      {kLargest, ofType(VT_UI8, -1), 0},
      {kLargest, 9.3e18, 0},
      {2.0, int32_t{2}, 1},
      {Variant(), Variant(), 1},
      {Variant::null(), Variant::null(), 3},
      {u"name", u"name", 1},
      {u"name", u"Name", 0},
      {u"\u00e4pfel", u"zebra", 0},
      {u"", Variant(BString()), 1},
      {u"soft\u00adhyphen", u"softhyphen", 2},  // an invisible character still makes a difference
      {object, query<IErrorInfo>(object), 1},
      {object, other, DISP_E_TYPEMISMATCH},
      {bytes("abc"), bytes("abc"), 1},
      {bytes("abc"), bytes("abd"), 0},
      {u"1", int32_t{1}, DISP_E_TYPEMISMATCH},
  };
  for (const auto& [left, right, expected] : cases)
    EXPECT_EQ(VarCmp(&left, &right, LOCALE_USER_DEFAULT, 0), expected)
        << testing::PrintToString(describe(left)) << " and " << testing::PrintToString(describe(right));
}

TEST(VariantSizeTest, LengthsBeyond32BitsAreRefused) {
  constexpr size_t kHuge = size_t{1} << 32;  // would become 0 if it were cut
  const std::u16string_view text(u"", kHuge);
  EXPECT_THROW(BString{text}, std::bad_alloc);
  BSTR copy = nullptr;
  EXPECT_EQ(answer(&copy, text), E_OUTOFMEMORY);
  EXPECT_THROW(makeArray(VT_UI1, kHuge), std::bad_alloc);
}

TEST(MembersTest, ASetterThatCannotCopyItsValueFails) {
  const Variant bytes = makeArray(VT_UI1, 3);
  Variant member;
  EXPECT_EQ(withFailingMemory([&] { return members::set(member, &bytes); }), S_OK);
  EXPECT_EQ(elementsOf<uint8_t>(member).size(), 3u);
}

}  // namespace
}  // namespace vorn

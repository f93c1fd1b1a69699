// Domains by class id: which values they accept, their rules and their persisted forms.
#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <vector>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/persistence.h>
#include <vorn/schema.h>
#include <vorn/tables.h>
#include <vorn/workspace.h>

#include "framework/cloning/cloning.h"
#include "framework/streams/stream.h"
#include "schema/foreign_workspace.h"
#include "schema/samples.h"
#include "support/failing_calls.h"
#include "support/forwarding.h"
#include "support/persisted.h"

namespace vorn {
namespace {

// Builds a range domain and returns it as the interface I. The field type is set before the bounds
// because a bound is checked and converted by the type in force when it is set.
template <class I = IRangeDomain>
Ref<I> range(vornFieldType type, const Variant& min, const Variant& max) {
  const auto domain = create<IRangeDomain>(CLSID_RangeDomain);
  EXPECT_EQ(query<IDomain>(domain)->put_FieldType(type), S_OK);
  EXPECT_EQ(domain->put_MinValue(&min), S_OK);
  EXPECT_EQ(domain->put_MaxValue(&max), S_OK);
  return query<I>(domain);
}

// Adds the codes before the field type, so put_FieldType has to check them and may cut or refuse
// them. Tests that need the other order pass an empty list and call AddCode afterwards.
Ref<ICodedValueDomain2> codes(vornFieldType type, std::initializer_list<std::pair<Variant, const char16_t*>> values) {
  const auto domain = create<ICodedValueDomain2>(CLSID_CodedValueDomain);
  for (const auto& [code, name] : values) EXPECT_EQ(domain->AddCode(&code, BString(name)), S_OK);
  EXPECT_EQ(query<IDomain>(domain)->put_FieldType(type), S_OK);
  return domain;
}

// The result of MemberOf. The last three are S_OK, S_FALSE and a failure.
enum Membership { Member, NotMember, NotConvertible, Failed };
// Reduces the flag and the result of MemberOf to one value, so that tables can list it. The flag
// starts as false and is looked at first, so a call counts as Member whenever it sets the flag.
template <class D>
Membership membership(const D& domain, const Variant& value) {
  VARIANT_BOOL member = VARIANT_FALSE;
  const HRESULT result = query<IDomain>(domain)->MemberOf(&value, &member);
  if (member) return Member;
  return result == S_OK ? NotMember : result == S_FALSE ? NotConvertible : Failed;
}

// "code=name" of every entry, in order.
std::u16string list(const Ref<ICodedValueDomain2>& domain) {
  std::u16string result;
  int32_t count = 0;
  EXPECT_EQ(domain->get_CodeCount(&count), S_OK);
  for (int32_t i = 0; i < count; ++i) {
    Variant code;
    BString name;
    EXPECT_EQ(domain->get_Value(i, code.out()), S_OK);
    EXPECT_EQ(domain->get_Name(i, name.out()), S_OK);
    // Converts in place with a fixed locale, so the decimal sign is the same on every machine. The
    // original type is lost here, which is why tests that care about it call get_Value themselves.
    EXPECT_EQ(VariantChangeTypeEx(&code, &code, 0x409, 0, VT_BSTR), S_OK);
    if (i) result += u' ';
    (result += view(code.bstrVal)) += u'=';
    result += name.view();
  }
  return result;
}

// Takes the getter as a parameter so that one helper serves both bounds. It reads dblVal without a
// conversion, so it suits only domains whose bounds are doubles or dates, which are stored alike.
double bound(HRESULT (IRangeDomain::*getter)(VARIANT*) noexcept, const Ref<IRangeDomain>& domain) {
  Variant value;
  EXPECT_EQ((domain.get()->*getter)(value.out()), S_OK);
  return value.dblVal;
}

// --- Ranges --------------------------------------------------------------------------------------------

TEST(RangeDomainTest, AcceptsValuesWithinItsBounds) {
  // Both bounds belong to the range, and null is always accepted. Text, an empty Variant and a
  // boolean make the call fail instead of giving "not a member". With the minimum above the
  // maximum, 10 to 1, even 5 is outside.
  const struct {
    // The type decides how numbers are compared. In a single field 0.1f passes for the maximum
    // 0.1, although as a double it is slightly larger. Big integers are compared exactly: 2^53 + 1
    // is above 2^53, while as doubles the two would be equal. A date-only field drops the time, so
    // 3.9 is day 3.
    vornFieldType type;
    // In dates before day 0 the fraction still counts forward from midnight: -100.25 is 6:00 on
    // day -100 and -50.75 is 18:00 on day -50. So -100.125, which is 3:00, is too early although
    // it is the larger number, and -50.875, which is 21:00, is too late.
    Variant min, max, value;
    // For a time-only field just the fraction matters. 45000.3 counts as 0.3 and lies between 0.25
    // and 0.5, while -1.75 counts as 0.75 and does not.
    Membership expected;
  } cases[] = {
      {vornFieldTypeInteger, 1, 10, 1, Member},
      {vornFieldTypeInteger, 1, 10, 10, Member},
      {vornFieldTypeInteger, 1, 10, 0, NotMember},
      {vornFieldTypeInteger, 1, 10, int64_t{11}, NotMember},
      {vornFieldTypeInteger, 1, 10, Variant::null(), Member},
      {vornFieldTypeInteger, 1, 10, u"5", Failed},
      {vornFieldTypeInteger, 1, 10, Variant(), Failed},
      {vornFieldTypeInteger, 1, 10, true, Failed},
      {vornFieldTypeDouble, 10, 1, 5.0, NotMember},
      {vornFieldTypeSingle, 0.0, 0.1, 0.1f, Member},
      {vornFieldTypeDateOnly, 3.5, 3.5, 3.9, Member},
      {vornFieldTypeBigInteger, 0, int64_t{1} << 53, (int64_t{1} << 53) + 1, NotMember},
      {vornFieldTypeBigInteger, 0, (int64_t{1} << 53) + 1, (int64_t{1} << 53) + 1, Member},
      {vornFieldTypeBigInteger, u"9007199254740993", u"9007199254740993", int64_t{9007199254740993}, Member},
      {vornFieldTypeDate, 0.25, 0.75, Variant::ofDate(-0.5), Member},
      {vornFieldTypeDate, -100.25, -50.75, Variant::ofDate(-100.5), Member},  // from 6:00 to 18:00
      {vornFieldTypeDate, -100.25, -50.75, Variant::ofDate(-100.125), NotMember},
      {vornFieldTypeDate, -100.25, -50.75, Variant::ofDate(-50.875), NotMember},
      {vornFieldTypeTimeOnly, 0.25, 0.5, Variant::ofDate(45000.3), Member},
      {vornFieldTypeTimeOnly, 0.25, 0.5, Variant::ofDate(-1.75), NotMember},
  };
  // The message prints dblVal whatever the type is, so the number is meaningful only for doubles
  // and dates.
  for (const auto& [type, min, max, value, expected] : cases)
    EXPECT_EQ(membership(range(type, min, max), value), expected) << type << " " << value.vt << " " << value.dblVal;
}

// A client sets the bounds one after the other, so the first may be beyond the old value of the second.
TEST(RangeDomainTest, TimesInTheWrongOrderAreExchangedOnceTheyAreRead) {
  // Bounds are fractions of a day, so 0.25 reads as 6 hours. Calling this is also what puts times
  // in the wrong order right, so the calls are part of the tested sequence.
  const auto hours = [](const Ref<IRangeDomain>& domain) {
    return std::pair(24 * bound(&IRangeDomain::get_MinValue, domain), 24 * bound(&IRangeDomain::get_MaxValue, domain));
  };
  const Variant six(6 / 24.0), nine(9 / 24.0), noon(0.5), evening(18 / 24.0);
  const auto domain = range(vornFieldTypeTimeOnly, evening, nine);
  EXPECT_EQ(hours(domain), std::pair(9.0, 18.0));
  // The exchange made by the read is permanent. Had the old order survived, 6:00 would have
  // replaced 18:00 and the range would end at 9:00.
  EXPECT_EQ(domain->put_MinValue(&six), S_OK);
  EXPECT_EQ(hours(domain), std::pair(6.0, 18.0));
  EXPECT_EQ(domain->put_MaxValue(&noon), S_OK);
  EXPECT_EQ(hours(domain), std::pair(6.0, 12.0));
  // Nothing is read between these two calls. If put_MinValue exchanged the bounds at once, the
  // range would become 12:00 to 18:00, and setting the maximum would leave 12:00 as the minimum.
  EXPECT_EQ(domain->put_MinValue(&evening), S_OK);
  EXPECT_EQ(domain->put_MaxValue(&evening), S_OK);
  EXPECT_EQ(hours(domain), std::pair(18.0, 18.0));

  // The change of type cuts the dates to 0.75 and 0.375, which is 18:00 and 9:00, and exchanges
  // them without waiting for a read. Otherwise the new minimum would replace 18:00 and leave 6:00
  // to 9:00.
  const auto typed = range(vornFieldTypeDate, 1.75, 2.375);
  EXPECT_EQ(query<IDomain>(typed)->put_FieldType(vornFieldTypeTimeOnly), S_OK);
  EXPECT_EQ(typed->put_MinValue(&six), S_OK);
  EXPECT_EQ(hours(typed), std::pair(6.0, 18.0));
}

TEST(RangeDomainTest, BoundsFollowTheFieldType) {
  const auto domain = range(vornFieldTypeDate, 1.75, 2.25);
  const auto common = query<IDomain>(domain);
  EXPECT_EQ(common->put_FieldType(vornFieldTypeString), E_INVALIDARG);
  // Without their days, 1.75 and 2.25 become 0.75 and 0.25, so the former maximum is now the
  // smaller one.
  EXPECT_EQ(common->put_FieldType(vornFieldTypeTimeOnly), S_OK);
  EXPECT_EQ(bound(&IRangeDomain::get_MinValue, domain), 0.25)
      << "the bounds are swapped when they are cut to times of day";
  EXPECT_EQ(bound(&IRangeDomain::get_MaxValue, domain), 0.75);
  const Variant text(u"soon");
  // A value that cannot be converted is reported with S_FALSE, and the bound keeps its old value.
  EXPECT_EQ(domain->put_MinValue(&text), S_FALSE);
  EXPECT_EQ(bound(&IRangeDomain::get_MinValue, domain), 0.25);

  const auto fresh = create<IRangeDomain>(CLSID_RangeDomain);
  // A domain without bounds leaves the caller's variable alone and still returns S_OK, so the
  // result alone does not tell whether there is a bound.
  Variant untouched(7);
  EXPECT_EQ(fresh->get_MinValue(&untouched), S_OK);
  EXPECT_EQ(untouched.lVal, 7);
  // S_FALSE means that there was nothing to clear.
  EXPECT_EQ(query<IDomainImpl>(fresh)->ClearValues(), S_FALSE);
  EXPECT_EQ(query<IDomainImpl>(domain)->ClearValues(), S_OK);
}

// --- Codes ---------------------------------------------------------------------------------------------

TEST(CodedValueDomainTest, AcceptsOnlyItsCodes) {
  // Null and the empty string count as members even of a domain without codes.
  const auto none = create<ICodedValueDomain2>(CLSID_CodedValueDomain);
  EXPECT_EQ(membership(none, Variant::null()), Member);
  EXPECT_EQ(membership(none, u""), Member);
  EXPECT_EQ(membership(none, 1), NotMember);
  EXPECT_EQ(membership(none, u"x"), NotMember);

  const auto numbers = codes(vornFieldTypeInteger, {{5, u"five"}, {7, u"seven"}});
  // The two codes differ only in case and must be kept apart, so "Hw" matches neither.
  const auto texts = codes(vornFieldTypeString, {{u"hw", u"highway"}, {u"HW", u"High Water"}});
  const auto reals = codes(vornFieldTypeDouble, {{0.1, u"tenth"}, {1e10, u"much"}});
  const auto shorts = codes(vornFieldTypeSmallInteger, {{int16_t{5}, u"five"}});
  const auto singles = codes(vornFieldTypeSingle, {{0.1f, u"tenth"}});
  // The code is the double 0.3 but the field holds floats, so the value 0.3f has to match although
  // the two numbers are not the same.
  const auto roundedByField = codes(vornFieldTypeSingle, {{0.3, u"three tenths"}});
  // 16777217 is 2^24 + 1, which a float cannot hold. Rounding the code to a float would make it
  // 16777216 and produce a false match.
  const auto wide = codes(vornFieldTypeDouble, {{16777217.0, u"not a float"}});
  // Near 45000 a float moves in steps of 1/256, about 0.0039. The code and 45000.5 are closer than
  // that, yet they must not match.
  const auto moments = codes(vornFieldTypeDate, {{Variant::ofDate(45000.503), u"just after noon"}});
  const auto days = codes(vornFieldTypeDateOnly, {{Variant::ofDate(45000), u"a day"}});
  // -0.5 and 0.5 are the same moment, noon of day 0, so both have to be found.
  const auto noon = codes(vornFieldTypeDate, {{Variant::ofDate(-0.5), u"noon of day 0"}});
  const auto spelled = codes(vornFieldTypeDouble, {}), times = codes(vornFieldTypeTimeOnly, {});
  // These codes are added as text after the field type is known. "1.50" has to match the number
  // 1.5, and "13:05" the time 785 / 1440, since 13 * 60 + 5 = 785.
  for (const auto& [domain, text] : {std::pair{spelled, u"1.50"}, std::pair{times, u"13:05"}}) {
    const Variant code(text);
    EXPECT_EQ(domain->AddCode(&code, BString(u"a code given as text")), S_OK);
  }
  const struct {
    // Refers to the domains above, which outlive the table.
    const Ref<ICodedValueDomain2>& domain;
    // A value is converted to the type of the codes but not rounded to fit: "5" and 5.0 match 5,
    // while 5.4 does not. What cannot be converted is kept apart from a plain mismatch: "five" is
    // no number, and 70000 exceeds the 32767 of a small integer. Reals match with a small
    // tolerance, so 0.3 - 0.2 finds 0.1 and 0.1001 does not.
    Variant value;
    Membership expected;
  } cases[] = {
      {numbers, 5, Member},
      {numbers, int16_t{7}, Member},
      {numbers, u"5", Member},
      {numbers, 5.0, Member},
      {numbers, 5.4, NotMember},
      {numbers, 6, NotMember},
      {numbers, u"five", NotConvertible},
      {noon, Variant::ofDate(-0.5), Member},
      {noon, Variant::ofDate(0.5), Member},
      {texts, u"hw", Member},
      {texts, u"Hw", NotMember},
      {reals, 0.3 - 0.2, Member},
      {reals, 0.1001, NotMember},
      {reals, std::numeric_limits<double>::quiet_NaN(), NotMember},
      {reals, std::numeric_limits<double>::infinity(), NotMember},
      {shorts, 5, Member},
      {shorts, 70000, NotConvertible},
      {singles, 0.1f, Member},
      {singles, 0.1, Member},
      {singles, 0.1000001, Member},
      {roundedByField, 0.3f, Member},
      {roundedByField, 0.31f, NotMember},
      {wide, 16777216.0f, NotMember},
      {moments, 45000.503, Member},
      {moments, 45000.5f, NotMember},
      {days, Variant::ofDate(45000.7), Member},
      {days, Variant::ofDate(45001), NotMember},
      {spelled, 1.5, Member},
      {spelled, 1.6, NotMember},
      {times, Variant::ofDate(785 / 1440.0), Member},
  };
  for (const auto& [domain, value, expected] : cases)
    EXPECT_EQ(membership(domain, value), expected) << value.vt << " " << value.dblVal;
}

TEST(CodedValueDomainTest, RejectsDuplicateAndMismatchedCodes) {
  const auto domain = codes(vornFieldTypeInteger, {{1, u"one"}, {2, u"two"}, {3, u"three"}});
  const auto common = query<IDomain>(domain);
  ASSERT_EQ(common->put_Name(BString(u"Landuse")), S_OK);
  const auto add = [&](const Variant& code) { return domain->AddCode(&code, BString(u"Farm")); };
  EXPECT_EQ(add(1), error::CodedValueExists);
  EXPECT_NE(takeErrorText().find(u"domain name: Landuse, code name: Farm"), std::u16string::npos);
  // All codes of a domain must have the same type, so a 16-bit 4 does not fit among 32-bit codes.
  EXPECT_EQ(add(int16_t{4}), error::CodeValueTypesDiffer);
  EXPECT_EQ(common->put_FieldType(vornFieldTypeString), error::CodeFieldTypeMismatch);
  EXPECT_EQ(common->put_FieldType(vornFieldTypeBlob), E_INVALIDARG);
  EXPECT_EQ(common->put_FieldType(vornFieldTypeTimeOnly), error::CodedValueExists) << "all codes would be midnight";
  // None of the refused codes and field types may leave a trace.
  EXPECT_EQ(list(domain), u"1=one 2=two 3=three");

  const Variant two(2), gone(9);
  EXPECT_EQ(domain->DeleteCode(&gone), S_FALSE);
  EXPECT_EQ(domain->DeleteCode(&two), S_OK);
  // The code 3 moves from position 2 to 1. The lookups that follow show that it is still found and
  // that 2 no longer is.
  EXPECT_EQ(list(domain), u"1=one 3=three");
  EXPECT_EQ(membership(domain, 2), NotMember);
  EXPECT_EQ(membership(domain, 3), Member);
  EXPECT_EQ(add(2), S_OK);
  // Three entries again, so the last valid index is 2.
  EXPECT_EQ(domain->get_Name(3, BString().out()), E_INVALIDARG);

  const auto empty = create<ICodedValueDomain2>(CLSID_CodedValueDomain);
  const Variant yes(true);
  // A boolean is refused even when there are no other codes to compare its type with.
  EXPECT_EQ(empty->AddCode(&yes, nullptr), error::CodeValueTypeMismatch);
  vornFieldType type{};
  // A domain whose field type was never set fails here instead of returning a default.
  EXPECT_EQ(query<IDomain>(empty)->get_FieldType(&type), E_UNEXPECTED);
}

TEST(CodedValueDomainTest, CodesAreDeletedInAnyOrder) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(5);
  const auto domain = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  std::vector<int32_t> expected;
  // Runs until all 300 codes have been added and deleted again. While codes remain to be added,
  // about two rounds in three add one; after that each round deletes one. A round that would
  // delete from an empty list does nothing.
  for (int32_t next = 0; next < 300 || !expected.empty();) {
    if (next < 300 && random() % 3) {
      const Variant code(next);
      ASSERT_EQ(domain->AddCode(&code, BString(u"")), S_OK);
      expected.push_back(next++);
    } else if (!expected.empty()) {
      const auto deleted = expected.begin() + static_cast<ptrdiff_t>(random() % expected.size());
      // Copies the number before erase invalidates the iterator.
      const Variant code(*deleted);
      ASSERT_EQ(domain->DeleteCode(&code), S_OK);
      expected.erase(deleted);
    }
    int32_t count = 0;
    ASSERT_EQ(domain->get_CodeCount(&count), S_OK);
    ASSERT_EQ(count, std::ssize(expected));
    // Compares the whole list after each step, so an error in the order shows at the deletion that
    // caused it and not only at the end.
    for (int32_t i = 0; i < count; ++i) {
      Variant code;
      ASSERT_EQ(domain->get_Value(i, code.out()), S_OK);
      ASSERT_EQ(code.lVal, expected[i]);
    }
  }
}

TEST(CodedValueDomainTest, ADateOnlyFieldTypeCutsCodesToDays) {
  const auto domain = codes(vornFieldTypeDouble, {{1.5, u"a"}, {2.5, u"b"}});
  // This changes the stored codes and not just the way they are compared: 1.5 and 2.5 become 1 and
  // 2. Values are cut in the same way, so 1.9 matches 1.
  EXPECT_EQ(query<IDomain>(domain)->put_FieldType(vornFieldTypeDateOnly), S_OK);
  EXPECT_EQ(list(domain), u"1=a 2=b");
  EXPECT_EQ(membership(domain, 1.9), Member);
}

TEST(CodedValueDomainTest, SortsByNameAndByCode) {
  const auto domain = codes(vornFieldTypeInteger, {{3, u"b"}, {1, u"B"}, {2, u"a"}});
  // Names are ordered by character code, so the capital B comes before the small a. The argument
  // asks for descending order, as the sort by value below shows.
  EXPECT_EQ(domain->SortByName(VARIANT_FALSE), S_OK);
  EXPECT_EQ(list(domain), u"1=B 2=a 3=b");
  EXPECT_EQ(domain->SortByValue(VARIANT_TRUE), S_OK);
  EXPECT_EQ(list(domain), u"3=b 2=a 1=B");
  // Sorting moves the entries, so a lookup has to work with the new positions.
  EXPECT_EQ(membership(domain, 2), Member);
  // NaN is neither less than, greater than nor equal to any number, itself included. It must not
  // upset the lookup of other codes, and as a code it still has to be found.
  constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
  const auto odd = codes(vornFieldTypeDouble, {{kNaN, u"z"}, {2.0, u"b"}, {1.0, u"a"}});
  EXPECT_EQ(odd->SortByName(VARIANT_FALSE), S_OK);
  EXPECT_EQ(membership(odd, 2.0), Member);
  EXPECT_EQ(membership(odd, kNaN), Member);
  const auto texts = codes(vornFieldTypeString, {{u"b", u""}, {u"B", u""}, {u"a", u""}});
  EXPECT_EQ(texts->SortByValue(VARIANT_FALSE), S_OK);
  // Only the first entry is checked, which leaves the order of "b" and "B" open.
  EXPECT_EQ(list(texts).substr(0, 2), u"a=");
}

TEST(CodedValueDomainTest, ComparesCodesAndNamesExactly) {
  constexpr vornFieldType kNoType{-1};
  // Compares in both directions because each object runs its own comparison, and the answer must
  // not depend on which one is asked.
  const auto expectEqual = [](const auto& a, const auto& b, bool expected) {
    EXPECT_EQ(equal(a.get(), b.get()), expected);
    EXPECT_EQ(equal(b.get(), a.get()), expected);
  };
  // The order of the entries does not count, but the case of the names and the type of the codes
  // do.
  expectEqual(codes(kNoType, {{1, u"a"}, {2, u"b"}}), codes(kNoType, {{2, u"b"}, {1, u"a"}}), true);
  expectEqual(codes(kNoType, {{1, u"a"}}), codes(kNoType, {{1, u"A"}}), false);
  expectEqual(codes(kNoType, {{1, u"a"}}), codes(kNoType, {{u"1", u"a"}}), false);
  // Both codes on the right are within the tolerance that membership allows around 1.0f. A
  // comparison with that tolerance could match both to the first code on the left and never notice
  // that 5.0f has no partner.
  expectEqual(codes(vornFieldTypeSingle, {{1.0f, u"a"}, {5.0f, u"a"}}),
              codes(vornFieldTypeSingle, {{1.0f, u"a"}, {1.0000001f, u"a"}}), false);
}

TEST(CodedValueDomainTest, CodesMayHaveAnotherTypeThanTheField) {
  struct Case {
    vornFieldType type;
    // code is what the caller adds, and inField is what has to come back after saving and loading.
    Variant code, inField;
  };
  const Case cases[] = {{vornFieldTypeDouble, 5, 5.0},
                        {vornFieldTypeDouble, 0.1f, double{0.1f}},
                        {vornFieldTypeSingle, 0.1, 0.1f},
                        {vornFieldTypeSmallInteger, 5, int16_t{5}},
                        {vornFieldTypeBigInteger, 5, int64_t{5}},
                        {vornFieldTypeDate, 45000.5, Variant::ofDate(45000.5)},
                        {vornFieldTypeDateOnly, 45000, Variant::ofDate(45000)},
                        {vornFieldTypeTimeOnly, 0.5, Variant::ofDate(0.5)},
                        {vornFieldTypeInteger, u"5", 5},
                        {vornFieldTypeString, 5, u"5"},
                        {vornFieldTypeString, Variant::ofDate(45000), u"2023-03-15"}};
  for (const auto& [type, code, inField] : cases) {
    SCOPED_TRACE(type);
    // The first domain gets its field type while it is empty and then takes the code unconverted.
    // The second one starts with the converted code and serves as the model.
    const auto given = codes(type, {}), expected = codes(type, {{inField, u"a"}});
    EXPECT_EQ(given->AddCode(&code, BString(u"a")), S_OK);
    for (const auto& domain : {throughXml(given.get()), throughJson(given.get())}) {
      const auto read = query<ICodedValueDomain2>(domain);
      EXPECT_EQ(list(read), list(expected));
      Variant value;
      EXPECT_EQ(read->get_Value(0, value.out()), S_OK);
      // The listed texts can agree while the types differ, so the type is checked separately.
      EXPECT_EQ(value.vt, inField.vt);
      // The original still holds the code in its own type, yet both compare as equal, because with
      // a field type the codes are compared as the field would hold them. Without one, 1 and "1"
      // differ, as the test before this one shows.
      EXPECT_TRUE(equal(domain.get(), given.get()));
      EXPECT_TRUE(equal(given.get(), domain.get()));
    }
  }
}

TEST(CodedValueDomainTest, XmlWithAnotherObjectInPlaceOfTheCodesFails) {
  std::string xml = savedXml(codes(vornFieldTypeInteger, {}).get());
  const std::string type = "ArrayOfCodedValue";
  // The XML stays well-formed and now names another class in place of the list of codes. If the
  // type name were missing, replace would throw, so the test cannot pass without having changed
  // anything.
  xml.replace(xml.find(type), type.size(), "Field");
  Ref<IUnknown> loaded;
  EXPECT_EQ(loadXml(xml, nullptr, loaded), E_NOINTERFACE) << xml;
}

// --- What both kinds share -------------------------------------------------------------------------------

TEST(DomainTest, ANewDomainHasNoWorkspace) {
  for (const Guid& kind : {CLSID_RangeDomain, CLSID_CodedValueDomain}) {
    const auto domain = create<IDomain>(kind);
    int32_t id = 0;
    vornMergePolicy merge{};
    EXPECT_EQ(domain->get_DomainID(&id), S_OK);
    EXPECT_EQ(domain->get_MergePolicy(&merge), S_OK);
    // -1 marks a domain that is not stored in a workspace. This is also why a shared lock succeeds
    // below and an exclusive one does not.
    EXPECT_EQ(id, -1);
    EXPECT_EQ(merge, vornMPTDefaultValue);
    EXPECT_EQ(query<IPersistStream>(domain)->IsDirty(), S_FALSE);
    Ref<IWorkspace> workspace;
    EXPECT_EQ(query<IDomainImpl>(domain)->get_Workspace(workspace.out()), S_FALSE);
    EXPECT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornSharedSchemaLock), S_OK);
    EXPECT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornExclusiveSchemaLock), error::DomainNotStored);
  }
}

TEST(DomainTest, AnExclusiveLockIsRefusedForAnotherUsersDomain) {
  const auto workspace = make<ForeignWorkspace, IWorkspace>();
  const auto domain = create<IDomain>(CLSID_RangeDomain);
  ASSERT_EQ(query<IDomainImpl>(domain)->putref_Workspace(workspace.get()), S_OK);
  ASSERT_EQ(domain->put_Owner(BString(u"bob")), S_OK);
  EXPECT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornExclusiveSchemaLock), error::DomainNotOwned);
  // With this owner the check of ownership passes. The call gets one step further and fails there
  // with a different error.
  ASSERT_EQ(domain->put_Owner(BString(u"ANN")), S_OK);
  EXPECT_EQ(query<ISchemaLock>(domain)->ChangeSchemaLock(vornExclusiveSchemaLock), E_NOTIMPL)
      << "the workspace lists no tables";
}

// A host's own domain class. It aggregates one of ours, which is then reachable only through its interfaces.
class HostDomain final : public Implements<HostDomain, Extends<Aggregating>> {
 public:
  static constexpr ClassInfo about{.name = u"HostDomain"};
  explicit HostDomain(const Guid& kind) : Implements(kind) {}
};

TEST(DomainTest, CopiesToAndComparesWithAHostsDomain) {
  for (const auto& [domain, kind, otherKind] : {std::tuple{sample::codes(), CLSID_CodedValueDomain, CLSID_RangeDomain},
                                                {sample::range(), CLSID_RangeDomain, CLSID_CodedValueDomain}}) {
    const auto source = query<IDomainImpl>(domain);
    // The host is created as IUnknown, and the domain interfaces are then reached through a query,
    // as a client of a foreign class would do it.
    const auto host = query<IDomain>(make<HostDomain, IUnknown>(kind));
    VARIANT_BOOL same = VARIANT_FALSE;
    ASSERT_EQ(source->CopyTo(host.get()), S_OK);
    // Copying a domain to itself is recognized and reported with S_FALSE.
    EXPECT_EQ(query<IDomainImpl>(host)->CopyTo(host.get()), S_FALSE);
    EXPECT_EQ(source->IsEqual(host.get(), &same), S_OK);
    EXPECT_EQ(same, VARIANT_TRUE);
    // Empties only the host's domain, so the comparison now has to find a difference in the
    // values.
    ASSERT_EQ(query<IDomainImpl>(host)->ClearValues(), S_OK);
    EXPECT_EQ(source->IsEqual(host.get(), &same), S_FALSE);

    const auto other = create<IDomain>(otherKind);
    EXPECT_EQ(source->CopyTo(other.get()), E_NOINTERFACE);
    EXPECT_EQ(source->IsEqual(other.get(), &same), S_FALSE) << "the policies differ, and are compared first";
    // Two new domains agree in everything both kinds share, so the comparison goes on to the
    // values and fails because the other object lacks the interface for them.
    EXPECT_EQ(create<IDomainImpl>(kind)->IsEqual(other.get(), &same), E_NOINTERFACE);
  }
}

TEST(DomainTest, CopyingADomainWithoutFieldTypeKeepsTheTargetsType) {
  for (const Guid& kind : {CLSID_RangeDomain, CLSID_CodedValueDomain}) {
    const auto target = create<IDomain>(kind);
    ASSERT_EQ(target->put_FieldType(vornFieldTypeDouble), S_OK);
    // The source has no field type. Copying that as well would take the type Double away from the
    // target.
    ASSERT_EQ(create<IDomainImpl>(kind)->CopyTo(target.get()), S_OK);
    vornFieldType type{};
    EXPECT_EQ(target->get_FieldType(&type), S_OK);
    EXPECT_EQ(type, vornFieldTypeDouble);
  }
}

// The fields of a workspace share its domains.
TEST(DomainTest, ACopyThatRunsOutOfMemoryChangesNothing) {
  const auto source = query<IDomain>(codes(vornFieldTypeString, {{u"c", u"C"}, {u"d", u"D"}, {u"e", u"E"}}));
  const auto target = query<IDomain>(codes(vornFieldTypeInteger, {{1, u"one"}, {2, u"two"}}));
  ASSERT_EQ(source->put_Name(BString(u"The letters of the alphabet")), S_OK);
  ASSERT_EQ(source->put_Description(BString(u"Only some of them")), S_OK);
  const auto before = cloneOf(target);
  HRESULT result = E_OUTOFMEMORY;
  // Allows one more allocation in each round, so that the copy fails at each point where it needs
  // memory. The comparison at the start of a round checks what the failed copy before it left
  // behind. It runs before the limit is set, so it may allocate freely.
  for (int32_t allowed = 0; result == E_OUTOFMEMORY; ++allowed) {
    VARIANT_BOOL same = VARIANT_FALSE;
    EXPECT_EQ(query<IDomainImpl>(target)->IsEqual(before.get(), &same), S_OK) << allowed;
    const FailingCalls memory(Resource::Memory, allowed);
    result = query<IDomainImpl>(source)->CopyTo(target.get());
  }
  // The loop also ends with any other error, so success has to be checked here.
  EXPECT_EQ(result, S_OK);
  EXPECT_EQ(list(query<ICodedValueDomain2>(target)), list(query<ICodedValueDomain2>(source)));
}

// One domain for each value type, with every persisted property set.
std::vector<Ref<IDomain>> fullDomains() {
  const Variant noon = Variant::ofDate(45000.5), later = Variant::ofDate(45100.25);
  constexpr vornFieldType kNoType{-1};  // the field type of a new domain
  // The values are chosen to be hard to write: 1.0 / 3 needs all its digits, 2^60 is beyond the
  // range in which a double holds every integer, 5.0 must not turn into an integer, and some texts
  // have outer spaces, quotes or markup characters.
  std::vector<Ref<IDomain>> domains = {
      range<IDomain>(vornFieldTypeSmallInteger, -5, 100000),  // wider than its field
      range<IDomain>(vornFieldTypeInteger, 0.5, 20),
      range<IDomain>(vornFieldTypeSingle, 0.1, 0.7),
      range<IDomain>(vornFieldTypeDouble, -1e300, 1.0 / 3),
      range<IDomain>(vornFieldTypeBigInteger, 0, 1e15),
      range<IDomain>(vornFieldTypeDate, noon, later),
      range<IDomain>(vornFieldTypeDateOnly, noon, later),
      range<IDomain>(vornFieldTypeTimeOnly, later, noon),
      query<IDomain>(codes(vornFieldTypeSmallInteger, {{int16_t{1}, u"one"}, {int16_t{2}, u""}})),
      query<IDomain>(codes(vornFieldTypeInteger, {{7, u"x"}})),
      query<IDomain>(codes(vornFieldTypeBigInteger, {{int64_t{1} << 60, u"x"}, {int64_t{3}, u"y"}})),
      query<IDomain>(codes(vornFieldTypeSingle, {{0.1f, u"x"}})),
      query<IDomain>(codes(vornFieldTypeDouble, {{0.1, u"x"}, {1.0 / 3, u"y"}})),
      query<IDomain>(codes(vornFieldTypeDouble, {{5.0, u"no fraction"}})),
      query<IDomain>(codes(vornFieldTypeDate, {{noon, u"noon"}, {later, u"later"}})),
      query<IDomain>(codes(vornFieldTypeTimeOnly, {{noon, u"noon"}})),
      query<IDomain>(codes(vornFieldTypeString, {{u" a<b & ü ", u"\"quoted\""}, {u"A", u"Ähre"}})),
      query<IDomain>(codes(vornFieldTypeString, {})),
      range<IDomain>(kNoType, 1, 10),
      query<IDomain>(codes(kNoType, {{5, u"five"}})),
  };
  for (const auto& domain : domains) {
    EXPECT_EQ(domain->put_Name(BString(u"Größe")), S_OK);
    EXPECT_EQ(domain->put_Description(BString(u"What <it> is")), S_OK);
    EXPECT_EQ(domain->put_Owner(BString(u"me")), S_OK);
    // Differs from the -1 of a new domain, so a form that loses the id is noticed.
    EXPECT_EQ(domain->put_DomainID(12), S_OK);
    EXPECT_EQ(domain->put_MergePolicy(vornMPTAreaWeighted), S_OK);
    EXPECT_EQ(domain->put_SplitPolicy(vornSPTGeometryRatio), S_OK);
  }
  return domains;
}

std::string describe(const Ref<IDomain>& domain) {
  vornFieldType type{};
  // The result is ignored because the getter fails for a domain without a field type, and
  // fullDomains contains such domains.
  static_cast<void>(domain->get_FieldType(&type));
  return (query<IRangeDomain>(domain) ? "range, type " : "codes, type ") + std::to_string(type);
}

TEST(DomainTest, EveryFormReadsBackEqual) {
  for (const auto& domain : fullDomains()) {
    SCOPED_TRACE(describe(domain));
    const auto clone = cloneOf(domain), loaded = query<IDomain>(throughStream(domain.get()));
    // The four copies are held as IUnknown so that one loop can compare them all.
    for (const auto& copy :
         {Ref<IUnknown>(clone), Ref<IUnknown>(loaded), throughXml(domain.get()), throughJson(domain.get())}) {
      ASSERT_TRUE(copy);
      EXPECT_TRUE(equal(domain.get(), copy.get()));
    }
    // The clone was equal to its source above although the ids are -1 and 12, so the id is not
    // part of the comparison. The merge policy is, as the last check shows.
    EXPECT_EQ(ask(*clone, &IDomain::get_DomainID), -1) << "a copy isn't stored";
    EXPECT_EQ(ask(*loaded, &IDomain::get_DomainID), 12);
    EXPECT_EQ(loaded->put_MergePolicy(vornMPTSumValues), S_OK);
    EXPECT_FALSE(equal(domain.get(), loaded.get()));
  }
}

TEST(DomainTest, AFieldPersistsItsDomain) {
  for (const auto& domain : fullDomains()) {
    SCOPED_TRACE(describe(domain));
    const auto field = create<IFieldEdit>(CLSID_Field);
    ASSERT_EQ(field->putref_Domain(domain.get()), S_OK);
    for (const auto& copy : {throughStream(field.get()), throughXml(field.get()), throughJson(field.get())}) {
      ASSERT_TRUE(copy);
      // The domain is read back from the copied field, so this fails both when the field drops its
      // domain and when it changes it.
      EXPECT_TRUE(equal(domain.get(), ask(*query<IField>(copy), &IField::get_Domain).get()));
    }
  }
}

TEST(DomainTest, DamagedFormsFail) {
  for (const auto& domain : fullDomains()) {
    SCOPED_TRACE(describe(domain));
    expectDamageIsSurvived(domain.get());
  }
  const auto load = [](const char16_t* json) {
    return loadJson(json, nullptr, create<IDomain>(CLSID_CodedValueDomain).get());
  };
  // The list of codes is required, and so is the code of each entry.
  EXPECT_EQ(load(uR"({"domainName": "x"})"), error::MissingJsonParameter);
  EXPECT_EQ(load(uR"({"codedValues": [{"name": "x"}]})"), error::MissingJsonParameter);
  // The name of a field type must have the exact case, while a merge policy is accepted in lower
  // case.
  EXPECT_EQ(load(uR"({"fieldType": "vornfieldtypeinteger", "codedValues": []})"), error::InvalidRestParameter);
  EXPECT_EQ(load(uR"({"mergePolicy": "vornmptsumvalues", "codedValues": []})"), S_OK);
  // The code "x" is no integer, so the entry contradicts the field type given in the same object.
  EXPECT_EQ(load(uR"({"fieldType": "vornFieldTypeInteger", "codedValues": [{"name": "a", "code": "x"}]})"),
            error::CodeValueTypesDiffer);
}

// --- Subtypes ----------------------------------------------------------------------------------------------

TEST(SubtypeEnumTest, ReturnsPairsInOrder) {
  const auto list = create<IEnumSubtype>(CLSID_SubtypeEnumImpl);
  int32_t code = 1;
  BString name(u"x");
  // At the end the code is set to 0, so the caller does not keep the 1 from before.
  EXPECT_EQ(list->Next(&code, name.out()), S_FALSE);
  EXPECT_EQ(code, 0);
  const auto filler = query<IEnumSubtypeImpl>(list);
  EXPECT_EQ(filler->Add(3, BString(u"Paved")), S_OK);
  // The same code may be added twice, and a missing name is read back as an empty one.
  EXPECT_EQ(filler->Add(3, nullptr), S_OK);
  // The failed call must not consume a pair: the first round below still begins with "Paved".
  EXPECT_EQ(list->Next(&code, nullptr), E_POINTER);
  // The second round shows that Reset leads back to the first pair.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(list->Next(&code, name.out()), S_OK);
    EXPECT_EQ(name.str(), u"Paved");
    EXPECT_EQ(list->Next(&code, name.out()), S_OK);
    EXPECT_EQ(code, 3);
    EXPECT_TRUE(name.empty());
    EXPECT_EQ(list->Next(&code, name.out()), S_FALSE);
    EXPECT_EQ(list->Reset(), S_OK);
  }
}

}  // namespace
}  // namespace vorn

// The forms and comparisons of RelationshipRule. The round trips are tested with those of all other classes.
#include <gmock/gmock.h>

#include <regex>

#include <vorn/class_ids.h>
#include <vorn/relationship_rule.h>

#include "platform/answer.h"
#include "support/class_samples.h"
#include "support/persisted.h"

namespace vorn {
namespace {

using I = IRelationshipRule;

// The sample numbers its members from 1 to 10, in the order in which they are persisted.
Ref<I> sampleRule() { return query<I>(sampleOf(CLSID_RelationshipRule)); }

// Lists, as "name=number", the elements whose whole content is an integer, in the order of the
// document. Elements with other content, such as the help string, are skipped.
std::string numbersIn(const std::string& xml) {
  const std::regex element(R"(<(\w+)[^>]*>(-?\d+)<)");
  std::string found;
  // A default iterator marks the end of the matches.
  for (std::sregex_iterator each(xml.begin(), xml.end(), element), end; each != end; ++each)
    found += each->format("$1=$2 ");
  return found;
}

TEST(RelationshipRuleTest, TheStreamHoldsTheVersionTheHelpStringAndTenNumbers) {
  const auto stream = saved(sampleRule().get());
  int16_t version = 0;
  std::u16string help;
  check(read(stream.get(), version));
  check(read(stream.get(), help));
  EXPECT_EQ(version, 1);
  EXPECT_TRUE(help == u"Größe <&>");
  int32_t number = 0;
  // The sample's members hold 1 to 10 in the order of storage, so two members in the wrong order
  // would show here.
  for (int32_t expected = 1; expected <= 10; ++expected) {
    check(read(stream.get(), number));
    EXPECT_EQ(number, expected);
  }
  // An eleventh read fails, so nothing follows the numbers.
  EXPECT_TRUE(failed(read(stream.get(), number)));
  // S_FALSE means that the object has no unsaved change.
  EXPECT_EQ(query<IPersistStream>(sampleRule())->IsDirty(), S_FALSE);
  expectEveryFormReadsBack(sampleRule().get());
  expectDamageIsSurvived(sampleRule().get());
}

TEST(RelationshipRuleTest, XmlOmitsTheOptionalNumbersThatAreNotSet) {
  EXPECT_EQ(numbersIn(savedXml(sampleRule().get())),
            "RuleID=1 Category=2 DestinationClassID=3 DestinationSubtypeCode=4 OriginClassID=5 OriginSubtypeCode=6 "
            "DestinationMinimumCardinality=7 DestinationMaximumCardinality=8 OriginMinimumCardinality=9 "
            "OriginMaximumCardinality=10 ");
  const auto rule = create<I>(CLSID_RelationshipRule);
  EXPECT_EQ(ask(*rule, &IRule::get_Type), 5);
  check(rule->put_OriginMaximumCardinality(5));
  // The ids and subtype codes are written even while they are -1. The category and the
  // cardinalities appear only once they are set, here one of them.
  EXPECT_EQ(numbersIn(savedXml(rule.get())),
            "RuleID=-1 DestinationClassID=-1 DestinationSubtypeCode=-1 OriginClassID=-1 OriginSubtypeCode=-1 "
            "OriginMaximumCardinality=5 ");
}

TEST(RelationshipRuleTest, XmlWithoutARequiredNumberFails) {
  const std::pair<std::string, HRESULT> cases[] = {
      {"RuleID", E_FAIL},        {"DestinationClassID", E_FAIL}, {"DestinationSubtypeCode", E_FAIL},
      {"OriginClassID", E_FAIL}, {"OriginSubtypeCode", E_FAIL},  {"Category", S_OK},
      {"HelpString", S_OK}};
  for (const auto& [name, result] : cases) {
    Ref<IUnknown> loaded;
    // Renames the element in its opening and closing tags, so the XML stays well formed and the
    // reader finds no element of the expected name. The category and the help string may be
    // missing, the ids and subtype codes may not.
    const std::string xml = std::regex_replace(savedXml(sampleRule().get()), std::regex(name), "Other");
    EXPECT_EQ(loadXml(xml, nullptr, loaded), result) << name;
  }
}

TEST(RelationshipRuleTest, ClonesAreEqualUntilANumberDiffers) {
  const auto original = query<IClone>(sampleRule());
  const auto isEqual = [&](IUnknown* other) {
    // Starts as true, so a call that left it untouched could not pass for a difference.
    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(original->IsEqual(query<IClone>(other).get(), &equal), S_OK);
    return equal != VARIANT_FALSE;
  };
  const auto copy = query<I>(ask(*original, &IClone::Clone));
  EXPECT_EQ(savedXml(copy.get()), savedXml(original.get()));
  // The help string is compared without regard to case, so the capital Ö still counts as equal.
  // The spelling with SS does not, since ß is not expanded.
  check(copy->put_HelpString(BString(u"GRÖßE <&>")));
  EXPECT_TRUE(isEqual(copy.get()));
  check(copy->put_HelpString(BString(u"GRÖSSE <&>")));
  EXPECT_FALSE(isEqual(copy.get()));
  // Takes back the changed text, so the number set next is the only difference.
  check(query<IClone>(copy)->Assign(original.get()));
  check(copy->put_DestinationMinimumCardinality(0));
  EXPECT_FALSE(isEqual(copy.get()));

  // Comparing with an object of another class succeeds and says "not equal", while assigning from
  // one is an error.
  const auto field = create<IClone>(CLSID_Field);
  EXPECT_FALSE(isEqual(field.get()));
  EXPECT_EQ(original->Assign(field.get()), E_INVALIDARG);
  EXPECT_EQ(original->Assign(nullptr), E_POINTER);
}

}  // namespace
}  // namespace vorn

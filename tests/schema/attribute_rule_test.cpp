// Attribute rules by class id: what they hold, and how they judge rows.
#include <gtest/gtest.h>

#include "interfaces/class_ids.h"
#include "interfaces/ref.h"
#include "interfaces/validation.h"

namespace vorn {
namespace {

TEST(AttributeRuleTest, ANewRuleIsAboutNothing) {
  const auto rule = create<IAttributeRuleImpl>(CLSID_AttributeRule);
  ASSERT_TRUE(rule);
  for (const auto getter : {&IRule::get_Category, &IRule::get_ID}) {
    int32_t value = 0;
    EXPECT_EQ((rule.get()->*getter)(&value), S_OK);
    EXPECT_EQ(value, -1);
  }
  int32_t type = 0;
  EXPECT_EQ(rule->get_Type(&type), S_OK);
  EXPECT_EQ(type, 1);
  VARIANT_BOOL valid = VARIANT_FALSE;
  EXPECT_EQ(rule->Validate(nullptr, nullptr, &valid), E_INVALIDARG);
  EXPECT_EQ(valid, VARIANT_TRUE);
  EXPECT_EQ(rule->Validate(nullptr, nullptr, nullptr), E_POINTER);
  EXPECT_EQ(query<IRule>(rule), query<IAttributeRule>(rule));
}

}  // namespace
}  // namespace vorn

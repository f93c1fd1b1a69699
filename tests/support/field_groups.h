/*
 * Creates a field group and adds the fields in the order given. A step that fails is reported as a
 * test failure, but the group is returned all the same.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include <vorn/contingent_values.h>

namespace vorn {

inline Ref<IFieldGroupEdit> newFieldGroup(const char16_t* name, const std::vector<std::u16string>& fields) {
  auto group = create<IFieldGroupEdit>(CLSID_FieldGroup);
  EXPECT_EQ(group->put_Name(BString(name)), S_OK);
  for (const auto& field : fields) EXPECT_EQ(group->AddField(BString(field)), S_OK);
  return group;
}

}  // namespace vorn

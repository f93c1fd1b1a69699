#include "platform/system/escape_key.h"

#include <gtest/gtest.h>

namespace vorn {

TEST(EscapeKeyTest, IsPressedOnlyWhenTheHostHookReportsIt) {
  EXPECT_FALSE(takeEscapeKey());
  const EscapeKeyHook before = setEscapeKeyHook([]() noexcept { return true; });
  EXPECT_TRUE(takeEscapeKey());
  setEscapeKeyHook(before);
  EXPECT_FALSE(takeEscapeKey());
}

}  // namespace vorn

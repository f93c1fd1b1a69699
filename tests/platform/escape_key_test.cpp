#include "platform/system/escape_key.h"

#include <gtest/gtest.h>

namespace vorn {

TEST(EscapeKeyTest, IsPressedOnlyWhenTheHostHookReportsIt) {
  EXPECT_FALSE(takeEscapeKey());
  const EscapeKeyHook before = SetEscapeKeyHook([]() noexcept { return true; });
  EXPECT_TRUE(takeEscapeKey());
  SetEscapeKeyHook(before);
  EXPECT_FALSE(takeEscapeKey());
}

}  // namespace vorn

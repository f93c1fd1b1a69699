#include "platform/system/locale.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/failure.h"
#include "support/failing_calls.h"

namespace vorn {
namespace {

// ICU does not report every allocation that fails.
TEST(LocaleTest, AFailedAllocationGivesNoWrongResult) {
  const Locale& english = Locale::of(LOCALE_ENGLISH_US);
  const struct {
    const char* what;
    bool (*isRight)(const Locale&);
  } cases[] = {
      {"sorting", [](const Locale& locale) { return locale.compare(u"\u00e9t\u00e9", u"f") < 0; }},
      {"ignoring case", [](const Locale& locale) { return locale.compare(u"a", u"A", true) == 0; }},
  };
  for (const auto& [what, isRight] : cases) {
    EXPECT_TRUE(isRight(english)) << what;  // also loads ICU's data, which must not fail
    bool hasFailed = true;
    int32_t allowed = 0;
    for (; hasFailed; ++allowed)
      std::thread([&] {
        HRESULT result = S_OK;
        {
          const FailingCalls failing(Resource::TextMemory, allowed, 1);
          result = guard([&] { return isRight(english) ? S_OK : E_UNEXPECTED; });
          hasFailed = failing.refused();
        }
        EXPECT_TRUE(result == S_OK || result == E_OUTOFMEMORY) << what << ": " << std::hex << result;
        EXPECT_TRUE(isRight(english)) << what << " after allocation " << allowed << " failed";
      }).join();
    EXPECT_GT(allowed, 1) << what << " used no memory";
  }
}

}  // namespace
}  // namespace vorn

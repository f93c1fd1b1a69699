// Runs the suite. After every test as many objects live as before it, or the test fails: that finds
// leaks on every path, the failing ones too.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include <vorn/class_ids.h>
#include <vorn/exports.h>

#include "platform/class_table.h"

namespace {

class NothingLeaks : public testing::EmptyTestEventListener {
  static int32_t liveObjects() {
    static_cast<void>(vorn::SetErrorInfo(0, nullptr));
    static_cast<void>(vorn::DllCanUnloadNow());  // lets idle singletons go
    return vorn::countLiveObjects() + vorn::ModuleLockCount;
  }
  // The sum above would hide an object that one library counts in and another out.
  static bool unloadsExactlyWhenUnused() {
    const bool whenUnused = vorn::DllCanUnloadNow() == vorn::S_OK;
    const auto object = vorn::create<vorn::IUnknown>(vorn::CLSID_DuzIzidudodELS);
    return whenUnused && vorn::DllCanUnloadNow() == vorn::S_FALSE;
  }
  void OnTestStart(const testing::TestInfo&) override { before_ = liveObjects(); }
  void OnTestEnd(const testing::TestInfo&) override {
    EXPECT_EQ(liveObjects(), before_) << "objects left behind";
    const bool isSound = unloadsExactlyWhenUnused();
    EXPECT_TRUE(isSound || !wasSound_) << "the library's own count has moved";
    wasSound_ = isSound;
  }
  bool wasSound_ = true;  // only the test that is to blame fails
  int32_t before_ = 0;
};

}  // namespace

int main(int count, char** arguments) {
  testing::InitGoogleTest(&count, arguments);
  testing::UnitTest::GetInstance()->listeners().Append(new NothingLeaks);
  // A registry of our own: whoever runs the suite keeps theirs as it is.
  const auto folder = std::filesystem::temp_directory_path() / ("vorn-suite-" + std::to_string(getpid()));
  setenv("VORN_REGISTRY", (folder / "registry.json").c_str(), 1);
  const int result = RUN_ALL_TESTS();
  std::filesystem::remove_all(folder);
  return result;
}

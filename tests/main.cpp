// Runs the suite. A test fails if it changes the number of live objects or of open databases, which finds leaks on
// every path, including the error paths.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include <vorn/class_ids.h>

#include "support/live_objects.h"

namespace {

class NothingLeaks : public testing::EmptyTestEventListener {
  // liveObjects would miss an object that increments one library's count and decrements another's.
  static bool unloadsExactlyWhenUnused() {
    const bool whenUnused = vorn::DllCanUnloadNow() == vorn::S_OK;
    const auto object = vorn::create<vorn::IUnknown>(vorn::CLSID_DuzIzidudodELS);
    return whenUnused && vorn::DllCanUnloadNow() == vorn::S_FALSE;
  }
  // Counts the open database files, with their logs and locks. PROJ keeps its own.
  static auto openDatabases() {
    return std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), [](const auto& open) {
      std::error_code wasClosed;
      const std::string path = std::filesystem::read_symlink(open, wasClosed);
      return path.find(".db") != path.npos && !path.ends_with("/proj.db");
    });
  }
  void OnTestStart(const testing::TestInfo&) override {
    before_ = vorn::liveObjects();
    databasesBefore_ = openDatabases();
  }
  void OnTestEnd(const testing::TestInfo&) override {
    EXPECT_EQ(vorn::liveObjects(), before_) << "objects leaked";
    EXPECT_EQ(openDatabases(), databasesBefore_) << "files stay open";
    const bool isSound = unloadsExactlyWhenUnused();
    EXPECT_TRUE(isSound || !wasSound_) << "the library's lock count is unbalanced";
    wasSound_ = isSound;
  }
  bool wasSound_ = true;  // only the test that unbalances the count fails
  int32_t before_ = 0;
  std::ptrdiff_t databasesBefore_ = 0;
};

// A brief run prints the names of failed tests only, so a crash would not even say where it was.
[[maybe_unused]] void reportCrash(int signal) {
  if (const auto* test = testing::UnitTest::GetInstance()->current_test_info())
    std::fprintf(stderr, "Crashed in %s.%s\n", test->test_suite_name(), test->name());
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

}  // namespace

// The address sanitizer gets its options from this function. To detect uses of freed memory, it does not reuse that
// memory at once. By default it sets so much aside that the suite becomes much slower.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=32"; }

// GEOS and cctz leak when they run out of memory, which some tests simulate. The leak sanitizer calls this function.
extern "C" const char* __lsan_default_suppressions() { return "leak:libgeos\nleak:libcctz"; }

int main(int count, char** arguments) {
  testing::InitGoogleTest(&count, arguments);
  testing::UnitTest::GetInstance()->listeners().Append(new NothingLeaks);
#ifndef __SANITIZE_ADDRESS__  // which reports a crash itself
  for (const int signal : {SIGSEGV, SIGBUS, SIGABRT, SIGFPE}) std::signal(signal, reportCrash);
#endif
  // Keep the registry, the key for passwords next to it, logs and connection files apart from the user's own.
  const auto folder = std::filesystem::temp_directory_path() / ("vorn-suite-" + std::to_string(getpid()));
  setenv("VORN_REGISTRY", (folder / "registry.json").c_str(), 1);
  setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
  std::filesystem::create_directories(folder / "tmp");
  setenv("TMPDIR", (folder / "tmp").c_str(), 1);
  const int result = RUN_ALL_TESTS();
  std::filesystem::remove_all(folder);
  return result;
}

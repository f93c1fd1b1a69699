#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

// These run in separate processes, because the suite links to the library and cannot unload it, nor end for a test.

static int run(const std::string& program, const std::string& arguments) {
  return std::system((program + " " + arguments).c_str());
}
static const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();

TEST(HostTest, AHostWithoutHeadersLoadsUsesAndUnloadsTheLibrary) {
  EXPECT_EQ(run(programs / "host", programs / "libduzizidudod.so"), 0);
}

TEST(HostTest, TheProcessMayEndWhileThreadsAndStaticObjectsUseTheLibrary) {
  const auto folder = std::filesystem::temp_directory_path() / "workers";
  for (int times = 0; times < 3; ++times) EXPECT_EQ(run(programs / "workers", folder.string() + " leave"), 0);
  std::filesystem::remove_all(folder);
}

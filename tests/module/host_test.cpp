#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

// The host is a separate process, because the suite links to the library and cannot unload it.
TEST(HostTest, AHostWithoutHeadersLoadsUsesAndUnloadsTheLibrary) {
  const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  EXPECT_EQ(std::system((folder + "/host " + folder + "/libduzizidudod.so").c_str()), 0);
}

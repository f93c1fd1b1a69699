#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

// A process of its own, since the suite is linked to the library and never lets it go.
TEST(HostTest, AHostThatKnowsOnlyIdsAndSlotsLoadsUsesAndUnloadsTheLibrary) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  EXPECT_EQ(std::system((folder / "host").string().append(" ").append(folder / "libduzizidudod.so").c_str()), 0);
}

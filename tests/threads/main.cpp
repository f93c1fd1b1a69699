// Runs the location tests without the library, for the thread sanitizer. This program serves the library's location
// classes itself.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include <vorn/class_ids.h>
#include <vorn/exports.h>

#include "platform/class_table.h"

namespace vorn {

static constexpr ClassRow kRows[] = {
    {u"NMEAProcessor", CLSID_NMEAProcessor, classMaker<class NMEAProcessor>},
    {u"NMEAPortHelper", CLSID_NMEAPortHelper, classMaker<class NMEAPortHelper>},
    {u"NMEASnapshot", CLSID_NMEASnapshot, classMaker<class NMEASnapshot>},
    {u"LocationService", CLSID_LocationService, classMaker<class LocationService>, FactoryKind::PerProcess},
};
static const ObjectMap classes(kRows);

HRESULT DllCanUnloadNow() noexcept { return classes.canUnload() ? S_OK : S_FALSE; }

}  // namespace vorn

int main(int count, char** arguments) {
  testing::InitGoogleTest(&count, arguments);
  // The tests change the registry, so keep it apart from the user's own.
  const auto folder = std::filesystem::temp_directory_path() / ("vorn-threads-" + std::to_string(getpid()));
  setenv("VORN_REGISTRY", (folder / "registry.json").c_str(), 1);
  const int result = RUN_ALL_TESTS();
  std::filesystem::remove_all(folder);
  return result;
}

#include "platform/system/registry.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "platform/failure.h"
#include "support/environment.h"
#include "support/file_content.h"
#include "support/persisted.h"

namespace vorn {

constexpr std::u16string_view kKey = u"HKEY_CURRENT_USER\\Software\\VORN\\Test";

TEST(RegistryTest, LookupsIgnoreCase) {
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"Level", 7), 7u);
  ASSERT_EQ(changeRegistry([](Registry& registry) {
              registry.set(kKey, u"Level", 3u);
              registry.set(kKey, u"File", u"/tmp/größe.log");
              return S_FALSE;
            }),
            S_FALSE);
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"SoftWare\\vorn\\TEST", u"level", 7), 3u);
  EXPECT_EQ(GetRegString(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"File", {}), u"/tmp/größe.log");
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"File", 7), 7u)
      << "a string value is not read as a number";
}

TEST(RegistryTest, RemovingAKeyRemovesItsSubkeys) {
  Registry registry;
  for (const auto* name : {u"A", u"A\\x\\y", u"A-b", u"A\\z", u"B"}) registry.create(name);
  EXPECT_EQ(registry.subkeys(u"a"), (std::vector<std::u16string>{u"x", u"z"}));
  EXPECT_TRUE(registry.remove(u"a"));
  EXPECT_FALSE(registry.remove(u"a"));
  EXPECT_FALSE(registry.has(u"A\\x\\y"));
  EXPECT_TRUE(registry.has(u"A-b"));
}

TEST(RegistryTest, ConcurrentChangesAreNotLost) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([] {
      for (int round = 0; round < 10; ++round)
        EXPECT_EQ(changeRegistry([](Registry& registry) {
                    const auto* count = registry.find(kKey, u"Count");
                    registry.set(kKey, u"Count", count ? std::get<uint32_t>(*count) + 1 : 1u);
                    return S_OK;
                  }),
                  S_OK);
    });
  for (std::thread& each : threads) each.join();
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"Count", 0), 40u);
}

// Each new file has the size and modification time of the one read before, and may reuse its inode.
TEST(RegistryTest, ChangesInQuickSuccessionAreSeen) {
  const std::string file = std::getenv("VORN_REGISTRY");
  const auto now = std::filesystem::file_time_type::clock::now();
  for (uint32_t level = 10; level < 30; ++level) {
    ASSERT_EQ(changeRegistry([&](Registry& registry) { return registry.set(kKey, u"Level", level), S_OK; }), S_OK);
    std::filesystem::last_write_time(file, now);
    if (level % 2) continue;
    EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"Level", 0), level);
  }
}

TEST(RegistryTest, AnEmptyFileTakesNewSettings) {
  const std::string empty = std::getenv("VORN_REGISTRY") + std::string(".empty");
  std::ofstream{empty};
  const EnvironmentVariable registryFile("VORN_REGISTRY", empty);
  EXPECT_EQ(changeRegistry([](Registry& registry) { return registry.set(kKey, u"Level", 5u), S_OK; }), S_OK);
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software\\VORN\\Test", u"Level", 0), 5u);
}

TEST(RegistryTest, ADamagedFileIsNotOverwritten) {
  const std::string damaged = std::getenv("VORN_REGISTRY") + std::string(".damaged");
  std::ofstream(damaged) << "{\"HKEY_CURRENT_USER\": ";
  const EnvironmentVariable registryFile("VORN_REGISTRY", damaged);
  EXPECT_EQ(GetRegInt(HKEY_CURRENT_USER, u"Software", u"Level", 7), 7u);
  EXPECT_EQ(changeRegistry([](Registry&) { return S_OK; }), E_FAIL);
  EXPECT_NE(takeErrorText().find(u"registry.json.damaged"), std::u16string::npos);
  EXPECT_EQ(fileContent(damaged), "{\"HKEY_CURRENT_USER\": ");
}

}  // namespace vorn

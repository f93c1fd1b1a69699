// The manager of the synchronizers, and their switches in the registry.
#include <thread>

#include "metadata_sync/synchronizers.h"
#include "platform/system/registry.h"
#include "platform/values/guid_text.h"
#include "support/full_disk.h"

namespace vorn::documents {
namespace {

class SynchronizerManagerTest : public RecordedFactsTest {
 protected:
  static Ref<IMetadataSynchronizerManager> manager() {
    return made<IMetadataSynchronizerManager>(CLSID_MetadataSynchronizer);
  }
  // Sends one fact through the manager and tells whether the recorder got it. The recorder's
  // Update returns E_FAIL, yet the manager has to answer S_OK. takeFacts empties the list, so a
  // call sees just its own fact.
  static bool reachesRecorder() {
    const Variant value(u"x");
    EXPECT_EQ(query<IMetadataSynchronizer>(manager())->Update(documentOf("<m/>").get(), bstr("Fact"), &value), S_OK);
    return takeFacts() == Strings{"Fact=x"};
  }
  // No test here stores 77, so it cannot be mistaken for a saved switch.
  uint32_t savedSwitch() const { return GetRegInt({}, key_, recorder_, 77); }

  const std::u16string key_ = u"HKEY_CURRENT_USER\\Software\\VORN\\Metadata\\Synchronizers";
  const std::u16string recorder_ = FormatGuidString(FactRecorder::about.clsid);
};

TEST_F(SynchronizerManagerTest, SwitchesStartOnAndAreSaved) {
  EXPECT_TRUE(reachesRecorder());
  EXPECT_EQ(savedSwitch(), 1u);
  // VARIANT_TRUE is -1, so the last value, 1, is neither of the two constants. It has to switch
  // the recorder off, like VARIANT_FALSE.
  for (const VARIANT_BOOL value : {VARIANT_FALSE, VARIANT_TRUE, VARIANT_BOOL{1}}) {
    ASSERT_EQ(manager()->put_Enabled(0, value), S_OK);
    EXPECT_EQ(reachesRecorder(), value == VARIANT_TRUE);
    // Without this the next call would ask the manager that was just set, and would not show that
    // the switch was saved.
    releaseManager();
    VARIANT_BOOL enabled = 5;
    EXPECT_EQ(manager()->get_Enabled(0, &enabled), S_OK);
    EXPECT_EQ(enabled, flag(value == VARIANT_TRUE));
  }
  // The loop ended with the recorder switched off. This writes 2 to the registry without telling
  // the manager, which therefore stays off, while the manager of a new thread reads 2 as on. The 2
  // is not rewritten as 1.
  check(changeRegistry([&](Registry& registry) { return registry.set(key_, recorder_, 2u), S_OK; }));
  EXPECT_FALSE(reachesRecorder()) << "a manager reads the switches only once";
  std::thread([] { EXPECT_TRUE(reachesRecorder()); }).join();
  EXPECT_EQ(savedSwitch(), 2u);
}

TEST_F(SynchronizerManagerTest, WorksWithADamagedRegistryAndLeavesItAlone) {
  putFile(registryFile_, "{ damaged");
  EXPECT_TRUE(reachesRecorder());
  // The switch cannot be saved, which the result reports, but it still takes effect in this
  // manager.
  EXPECT_EQ(manager()->put_Enabled(0, VARIANT_FALSE), E_FAIL);
  EXPECT_FALSE(reachesRecorder());
  EXPECT_EQ(fileContent(registryFile_), "{ damaged");
}

TEST_F(SynchronizerManagerTest, AFullDiskKeepsTheSavedSwitchAndLeavesNoFileBehind) {
  // The manager is made before the disk fills up, and the full disk ends with the lambda, so only
  // put_Enabled meets it.
  const auto switches = manager();
  const HRESULT result = [&] {
    const FullDisk full(10);
    return switches->put_Enabled(0, VARIANT_FALSE);
  }();
  EXPECT_EQ(result, E_FAIL);
  EXPECT_EQ(savedSwitch(), 1u);
  for (const auto& entry : std::filesystem::directory_iterator(folder_.file("")))
    EXPECT_EQ(entry.path(), registryFile_);
}

TEST_F(SynchronizerManagerTest, SkipsARegisteredClassThatCannotBeCreated) {
  // This class id has the category but no factory. It still takes index 0, with a null
  // synchronizer, and the recorder moves to index 1.
  check(changeRegistry([](Registry& registry) {
    registry.create(u"HKEY_CLASSES_ROOT\\CLSID\\{5B1C7E20-3A54-4D8F-9C61-0E2F7A94B302}\\Implemented Categories\\" +
                    FormatGuidString(CATID_MetadataSynchronizers));
    return S_OK;
  }));
  EXPECT_TRUE(reachesRecorder());
  Ref<IMetadataSynchronizer> synchronizer;
  EXPECT_EQ(manager()->get_Synchronizer(0, synchronizer.out()), S_OK);
  EXPECT_FALSE(synchronizer);
  ASSERT_EQ(manager()->get_Synchronizer(1, synchronizer.out()), S_OK);
  EXPECT_EQ(ask(*synchronizer, &IMetadataSynchronizer::get_Name).view(), u"Recorder");

  // These are the two nearest indexes outside the range, one below the first and one past the
  // last.
  for (const int32_t index : {-1, ask(*manager(), &IMetadataSynchronizerManager::get_Count)}) {
    VARIANT_BOOL enabled;
    EXPECT_EQ(manager()->get_Synchronizer(index, synchronizer.out()), E_INVALIDARG);
    EXPECT_EQ(manager()->get_Enabled(index, &enabled), E_INVALIDARG);
    EXPECT_EQ(manager()->put_Enabled(index, VARIANT_TRUE), E_INVALIDARG);
  }
}

TEST_F(SynchronizerManagerTest, PassesItsModeUnlessItIsMinusOne) {
  Ref<IMetadataSynchronizer> recorder;
  check(manager()->get_Synchronizer(0, recorder.out()));
  // The recorder is the object that the manager itself uses. A fact has to be sent first, because
  // the manager hands over its mode along with an update.
  const auto receivedMode = [&] {
    EXPECT_TRUE(reachesRecorder());
    return ask(*query<IMetadataSynchronizerImpl>(recorder), &IMetadataSynchronizerImpl::get_SyncMode);
  };
  EXPECT_EQ(receivedMode(), vornSyncIfNew);
  // The order matters: 5 reaches the recorder, and -1 then leaves that 5 in place. The recorder
  // itself starts with 99, so the vornSyncIfNew above can only have come from the manager.
  for (const int32_t mode : {5, -1}) {
    check(query<IMetadataSynchronizerImpl>(manager())->put_SyncMode(mode));
    EXPECT_EQ(receivedMode(), 5);
  }
}

}  // namespace
}  // namespace vorn::documents

// A synchronizer that a host registers.
#include <thread>

#include "metadata_sync/synchronizers.h"

namespace vorn::documents {
namespace {

constexpr Guid kSynchronizerId{"5B1C7E20-3A54-4D8F-9C61-0E2F7A94B303"};

// One object is both the synchronizer and its class factory.
struct HostSynchronizer final : IMetadataSynchronizer, IClassFactory {
  // It answers for the synchronizer interface alone. A request for IUnknown or IClassFactory gets
  // E_NOINTERFACE and a null pointer.
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    *out = iid == IMetadataSynchronizer::iid ? static_cast<IMetadataSynchronizer*>(this) : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
  }
  // The counts are constants because the object is a local variable of the test and must not be
  // deleted by a Release. Nothing here tracks who still holds it, so it has to outlive its
  // registration.
  uint32_t AddRef() noexcept override { return 2; }
  uint32_t Release() noexcept override { return 1; }
  // Every creation returns this same object, so the facts end up where the test can read them.
  HRESULT CreateInstance(IUnknown*, const Guid& iid, void** out) noexcept override { return QueryInterface(iid, out); }
  HRESULT LockServer(int32_t) noexcept override { return S_OK; }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_ClassID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT Update(IXmlPropertySet*, BSTR name, const VARIANT*) noexcept override {
    facts.push_back(toUtf8(view(name)));
    return S_OK;
  }

  Strings facts;
};

using HostSynchronizerTest = FreshHostTest;

TEST_F(HostSynchronizerTest, ReceivesTheFactsOfATable) {
  HostSynchronizer synchronizer;
  ASSERT_EQ(QxRegisterClassFactory(kSynchronizerId, &synchronizer), S_OK);
  ASSERT_EQ(QxRegisterClassInCategory(kSynchronizerId, CATID_MetadataSynchronizers), S_OK);
  // The join also makes it valid to read the facts below without a lock.
  std::thread([&] {  // a new thread has no manager yet
    const auto table = stored::newTable(stored::newWorkspace(folder_.file()), u"Trees",
                                        stored::newFields({stored::newField(u"Id", vornFieldTypeOID)}));
    EXPECT_EQ(query<IMetadata>(fullName(table))->SynchronizeMetadata(vornSyncAlways, 0), S_OK) << lastError();
  })
      .join();
  EXPECT_THAT(synchronizer.facts, testing::Contains("Entity[0]"));
  // The registration holds a pointer to a local variable, so it has to end before the test
  // returns.
  EXPECT_EQ(QxUnregisterClassFactory(kSynchronizerId), S_OK);
}

}  // namespace
}  // namespace vorn::documents

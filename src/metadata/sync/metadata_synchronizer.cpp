// The manager that passes each fact to all enabled synchronizers.
#include <vorn/class_ids.h>
#include <vorn/metadata_sync.h>

#include "framework/classes/uid_of.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/system/registry.h"
#include "platform/values/guid_text.h"

namespace vorn {
namespace {

// The key has a value for each synchronizer, named by its class id. Any value but 0 means enabled.
std::u16string switchesKey() { return std::u16string(HKEY_CURRENT_USER) + u"Software\\VORN\\Metadata\\Synchronizers"; }

// A class without a switch is enabled. It gets one if the registry is writable, so that users can find it.
bool loadSwitch(const Guid& clsid) {
  constexpr uint32_t kMissing = UINT32_MAX;
  const std::u16string key = switchesKey(), name = FormatGuidString(clsid);
  const uint32_t value = GetRegInt({}, key, name, kMissing);
  if (value == kMissing)
    static_cast<void>(changeRegistry([&](Registry& registry) {
      if (!registry.find(key, name)) registry.set(key, name, 1u);
      return S_OK;
    }));
  return value != 0;
}

}  // namespace

class MetadataSynchronizer final : public Implements<MetadataSynchronizer, IMetadataSynchronizer,
                                                     IMetadataSynchronizerManager, IMetadataSynchronizerImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_MetadataSynchronizer, .name = u"MetadataSynchronizer"};

  MetadataSynchronizer() {
    for (const Guid& clsid : classesOfCategory(CATID_MetadataSynchronizers))
      entries_.push_back({nullptr, clsid, loadSwitch(clsid)});
  }

  // IMetadataSynchronizer
  HRESULT get_Name(BSTR*) noexcept override { return S_OK; }  // the manager has no name
  HRESULT get_ClassID(IUID** classId) noexcept override {
    return produce<IMetadataSynchronizer>(classId, [] { return uidOf(about.clsid); });
  }
  // A synchronizer that fails must not keep the fact from the others, unless memory has run out.
  HRESULT Update(IXmlPropertySet* document, BSTR name, const VARIANT* value) noexcept override {
    return guard([&] {
      for (Entry& entry : entries_) {
        const auto synchronizer = entry.isEnabled ? entry.synchronizer() : nullptr;
        if (!synchronizer) continue;
        if (const auto modes = query<IMetadataSynchronizerImpl>(synchronizer); modes && mode_ != kKeepOwnModes)
          static_cast<void>(modes->put_SyncMode(mode_));
        tolerate(synchronizer->Update(document, name, value));
      }
    });
  }

  // IMetadataSynchronizerManager
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, entries_.size()); }
  HRESULT get_Synchronizer(int32_t index, IMetadataSynchronizer** synchronizer) noexcept override {
    RETURN_IF_FAILED(clearOut(synchronizer));
    RETURN_IF_FAILED(checkIndex(index));
    return produce(synchronizer, [&] { return entries_[index].synchronizer(); });
  }
  HRESULT put_Enabled(int32_t index, VARIANT_BOOL enabled) noexcept override {
    RETURN_IF_FAILED(checkIndex(index));
    Entry& entry = entries_[index];
    entry.isEnabled = enabled == VARIANT_TRUE;
    const HRESULT saved = changeRegistry([&entry](Registry& registry) {
      if (!registry.has(switchesKey())) return E_FAIL;
      registry.set(switchesKey(), FormatGuidString(entry.clsid), uint32_t{entry.isEnabled});
      return S_OK;
    });
    return failed(saved) ? refuse<IMetadataSynchronizerManager>(E_FAIL, u"The setting cannot be saved.") : S_OK;
  }
  HRESULT get_Enabled(int32_t index, VARIANT_BOOL* enabled) noexcept override {
    RETURN_IF_FAILED(clearOut(enabled));
    RETURN_IF_FAILED(checkIndex(index));
    return answer(enabled, entries_[index].isEnabled);
  }

  // IMetadataSynchronizerImpl
  HRESULT put_SyncMode(int32_t mode) noexcept override { return store(mode_, mode); }
  HRESULT get_SyncMode(int32_t* mode) noexcept override { return answer(mode, mode_); }

 private:
  static constexpr int32_t kKeepOwnModes = -1;

  struct Entry {
    // Creates the synchronizer on first use. Returns null if that fails; the next call tries again.
    Ref<IMetadataSynchronizer> synchronizer() {
      return instance || hasValue(create(clsid, instance)) ? instance : nullptr;
    }

    Ref<IMetadataSynchronizer> instance;
    Guid clsid;
    bool isEnabled;
  };

  HRESULT checkIndex(int32_t index) const noexcept {
    return index >= 0 && index < std::ssize(entries_) ? S_OK : refuse<IMetadataSynchronizerManager>(E_INVALIDARG);
  }

  std::vector<Entry> entries_;
  int32_t mode_ = vornSyncIfNew;
};

}  // namespace vorn

// A fixture with an empty registry, and a synchronizer that records the facts that it receives.
#pragma once

#include <vorn/dataset_services.h>
#include <vorn/exports.h>
#include <vorn/metadata_sync.h>

#include "metadata_documents/documents.h"
#include "platform/component.h"
#include "platform/system/locale.h"
#include "storage/roads.h"
#include "support/environment.h"

namespace vorn::documents {

// It stands for a synchronizer of another library. Its Update always fails, which must not affect anything else.
class FactRecorder final : public Implements<FactRecorder, IMetadataSynchronizer, IMetadataSynchronizerImpl> {
 public:
  static constexpr ClassInfo about{.clsid = Guid("5B1C7E20-3A54-4D8F-9C61-0E2F7A94B301")};
  struct Fact {
    std::string name;
    Variant value;
    int32_t mode;
  };
  static inline std::vector<Fact> facts;

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, u"Recorder"); }
  HRESULT get_ClassID(IUID**) noexcept override { return E_NOTIMPL; }
  HRESULT Update(IXmlPropertySet*, BSTR name, const VARIANT* value) noexcept override {
    const auto extent = value->vt == VT_UNKNOWN ? query<IEnvelope>(value->punkVal) : nullptr;
    facts.push_back({toUtf8(view(name)), extent ? Variant(clone(extent)) : Variant(*value), mode_});
    return E_FAIL;
  }
  HRESULT put_SyncMode(int32_t mode) noexcept override { return store(mode_, mode); }
  HRESULT get_SyncMode(int32_t* mode) noexcept override { return answer(mode, mode_); }

 private:
  int32_t mode_ = 99;
};

// The host has never registered the library, and has no settings.
class FreshHostTest : public testing::Test {
 protected:
  FreshHostTest() { setUserLocale("de_AT"); }
  ~FreshHostTest() override { setUserLocale({}); }

  template <class J>
  static Document storedDocument(const Ref<J>& owner) {
    return query<IXmlPropertySet2>(ask(*query<IMetadata>(owner), &IMetadata::GetMetadata));
  }
  template <class J>
  static void storeDocument(const Ref<J>& owner, const Document& document) {
    check(query<IMetadata>(owner)->SetMetadata(query<IPropertySet>(document).get()));
  }
  template <class J>
  static Ref<IName> fullName(const Ref<J>& dataset) {
    return ask(*query<IDataset>(dataset), &IDataset::get_FullName);
  }
  // Returns the first value, or "(none)".
  static std::string textOf(const Document& document, std::string_view path) {
    BString text;
    return fetched(document->SimpleGetProperty(bstr(path), text.out())) ? toUtf8(text.view()) : "(none)";
  }
  static Strings attributesOf(const Document& document, std::string_view path, std::string_view attribute) {
    Variant values;
    check(document->GetAttributeValues(bstr(path), bstr(attribute), values.out()));
    return stringsOf(values);
  }

  const Folder folder_;
  const std::string registryFile_ = folder_.file("registry.json");
  const EnvironmentVariable registry_{"VORN_REGISTRY", registryFile_};
};

class RecordedFactsTest : public FreshHostTest {
 protected:
  ~RecordedFactsTest() override {
    FactRecorder::facts.clear();
    releaseManager();
  }

  // The next manager reads the registry again.
  static void releaseManager() { static_cast<void>(DllCanUnloadNow()); }
  // Returns the facts since the last call, as "name", or "name=value" for a string or a number.
  static Strings takeFacts() {
    Strings lines;
    for (const auto& [name, value, mode] : std::exchange(FactRecorder::facts, {})) {
      if (value.vt == VT_BSTR)
        lines.push_back(name + '=' + toUtf8(view(value.bstrVal)));
      else if (value.vt == VT_I4 || value.vt == VT_I8)
        lines.push_back(name + '=' +
                        (value.vt == VT_I4 ? std::to_string(value.lVal) : std::to_string(value.llVal) + 'L'));
      else
        lines.push_back(name);
    }
    return lines;
  }

  static constexpr ClassRow kRows[] = {{u"FactRecorder", FactRecorder::about.clsid, classMaker<FactRecorder>,
                                        FactoryKind::Plain, &CATID_MetadataSynchronizers}};
  const ObjectMap map_{kRows};
};

}  // namespace vorn::documents

#include "fuzz/odd_calls.h"

#include <fuzzer/FuzzedDataProvider.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <limits>
#include <random>
#include <unordered_map>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/downloader.h>
#include <vorn/query.h>
#include <vorn/rows.h>
#include <vorn/schema.h>
#include <vorn/streaming_connection.h>

#include "framework/files/private_files.h"
#include "fuzz/methods.h"
#include "platform/component.h"
#include "platform/values/variant.h"
#include "storage/roads.h"
#include "support/class_samples.h"

namespace vorn {
namespace {

// These use the network, devices or threads.
constexpr Guid kLeftOut[] = {CLSID_LocationService, CLSID_NMEAPortHelper, CLSID_StreamingConnectionFactory,
                             CLSID_Downloader};

// These keep a pointer without a reference, and their callers must keep the object alive. See the headers.
constexpr std::string_view kWithoutReference[] = {"IEditSession::SetTable",
                                                  "IValidationImpl::Init",
                                                  "IStoredClassImpl::AddOpenCursor",
                                                  "IWorkspaceCache::Add",
                                                  "ISchemaCacheFactoryImpl::CreateCache",
                                                  "IDomainImpl::putref_Workspace",
                                                  "IReplicaImpl::putref_Workspace",
                                                  "ISpatialCache::putref_FeatureClass",
                                                  "IRowObjectPool::AddPool",
                                                  "IRowImpl::AddPool"};

// --- Interfaces ---------------------------------------------------------------------------------------

bool implements(const Ref<IUnknown>& object, const Guid& iid) {
  void* out = nullptr;
  if (!object || failed(object->QueryInterface(iid, &out))) return false;
  static_cast<IUnknown*>(out)->Release();
  return true;
}

// The ids of all interfaces, each with the classes whose objects implement it.
const std::unordered_map<Guid, std::vector<Guid>>& interfaces() {
  static const auto all = [] {
    std::unordered_map<Guid, std::vector<Guid>> found;
    for (const Method& method : methods()) found[method.iid];
    forEachClass([&](const ClassRow& row) {
      if (std::ranges::count(kLeftOut, row.clsid)) return true;
      Ref<IUnknown> object;
      static_cast<void>(guard([&] { object = sampleOf(row.clsid); }));
      for (auto& [iid, classes] : found)
        if (implements(object, iid)) classes.push_back(row.clsid);
      return true;
    });
    return found;
  }();
  return all;
}

// Empty also for an interface that has no methods of its own.
std::vector<Guid> classesWith(const Guid& iid) {
  const auto found = interfaces().find(iid);
  return found == interfaces().end() ? std::vector<Guid>() : found->second;
}

// --- Host objects that return no values -------------------------------------------------------------

// Every 200th call fails, so that an enumeration ends.
int emptyCalls = 0;

// Whether the interface is in the public headers, and its methods return result codes.
bool canImplement(const Guid& iid) {
  for (const Guid& each : {IFieldNative::iid, IFieldsInfo::iid, IQueryFilterText::iid, IFeatureTileSupportNative::iid})
    if (iid == each) return false;
  return iid == IUnknown::iid || interfaces().contains(iid);
}

// Implements every such interface. Each method returns `result` and ignores its parameters.
template <HRESULT result, int slots>
struct EmptySlots : EmptySlots<result, slots - 1> {
  virtual HRESULT slot(std::integral_constant<int, slots>) noexcept { return ++emptyCalls % 200 ? result : E_FAIL; }
};
template <HRESULT result>
struct EmptySlots<result, 0> : IUnknown {
  void slot() = delete;
};
template <HRESULT result>
struct EmptyHanded final : EmptySlots<result, 200> {
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    *out = canImplement(iid) ? this : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() noexcept override { return 1; }
  uint32_t Release() noexcept override { return 1; }
};

// --- A run of calls ---------------------------------------------------------------------------------------

class OddCalls final : public OddValues {
 public:
  explicit OddCalls(std::string_view input) : input_(reinterpret_cast<const uint8_t*>(input.data()), input.size()) {
    for (const char16_t* each : kTexts) texts_.emplace_back(each);
  }

  void run(bool print) {
    while (input_.remaining_bytes() > 0) {
      const Method& method = methods()[index(methods().size())];
      target_ = existing(method.iid);
      if (!target_ || index(8) == 0) target_ = created(method.iid);
      void* object = nullptr;
      if (!target_ || failed(target_->QueryInterface(method.iid, &object))) continue;
      if (print) std::cerr << method.name << std::endl;
      given_.clear();
      method.call(object, *this);
      if (std::ranges::find(kWithoutReference, method.name) != std::end(kWithoutReference))
        kept_.insert(kept_.end(), given_.begin(), given_.end());
      static_cast<IUnknown*>(object)->Release();
      if (!objects_.empty() && index(4) == 0) objects_.erase(objects_.begin() + index(objects_.size()));
    }
  }

  // Opens a workspace with feature classes, a relationship class, a network and a topology.
  void openWorkspace(const std::string& path) {
    const auto workspace = stored::openWorkspace(path);
    keep(Ref<IUnknown>(workspace.get()));
    for (const char16_t* each : {u"Streets", u"Junctions"})
      keep(Ref<IUnknown>(stored::openTable(workspace, each).get()));
  }

 private:
  static constexpr const char16_t* kTexts[] = {u"",
                                               u"Streets",
                                               u"Junctions",
                                               u"StreetJunctions",
                                               u"Roads",
                                               u"OBJECTID",
                                               u"Shape",
                                               u"ParentID",
                                               u"test.db",
                                               u"OBJECTID > 0",
                                               u"ParentID, Shape",
                                               u"Streets.OBJECTID = Junctions.ParentID",
                                               u"SELECT * FROM Streets",
                                               u"7",
                                               u"-1.5e300",
                                               u"2024-05-06T07:08:09",
                                               u"{92008893-9E26-46EB-BAF7-FDF8BEAC848E}",
                                               u"<a k='1'><b>c</b></a>",
                                               u"{\"a\":[1,null]}",
                                               u"DATABASE=test.db",
                                               u"a.b.c",
                                               u"*",
                                               u"\xD800'\"\\%"};

  size_t index(size_t size) { return input_.ConsumeIntegralInRange<size_t>(0, size - 1); }

  int64_t number() override {
    constexpr int64_t kExtremes[] = {INT64_MIN,  INT64_MAX, INT32_MIN, INT32_MAX, INT32_MAX + 1LL,
                                     UINT32_MAX, INT16_MAX, 1'000'000, -1'000'000};
    const auto choice = input_.ConsumeIntegral<uint8_t>();
    return choice < 32 ? kExtremes[choice % std::size(kExtremes)] : choice < 192 ? choice % 4 : choice % 64 - 2;
  }
  double real() override {
    using Limits = std::numeric_limits<double>;
    constexpr double kExtremes[] = {Limits::infinity(),
                                    -Limits::infinity(),
                                    Limits::quiet_NaN(),
                                    Limits::max(),
                                    Limits::lowest(),
                                    Limits::denorm_min(),
                                    1e19,
                                    -1e10};
    return index(4) == 0 ? kExtremes[index(std::size(kExtremes))] : static_cast<double>(number()) / 2;
  }
  BString text() override {
    const size_t choice = index(32);
    if (choice == 0) return {};
    if (choice == 1) return std::u16string(50'000, u"[('\"{<,.a "[index(11)]);
    return texts_[index(texts_.size())];
  }
  Guid id() override {
    const size_t choice = index(4);
    if (choice == 0) return {};
    const Guid& iid = methods()[index(methods().size())].iid;
    const std::vector<Guid> classes = classesWith(iid);
    return choice == 1 || classes.empty() ? iid : classes[index(classes.size())];
  }
  Variant value() override {
    constexpr VARTYPE kElements[] = {VT_UI1, VT_I4, VT_R8, VT_BSTR, VT_VARIANT, VT_UNKNOWN};
    switch (index(12)) {
      case 0:
        return Variant::null();
      case 1:
        return {};
      case 2:
        return number();
      case 3:
        return static_cast<int32_t>(number());
      case 4:
        return static_cast<int16_t>(number());
      case 5:
        return real();
      case 6:
        return Variant::ofDate(real());
      case 7:
        return number() > 0;
      case 8:
        return object(IUnknown::iid);
      case 9:
        return makeArray(kElements[index(std::size(kElements))], index(5));
      default:
        return text();
    }
  }
  bool isNull() override { return index(16) == 0; }

  Ref<IUnknown> object(const Guid& iid) override { return given_.emplace_back(chosenObject(iid)); }
  Ref<IUnknown> chosenObject(const Guid& iid) {
    static EmptyHanded<S_OK> empty;
    static EmptyHanded<S_FALSE> end;
    const size_t choice = index(16);
    if (choice == 0) return nullptr;
    if (choice == 1) return &empty;
    if (choice == 2) return &end;
    if (choice < 5) return target_;
    if (choice < 12)
      if (auto found = existing(iid)) return found;
    return created(iid);
  }
  // Null if no kept object implements the interface.
  Ref<IUnknown> existing(const Guid& iid) {
    if (objects_.empty()) return nullptr;
    std::rotate(objects_.begin(), objects_.begin() + index(objects_.size()), objects_.end());
    for (const auto& each : objects_)
      if (implements(each, iid)) return each;
    return nullptr;
  }
  Ref<IUnknown> created(const Guid& iid) {
    if (iid == IUnknown::iid) return create<IUnknown>(CLSID_PropertySet);
    const std::vector<Guid> classes = classesWith(iid);
    if (classes.empty()) return nullptr;
    auto object = sampleOf(classes[index(classes.size())]);
    keep(object);
    return object;
  }

  void keep(Ref<IUnknown> object) override {
    if (objects_.size() < 32)
      objects_.push_back(std::move(object));
    else
      objects_[index(objects_.size())] = std::move(object);
  }
  void keep(BString text) override {
    // A path could lead out of the current directory.
    if (text.view().find(u'/') == std::u16string_view::npos && text.view().size() < 1000 && texts_.size() < 64)
      texts_.push_back(std::move(text));
  }

  FuzzedDataProvider input_;
  std::vector<Ref<IUnknown>> given_, kept_;  // the last call's arguments, and those that must outlive the other objects
  Ref<IUnknown> target_;
  std::vector<Ref<IUnknown>> objects_;
  std::vector<BString> texts_;
};

}  // namespace

void callOddly(std::string_view input) {
  static const TemporaryDirectory original;
  static const std::string file = original.path() / "test.db";
  static const bool isMade = [] {
    stored::Roads(stored::newWorkspace(file));
    return true;
  }();
  const TemporaryDirectory directory;
  std::filesystem::current_path(directory.path());
  emptyCalls = 0;
  OddCalls calls(input);
  if (isMade && !input.empty() && input.front() % 2) {
    std::filesystem::copy(file, "test.db");
    calls.openWorkspace("test.db");
  }
  calls.run(std::getenv("PRINT_CALLS"));
}

std::vector<std::string> oddCallSeeds() {
  std::mt19937 random(7);
  std::vector<std::string> seeds(100, std::string(2000, '\0'));
  for (std::string& seed : seeds)
    for (char& each : seed) each = static_cast<char>(random());
  return seeds;
}

}  // namespace vorn

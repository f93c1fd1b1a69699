#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <bit>
#include <filesystem>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "platform/class_factory.h"
#include "platform/class_table.h"
#include "platform/failure.h"
#include "platform/system/registry.h"

namespace vorn {
namespace {

// The ObjectMaps of the process. There are few, so readers scan the slots without a lock. A removed map leaves
// a null slot. The struct is constant-initialized, so static constructors and destructors can use it.
constinit struct LoadedMaps {
  std::mutex changing;
  std::array<std::atomic<const ObjectMap*>, 64> slots{};
  std::atomic<int> count{0};
  std::atomic<uint32_t> changes{1};

  void add(const ObjectMap* map) {
    std::lock_guard lock(changing);
    int at = count;
    while (at > 0 && !slots[at - 1]) --at;
    if (at == static_cast<int>(slots.size())) std::terminate();
    slots[at] = map;
    count = at + 1;
    ++changes;
  }
  void remove(const ObjectMap* map) {
    std::lock_guard lock(changing);
    for (auto& slot : slots)
      if (slot == map) slot = nullptr;
    ++changes;
  }
  template <class Visit>
  void newestFirst(Visit&& visit) const {
    for (int i = count.load(std::memory_order_acquire); i-- > 0;)
      if (const ObjectMap* map = slots[i].load(std::memory_order_acquire))
        if (!visit(*map)) return;
  }
} loadedMaps;

IClassFactory* findOwnFactory(const Guid& clsid) noexcept {
  IClassFactory* factory = nullptr;
  loadedMaps.newestFirst([&](const ObjectMap& map) { return !(factory = map.find(clsid)); });
  return factory;
}

// The factories that hosts have registered. The library's own classes are looked up first, without the lock.
struct HostFactories {
  struct Hash {
    size_t operator()(const Guid& id) const noexcept { return id.Data1; }
  };
  struct InCategory {
    Guid category, clsid;
    bool operator==(const InCategory&) const = default;
  };
  std::shared_mutex lock;
  std::unordered_map<Guid, Ref<IClassFactory>, Hash> byClass;
  std::vector<InCategory> categories;  // in the order of registration

  Ref<IClassFactory> find(const Guid& clsid) noexcept {
    std::shared_lock reading(lock);
    const auto found = byClass.find(clsid);
    return found == byClass.end() ? nullptr : found->second;
  }
} hostFactories;

// Loads the library that has most of the classes, unless the process has it already. A program that was linked with
// --as-needed may lack it, because it references none of its symbols. If the host has loaded it, the host can still
// unload it.
bool loadMainLibrary() noexcept {
  void* const loaded = dlopen(VORN_MAIN_LIBRARY, RTLD_NOW | RTLD_NOLOAD);
  if (loaded) dlclose(loaded);
  return loaded || dlopen(VORN_MAIN_LIBRARY, RTLD_NOW);
}

// Not with `refuse`, because the error manager is a class of the missing library.
void describeMissingLibrary() noexcept {
  static_cast<void>(guard([] {
    const std::filesystem::path reason = dlerror();
    const std::u16string text = u"Class not registered [Most classes are in a library that cannot be loaded: " +
                                reason.u16string() +
                                u". Install it in the folder of libvorn-platform.so, or add its folder to "
                                u"LD_LIBRARY_PATH.]";
    Ref<ICreateErrorInfo> info;
    check(CreateErrorInfo(info.out()));
    check(info->SetDescription(text.c_str()));
    check(SetErrorInfo(0, query<IErrorInfo>(info).get()));
  }));
}

}  // namespace

ObjectMap::ObjectMap(std::span<const ClassRow> rows, std::atomic<int32_t>& lockCount)
    : rows_(rows), lockCount_(lockCount) {
  factories_.reserve(rows.size());
  for (const ClassRow& row : rows) factories_.push_back(makeFactory(row, lockCount));
  // A linear scan is faster for a few rows. The hash table is at most half full, which keeps probes short.
  if (rows.size() > 5) {
    slots_.resize(std::max<size_t>(16, std::bit_ceil(2 * rows.size())));
    for (size_t row = rows.size(); row-- > 0;)
      slots_[slotOf(rows[row].clsid)] = {rows[row].clsid, factories_[row].get()};
  }
  loadedMaps.add(this);
}

ObjectMap::~ObjectMap() { loadedMaps.remove(this); }

// Returns the slot that holds the id, or the empty slot where it belongs.
size_t ObjectMap::slotOf(const Guid& clsid) const noexcept {
  const size_t last = slots_.size() - 1;
  size_t at = clsid.Data1 & last;
  while (slots_[at].clsid != clsid && slots_[at].clsid != Guid{}) at = (at + 1) & last;
  return at;
}

IClassFactory* ObjectMap::find(const Guid& clsid) const noexcept {
  if (!slots_.empty()) return slots_[slotOf(clsid)].factory;
  const auto row = std::ranges::find_if(rows_, [&](const ClassRow& each) { return each.clsid == clsid; });
  return row == rows_.end() ? nullptr : factories_[row - rows_.begin()].get();
}

HRESULT ObjectMap::getClassObject(const Guid& clsid, const Guid& iid, void** out) const noexcept {
  IClassFactory* factory = find(clsid);
  return factory ? factory->QueryInterface(iid, out) : CLASS_E_CLASSNOTAVAILABLE;
}

bool ObjectMap::canUnload() const noexcept {
  for (size_t row = 0; row < rows_.size(); ++row)
    if (rows_[row].isSingleton())
      if (auto singleton = query<ISingleton>(factories_[row])) static_cast<void>(singleton->ReleaseIfUnused());
  return lockCount_.load() <= 0;
}

std::vector<Guid> hostClassesOfCategory(const Guid& category) {
  std::vector<Guid> classes;
  std::shared_lock reading(hostFactories.lock);
  for (const auto& each : hostFactories.categories)
    if (each.category == category) classes.push_back(each.clsid);
  return classes;
}

void forEachClass(const std::function<bool(const ClassRow&)>& visit) {
  loadMainLibrary();
  loadedMaps.newestFirst([&](const ObjectMap& map) { return std::ranges::all_of(map.rows(), visit); });
}

uint32_t classTableChanges() noexcept { return loadedMaps.changes.load(std::memory_order_acquire); }

int32_t countLiveObjects() noexcept {
  int32_t count = 0;
  loadedMaps.newestFirst([&](const ObjectMap& map) {
    count += map.lockCount();
    return true;
  });
  return count;
}

HRESULT QxCreateInstance(const Guid& clsid, IUnknown* outer, uint32_t, const Guid& iid, void** out) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (IClassFactory* own = findOwnFactory(clsid)) return own->CreateInstance(outer, iid, out);
  if (const Ref<IClassFactory> factory = hostFactories.find(clsid)) return factory->CreateInstance(outer, iid, out);
  if (!loadMainLibrary()) describeMissingLibrary();
  IClassFactory* loaded = findOwnFactory(clsid);
  return loaded ? loaded->CreateInstance(outer, iid, out) : REGDB_E_CLASSNOTREG;
}

HRESULT QxRegisterClassFactory(const Guid& clsid, IClassFactory* factory) noexcept {
  if (!factory) return E_POINTER;
  if (findOwnFactory(clsid)) return CO_E_OBJISREG;
  return guard([&] {
    std::lock_guard changing(hostFactories.lock);
    return hostFactories.byClass.try_emplace(clsid, factory).second ? S_OK : CO_E_OBJISREG;
  });
}

HRESULT QxUnregisterClassFactory(const Guid& clsid) noexcept {
  decltype(hostFactories.byClass)::node_type removed;  // released after the lock, because that runs the host's code
  std::lock_guard changing(hostFactories.lock);
  removed = hostFactories.byClass.extract(clsid);
  std::erase_if(hostFactories.categories, [&](const auto& each) { return each.clsid == clsid; });
  return removed ? S_OK : REGDB_E_CLASSNOTREG;
}

HRESULT QxRegisterClassInCategory(const Guid& clsid, const Guid& category) noexcept {
  return guard([&] {
    std::lock_guard changing(hostFactories.lock);
    if (!hostFactories.byClass.contains(clsid)) return REGDB_E_CLASSNOTREG;
    const HostFactories::InCategory added{category, clsid};
    if (!std::ranges::count(hostFactories.categories, added)) hostFactories.categories.push_back(added);
    return S_OK;
  });
}

HRESULT QxGetClassOfCategory(const Guid& category, int32_t index, Guid* clsid) noexcept {
  if (!clsid) return E_POINTER;
  if (index < 0) return E_INVALIDARG;
  return guard([&] {
    const std::vector<Guid> classes = classesOfCategory(category);
    if (index >= std::ssize(classes)) return S_FALSE;
    *clsid = classes[index];
    return S_OK;
  });
}

}  // namespace vorn

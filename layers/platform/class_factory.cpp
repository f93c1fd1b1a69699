#include "platform/class_factory.h"

#include <mutex>
#include <thread>
#include <unordered_map>

#include "platform/component.h"
#include "platform/guard.h"

namespace vorn {
namespace {

// Factories live with their library's table and are not counted among its objects.
class PlainFactory : public IClassFactory {
 public:
  PlainFactory(const ClassRow& row, std::atomic<int32_t>& lockCount)
      : make_(row.maker()->make),
        refusal_(row.kind == FactoryKind::Row ? E_INVALIDARG : CLASS_E_NOAGGREGATION),
        lockCount_(lockCount) {}
  virtual ~PlainFactory() = default;

  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    if (!out) return E_POINTER;
    *out = iid == IUnknown::iid || iid == IClassFactory::iid ? static_cast<IClassFactory*>(this) : nullptr;
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() noexcept override { return ++count_; }
  uint32_t Release() noexcept override {
    const uint32_t left = --count_;
    if (left == 0) delete this;
    return left;
  }

  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept override {
    if (!out) return E_POINTER;
    if (outer && iid != IUnknown::iid) return refusal_;
    Unknown* object = nullptr;
    RETURN_IF_FAILED(construct(object));
    if (outer) {
      object->aggregateInto(outer);
      *out = static_cast<IUnknown*>(object);  // the construction reference goes to the outer object
      return S_OK;
    }
    const HRESULT result = object->QueryInterface(iid, out);
    if (failed(result))
      object->Destroy(1);  // nobody ever had it: no final release
    else
      object->dropMakersReference();
    return result;
  }
  HRESULT LockServer(int32_t lock) noexcept override {
    lockCount_ += lock ? 1 : -1;
    return S_OK;
  }

 protected:
  HRESULT construct(Unknown*& object) noexcept {
    return guard([&] { object = make_(); });
  }

 private:
  Unknown* (*make_)();
  HRESULT refusal_;
  std::atomic<int32_t>& lockCount_;
  std::atomic<uint32_t> count_{1};
};

// A singleton that only its factory still holds has this count.
constexpr uint32_t kHeldByFactory = 1;

class SingletonFactory : public PlainFactory, public ISingleton {
 public:
  using PlainFactory::PlainFactory;
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    if (out && iid == ISingleton::iid) {
      *out = static_cast<ISingleton*>(this);
      AddRef();
      return S_OK;
    }
    return PlainFactory::QueryInterface(iid, out);
  }
  uint32_t AddRef() noexcept override { return PlainFactory::AddRef(); }
  uint32_t Release() noexcept override { return PlainFactory::Release(); }

 protected:
  // Recursive: a singleton's constructor may create others.
  std::recursive_mutex lock_;
};

// A thread that ends lets go of its singletons, or every thread that ever failed would leave one, and
// a later thread of the same id would find it.
struct ThreadEnd {
  bool watched = false;
  ~ThreadEnd() {
    if (watched) forgetThreadEverywhere();
  }
};
thread_local ThreadEnd threadEnd;

class PerThreadFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerThreadFactory() override { static_cast<void>(ReleaseIfUnused()); }

  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    std::unique_lock lock(lock_);
    const auto known = objects_.find(std::this_thread::get_id());
    if (known != objects_.end()) return known->second->QueryInterface(iid, out);
    Unknown* object = nullptr;
    RETURN_IF_FAILED(construct(object));
    HRESULT result = object->QueryInterface(iid, out);
    if (succeeded(result)) {
      const HRESULT kept = guard([&] { objects_.emplace(std::this_thread::get_id(), object); });
      if (succeeded(kept)) {
        threadEnd.watched = true;
        return result;
      }
      static_cast<IUnknown*>(*out)->Release();
      *out = nullptr;
      result = kept;
    }
    lock.unlock();
    object->Release();
    return result;
  }

  HRESULT ReleaseIfUnused() noexcept override {
    release([](const Unknown& object) { return object.referenceCount() == kHeldByFactory; });
    return S_OK;
  }
  void forgetThread() noexcept {
    release([](const Unknown&) { return true; });
  }

 private:
  template <class Condition>
  void release(Condition&& condition) noexcept {
    std::unique_lock lock(lock_);
    const auto known = objects_.find(std::this_thread::get_id());
    if (known == objects_.end() || !condition(*known->second)) return;
    Unknown* object = known->second;
    objects_.erase(known);
    lock.unlock();  // its end may call back into the factory
    object->Release();
  }

  std::unordered_map<std::thread::id, Unknown*> objects_;
};

class PerProcessFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerProcessFactory() override { static_cast<void>(ReleaseIfUnused()); }

  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    std::lock_guard lock(lock_);
    if (!object_) RETURN_IF_FAILED(construct(object_));
    return object_->QueryInterface(iid, out);
  }

  HRESULT ReleaseIfUnused() noexcept override {
    Ref<IUnloadNotify> notified;
    Unknown* idle = nullptr;
    {
      std::lock_guard lock(lock_);
      if (!object_) return S_OK;
      const bool unused = object_->referenceCount() == kHeldByFactory;
      notified = query<IUnloadNotify>(static_cast<IUnknown*>(object_));
      if (unused) idle = std::exchange(object_, nullptr);
    }
    if (notified) static_cast<void>(notified->OnUnloadCheck());
    notified = nullptr;
    if (idle) idle->Destroy(1);
    return S_OK;
  }

 private:
  Unknown* object_ = nullptr;
};

}  // namespace

Ref<IClassFactory> makeFactory(const ClassRow& row, std::atomic<int32_t>& lockCount) {
  switch (row.kind) {
    case FactoryKind::PerThread:
      return Ref<IClassFactory>::adopt(new PerThreadFactory(row, lockCount));
    case FactoryKind::PerProcess:
      return Ref<IClassFactory>::adopt(new PerProcessFactory(row, lockCount));
    case FactoryKind::Plain:
    case FactoryKind::Row:
      break;
  }
  return Ref<IClassFactory>::adopt(new PlainFactory(row, lockCount));
}

void forgetThread(IClassFactory& factory) noexcept { static_cast<PerThreadFactory&>(factory).forgetThread(); }

}  // namespace vorn

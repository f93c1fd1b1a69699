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
    object->aggregateInto(outer);
    // The construction reference goes out with the interface: nobody has to count.
    *out = iid == IUnknown::iid ? static_cast<IUnknown*>(object) : nullptr;
    if (*out || (object->findInterface(iid, out) && *out)) return S_OK;
    const HRESULT result = object->QueryInterface(iid, out);
    if (failed(result))
      object->Destroy(1);  // nobody ever had it: no final release
    else
      object->Release();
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

  HRESULT CreateInstance(IUnknown* outer, const Guid& iid, void** out) noexcept final {
    if (!out) return E_POINTER;
    *out = nullptr;
    return outer ? CLASS_E_NOAGGREGATION : getInstance(iid, out);
  }

 protected:
  virtual HRESULT getInstance(const Guid& iid, void** out) noexcept = 0;
  // Whether nobody but the factory holds it.
  static bool isIdle(const Unknown& object) noexcept { return object.referenceCount() == 1; }
};

class PerThreadFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerThreadFactory() override {
    release(false);
    for (auto& [thread, object] : objects_) static_cast<void>(object.detach());  // not for this thread to end
  }

  HRESULT ReleaseIfUnused() noexcept override {
    release(false);
    return S_OK;
  }
  // The calling thread's object leaves when it is idle, or when the thread ends.
  void release(bool threadEnds) noexcept {
    Ref<Unknown> gone;  // ends outside the lock: it may call back into the factory
    std::lock_guard locked(lock_);
    const auto mine = objects_.find(std::this_thread::get_id());
    if (mine == objects_.end() || !(threadEnds || isIdle(*mine->second))) return;
    gone = std::move(mine->second);
    objects_.erase(mine);
  }

 private:
  HRESULT getInstance(const Guid& iid, void** out) noexcept override {
    if (const Ref<Unknown> known = ofThisThread()) return known->QueryInterface(iid, out);
    Ref<Unknown> made;  // kept only once it is whole: its constructor may ask whether the library is used
    RETURN_IF_FAILED(construct(*made.out()));
    RETURN_IF_FAILED(made->QueryInterface(iid, out));
    const HRESULT kept = guard([&] {
      forgetThreadAtItsEnd();
      std::lock_guard locked(lock_);
      objects_.emplace(std::this_thread::get_id(), made);
    });
    if (failed(kept)) static_cast<IUnknown*>(std::exchange(*out, nullptr))->Release();
    return kept;
  }
  Ref<Unknown> ofThisThread() noexcept {
    std::lock_guard locked(lock_);
    const auto mine = objects_.find(std::this_thread::get_id());
    return mine == objects_.end() ? nullptr : mine->second;
  }

  // Or every thread that ever failed would leave a singleton, and a later one of the same id find it.
  static void forgetThreadAtItsEnd() {
    thread_local const struct End {
      ~End() { forgetThreadEverywhere(); }
    } end;
  }

  std::mutex lock_;
  std::unordered_map<std::thread::id, Ref<Unknown>> objects_;
};

class PerProcessFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerProcessFactory() override { static_cast<void>(ReleaseIfUnused()); }

  HRESULT ReleaseIfUnused() noexcept override {
    Ref<IUnloadNotify> notified;
    Unknown* idle = nullptr;
    {
      std::lock_guard locked(lock_);
      if (!object_) return S_OK;
      const bool unused = isIdle(*object_);
      notified = query<IUnloadNotify>(static_cast<IUnknown*>(object_));
      if (unused) idle = std::exchange(object_, nullptr);
    }
    if (notified) static_cast<void>(notified->OnUnloadCheck());
    notified = nullptr;
    if (idle) idle->Destroy(1);
    return S_OK;
  }

 private:
  HRESULT getInstance(const Guid& iid, void** out) noexcept override {
    std::lock_guard locked(lock_);
    if (!object_) RETURN_IF_FAILED(construct(object_));
    return object_->QueryInterface(iid, out);
  }

  std::recursive_mutex lock_;  // its constructor may create others and ask whether the library is used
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

void forgetThread(IClassFactory& factory) noexcept { static_cast<PerThreadFactory&>(factory).release(true); }

}  // namespace vorn

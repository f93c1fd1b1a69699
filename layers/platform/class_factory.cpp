#include "platform/class_factory.h"

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn {
namespace {

// A factory lives as long as its ObjectMap and does not count as a live object of the library.
class PlainFactory : public IClassFactory {
 public:
  PlainFactory(const ClassRow& row, std::atomic<int32_t>& lockCount)
      : make_(row.maker()->make),
        aggregationError_(row.kind == FactoryKind::Row ? E_INVALIDARG : CLASS_E_NOAGGREGATION),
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
    if (outer && iid != IUnknown::iid) return aggregationError_;
    Unknown* object = nullptr;
    RETURN_IF_FAILED(construct(object));
    object->aggregateInto(outer);
    // Hand the object's initial reference to the caller, which saves an AddRef and a Release.
    *out = iid == IUnknown::iid ? static_cast<IUnknown*>(object) : nullptr;
    if (*out || (object->findInterface(iid, out) && *out)) return S_OK;
    const HRESULT result = object->QueryInterface(iid, out);
    if (failed(result))
      object->Destroy(1);  // never handed out, so FinalRelease is skipped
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
  HRESULT aggregationError_;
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
    RETURN_IF_FAILED(clearOut(out));
    return outer ? CLASS_E_NOAGGREGATION : getInstance(iid, out);
  }

 protected:
  virtual HRESULT getInstance(const Guid& iid, void** out) noexcept = 0;
  // Returns whether the factory holds the only reference.
  static bool isIdle(const Unknown& object) noexcept { return object.referenceCount() == 1; }
};

// Each thread owns its instances and releases them when it exits. No lock is needed, and an exiting thread
// never touches the factory, which another thread may be destroying.
class PerThreadFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerThreadFactory() override { static_cast<void>(ReleaseIfUnused()); }

  HRESULT ReleaseIfUnused() noexcept override {
    const auto mine = find();
    if (mine == kept().end() || !isIdle(*mine->object)) return S_OK;
    const Ref<Unknown> unused = std::move(mine->object);  // released last: it may call back into the factory
    kept().erase(mine);
    return S_OK;
  }

 private:
  struct Kept {
    std::weak_ptr<PerThreadFactory> factory;
    Ref<Unknown> object;
    ~Kept() {
      if (factory.expired()) static_cast<void>(object.detach());  // the library may be unloaded
    }
  };
  static std::list<Kept>& kept() noexcept { return ofThisThread<std::list<Kept>>(); }
  std::list<Kept>::iterator find() const noexcept {
    return std::ranges::find_if(kept(), [this](const Kept& each) {
      return !each.factory.owner_before(alive_) && !alive_.owner_before(each.factory);
    });
  }

  HRESULT getInstance(const Guid& iid, void** out) noexcept override {
    if (const auto mine = find(); mine != kept().end()) return mine->object->QueryInterface(iid, out);
    Ref<Unknown> made;  // stored only after construction, because the constructor may call canUnload
    RETURN_IF_FAILED(construct(*made.out()));
    RETURN_IF_FAILED(made->QueryInterface(iid, out));
    const HRESULT result = guard([&] { kept().push_back({alive_, made}); });
    if (failed(result)) static_cast<IUnknown*>(std::exchange(*out, nullptr))->Release();
    return result;
  }

  const std::shared_ptr<PerThreadFactory> alive_{this,
                                                 [](PerThreadFactory*) {}};  // non-owning; expires with the factory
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

  std::recursive_mutex lock_;  // the object's constructor may create other objects or call canUnload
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

}  // namespace vorn

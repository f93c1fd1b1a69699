#include "platform/class_factory.h"

#include <algorithm>
#include <list>
#include <memory>
#include <mutex>

#include "platform/component.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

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

// The threads keep the objects and take them along when they end: so no lock is needed, and a thread
// that ends touches no factory, which may be going at that moment.
class PerThreadFactory final : public SingletonFactory {
 public:
  using SingletonFactory::SingletonFactory;
  ~PerThreadFactory() override { static_cast<void>(ReleaseIfUnused()); }

  HRESULT ReleaseIfUnused() noexcept override {
    const auto mine = find();
    if (mine == kept().end() || !isIdle(*mine->object)) return S_OK;
    const Ref<Unknown> gone = std::move(mine->object);  // ends last: it may call back into the factory
    kept().erase(mine);
    return S_OK;
  }

 private:
  struct Kept {
    std::weak_ptr<PerThreadFactory> factory;
    Ref<Unknown> object;
    ~Kept() {
      if (factory.expired()) static_cast<void>(object.detach());  // its code went with its library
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
    Ref<Unknown> made;  // kept only once it is whole: its constructor may ask whether the library is used
    RETURN_IF_FAILED(construct(*made.out()));
    RETURN_IF_FAILED(made->QueryInterface(iid, out));
    const HRESULT result = guard([&] { kept().push_back({alive_, made}); });
    if (failed(result)) static_cast<IUnknown*>(std::exchange(*out, nullptr))->Release();
    return result;
  }

  const std::shared_ptr<PerThreadFactory> alive_{this, [](PerThreadFactory*) {}};  // owns nothing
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

}  // namespace vorn

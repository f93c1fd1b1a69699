/*
 * Answers the interface queries that a class's own list leaves open and fills the thread's error
 * information. QueryInterface tries findInterface first and falls back to InternalQueryInterface,
 * which hands out the object's identity, the Unknown itself or a newly made tear-off. A tear-off
 * counts its own references, holds one on its owner and sends queries back to it.
 */
#include "platform/component.h"

#include "platform/failure.h"
#include "platform/system/registry.h"
#include "platform/system/resources.h"

namespace vorn {
namespace {

// A small object that implements a rarely used interface for its owner, so that the owner needs no vtable
// pointer for it. It is created by QueryInterface and holds a reference to the owner.
template <class I>
class TearOff : public I {
 public:
  explicit TearOff(Unknown& owner) : owner_(owner) { owner_.AddRef(); }
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override { return owner_.QueryInterface(iid, out); }
  uint32_t AddRef() noexcept override { return ++count_; }
  uint32_t Release() noexcept override {
    const uint32_t left = --count_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  // Gives back the reference taken in the constructor, which may destroy the owner.
  virtual ~TearOff() { owner_.Release(); }
  Unknown& owner_;

 private:
  std::atomic<uint32_t> count_{1};
};

struct ErrorInfoImpl final : TearOff<ISupportErrorInfo> {
  using TearOff::TearOff;
  HRESULT InterfaceSupportsErrorInfo(const Guid&) noexcept override { return S_OK; }
};

struct ClassIDImpl final : TearOff<IClassID> {
  using TearOff::TearOff;
  HRESULT GetCLSID(Guid* clsid) noexcept override { return owner_.GetClassID(clsid); }
  HRESULT GetProgID(BSTR* progId) noexcept override {
    if (!progId) return E_POINTER;
    Guid clsid;
    if (failed(GetCLSID(&clsid))) return E_FAIL;
    char16_t* text = nullptr;
    RETURN_IF_FAILED(ProgIDFromCLSID(clsid, &text));
    *progId = SysAllocString(text);
    // SysAllocString has made its copy by now, so the text is freed whether or not that succeeded.
    CoTaskMemFree(text);
    return *progId ? S_OK : E_OUTOFMEMORY;
  }
};

template <class T>
HRESULT tearOff(Unknown& owner, void** out) noexcept {
  // The new object's count starts at 1, and that reference belongs to the caller.
  return guard([&] { *out = new T(owner); });
}

}  // namespace

HRESULT Unknown::QueryInterface(const Guid& iid, void** out) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  // No list contains these two ids, so searching a long one for them would only take time.
  if (iid == IUnknown::iid || iid == implementationId || !findInterface(iid, out))
    return InternalQueryInterface(iid, out);
  // A Refuse entry matches but stores null, which ends the search here.
  if (!*out) return E_NOINTERFACE;
  controlling()->AddRef();
  return S_OK;
}

HRESULT Unknown::InternalQueryInterface(const Guid& iid, void** out) noexcept {
  if (iid == IUnknown::iid) {
    // Counts on this object even if it is aggregated, because this pointer is the non-delegating
    // IUnknown.
    AddRef();
    *out = static_cast<IUnknown*>(this);
    return S_OK;
  }
  if (iid == implementationId) {
    // implementationOf gives this reference back through controlling(), so it must be taken there
    // too.
    controlling()->AddRef();
    *out = this;
    return S_OK;
  }
  if (iid == ISupportErrorInfo::iid && classInfo().errorSource) return tearOff<ErrorInfoImpl>(*this, out);
  if (iid == IClassID::iid) return tearOff<ClassIDImpl>(*this, out);
  return E_NOINTERFACE;
}

HRESULT Unknown::GetClassID(Guid* clsid) noexcept {
  if (!clsid) return E_POINTER;
  if (classInfo().clsid != Guid{}) *clsid = classInfo().clsid;
  return S_OK;
}

// Returns result on every path, so a failure to build the error information does not hide the
// original error.
HRESULT Unknown::RaiseComError(HRESULT result, uint32_t messageId, const char16_t* text, const Guid& iid) noexcept {
  Ref<ICreateErrorInfo> error;
  if (failed(CreateErrorInfo(error.out()))) return result;
  const std::u16string_view description = text ? text : loadString(messageId);
  // With neither a text nor a resource string, the thread's earlier error information stays. A
  // text that is empty but not null is still recorded.
  if (!text && description.empty()) return result;
  static_cast<void>(error->SetGUID(iid));
  static_cast<void>(error->SetHelpFile(classInfo().helpFile));
  static_cast<void>(error->SetHelpContext(0));
  static_cast<void>(error->SetDescription(BString::tryCopy(description)));
  static_cast<void>(error->SetSource(classInfo().errorSource));
  if (auto info = query<IErrorInfo>(error)) static_cast<void>(SetErrorInfo(0, info.get()));
  return result;
}

}  // namespace vorn

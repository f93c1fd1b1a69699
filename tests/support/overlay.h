// Gives a real table or workspace an interface that it lacks, or replaces one, to act as another back end.
#pragma once

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// While an overlay exists, it is the outer object of `target` and supplies interface I. The overlays of one object
// must be destroyed in reverse order.
template <class I>
class Overlay : public I {
 public:
  template <class J>
  explicit Overlay(const Ref<J>& target) {
    void* implementation = nullptr;
    check(target->QueryInterface(Unknown::implementationId, &implementation));
    target_ = Ref<Unknown>::adopt(static_cast<Unknown*>(implementation));
    next_ = target_->controlling();
    target_->aggregateInto(this);
  }
  virtual ~Overlay() { target_->aggregateInto(next_ == target_.get() ? nullptr : next_); }

  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    const bool isThis = iid == I::iid || iid == IUnknown::iid;
    return isThis ? answer(reinterpret_cast<I**>(out), this) : next_->QueryInterface(iid, out);
  }
  uint32_t AddRef() noexcept override { return target_->AddRef(); }
  uint32_t Release() noexcept override { return target_->Release(); }

 private:
  Ref<Unknown> target_;
  IUnknown* next_;
};

// Hides interface I.
template <class I>
struct Without : Overlay<IUnknown> {
  using Overlay::Overlay;
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    if (iid == I::iid) return *out = nullptr, E_NOINTERFACE;
    return Overlay::QueryInterface(iid, out);
  }
};

}  // namespace vorn

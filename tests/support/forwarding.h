// Base classes for test objects that add interfaces to a real object, or replace some of its interfaces.
//
//   class Hooks final : public Implements<Hooks, IRowEvents, Extends<Aggregating>> {
//     Hooks() : Implements(CLSID_Object) {}
#pragma once

#include "platform/component.h"
#include "platform/failure.h"

namespace vorn {

// Forwards the interfaces that a wrapper does not list to the wrapped object.
template <class I>
class Forwarding : public Unknown {
 public:
  explicit Forwarding(Ref<I> inner) : inner_(std::move(inner)) {}
  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    return succeeded(Unknown::InternalQueryInterface(iid, out)) ? S_OK : inner_->QueryInterface(iid, out);
  }

 protected:
  Ref<I> inner_;
};

// Creates the wrapped object by class id and aggregates it, as a host's own class does.
class Aggregating : public Forwarding<IUnknown> {
 public:
  explicit Aggregating(const Guid& clsid) : Forwarding(nullptr) {
    check(QxCreateInstance(clsid, controlling(), kAnyContext, IUnknown::iid, reinterpret_cast<void**>(inner_.out())));
  }
};

}  // namespace vorn

// The base of every component class.
//
//   class Field final : public Implements<Field,          // the order in which interfaces answer
//       IFieldNative, Also<IField, IFieldEdit>, IFieldEdit, IModelInfo> {
//    public:
//     static constexpr ClassInfo about{.clsid = CLSID_Field, .name = u"Field"};
//     ...
//
// A class lists its interfaces and writes their operations; counting, aggregation, asking for
// interfaces, identity and the module's lock count come from here.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <new>
#include <type_traits>

#include <vorn/ref.h>
#include <vorn/unknown.h>

#include "platform/class_table.h"

namespace vorn {

// The object's own unknown, which does not delegate: an outer object holds it.
struct IVORNInternalUnknown : IUnknown {
  virtual const char16_t* GetClassName() const noexcept = 0;
  virtual void Destroy(uint32_t flags) noexcept = 0;  // bit 0: free the memory too
  virtual HRESULT GetClassID(Guid* clsid) noexcept = 0;
  virtual void FinalRelease() noexcept = 0;
};

class Unknown : public IVORNInternalUnknown {
 public:
  Unknown(const Unknown&) = delete;
  Unknown& operator=(const Unknown&) = delete;

  // The interfaces that the class lists, not counted yet. False when it doesn't know the id; null when
  // it refuses it.
  virtual bool findInterface(const Guid&, void**) noexcept { return false; }
  // What every object answers besides. A class that has more to offer overrides it and asks here first.
  virtual HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept;
  virtual const ClassInfo& classInfo() const noexcept = 0;
  // Lets go of what is held, once, before the object is destroyed.
  void FinalRelease() noexcept override {}

  HRESULT QueryInterface(const Guid& iid, void** out) noexcept final;
  uint32_t AddRef() noexcept final { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t Release() noexcept final {
    // The only reference is nobody else's to count: that saves the lock.
    if (referenceCount() != 1)
      if (const uint32_t left = count_.fetch_sub(1, std::memory_order_acq_rel) - 1) return left;
    // Whoever ends may still hand itself out, as to disconnect: that must not end it once more.
    count_.store(kEnding, std::memory_order_relaxed);
    FinalRelease();
    Destroy(1);
    return 0;
  }
  const char16_t* GetClassName() const noexcept override { return classInfo().name; }
  HRESULT GetClassID(Guid* clsid) noexcept override;
  void Destroy(uint32_t flags) noexcept final {
    if (flags & 1)
      delete this;
    else
      this->~Unknown();
  }

  // Answers the object itself to those who know its class; see implementationOf.
  static constexpr Guid implementationId{"F0AD3BC4-B3C4-476A-B7B9-AF68D6474253"};

  // The unknown that counts for everybody outside: the outer object's when there is one.
  IUnknown* controlling() noexcept { return outer_ ? outer_ : this; }
  // Before the object is handed to anybody; not counted, since the outer object outlives it.
  void aggregateInto(IUnknown* outer) noexcept { outer_ = outer; }
  uint32_t referenceCount() const noexcept { return count_.load(std::memory_order_acquire); }

  // Reports a failure through the class's own error source and help file and returns it.
  HRESULT RaiseComError(HRESULT result, uint32_t messageId, const char16_t* text, const Guid& iid) noexcept;

 protected:
  VORN_OF_THIS_LIBRARY Unknown() noexcept { ModuleLockCount.fetch_add(1, std::memory_order_relaxed); }
  VORN_OF_THIS_LIBRARY virtual ~Unknown() { ModuleLockCount.fetch_sub(1, std::memory_order_release); }

 private:
  static constexpr uint32_t kEnding = 1u << 30;

  IUnknown* outer_ = nullptr;
  std::atomic<uint32_t> count_{1};
};

// One interface of a class: its IUnknown operations go to whoever counts for the object.
template <class Self, class I>
class Face : public I {
 public:
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept final {
    return unknown().controlling()->QueryInterface(iid, out);
  }
  uint32_t AddRef() noexcept final { return unknown().controlling()->AddRef(); }
  uint32_t Release() noexcept final { return unknown().controlling()->Release(); }

 private:
  Unknown& unknown() noexcept { return static_cast<Self&>(*this); }
};

// --- Entries of an interface list besides plain interfaces --------------------------------------

// A is answered with the pointer of B, which continues A's operations.
template <class A, class B>
struct Also {};
// I is answered only while the class's `bool offers(const I*)` says so.
template <class I>
struct When {};
// I is refused, though a base class would answer it.
template <class I>
struct Refuse {};
// The class goes on with what another class implements; stands last in the list.
template <class Base>
struct Extends {};

namespace component {

// What an entry adds to the class: operations, and the pointer that answers the id of Interface.
template <class Self, class I>
struct Part : Face<Self, I> {
  using Interface = I;
  static I* pointer(Face<Self, I>& self) noexcept { return &self; }
};
// An entry that brings the interface's operations along; see core/persistence/stream_form.h.
template <class Self, class Entry>
requires requires { typename Entry::template Body<Self>; }
struct Part<Self, Entry> : Entry::template Body<Self> {
  using Interface = typename Entry::Interface;
  static Interface* pointer(Face<Self, Interface>& self) noexcept { return &self; }
};
template <class Self, class A, class B>
struct Part<Self, Also<A, B>> {
  using Interface = A;
  static A* pointer(Face<Self, B>& self) noexcept { return &self; }
};
template <class Self, class Entry>
struct Part<Self, When<Entry>> : Part<Self, Entry> {
  static bool isOffered(const Self& self) noexcept {
    return self.offers(static_cast<const typename Part<Self, Entry>::Interface*>(nullptr));
  }
};
template <class Self, class I>
struct Part<Self, Refuse<I>> {
  using Interface = I;
  static I* pointer(Unknown&) noexcept { return nullptr; }
};
template <class Self, class Base>
struct Part<Self, Extends<Base>> {};

template <class Part, class Self>
bool answers(Self& self, const Guid& iid, void** out) noexcept {
  if constexpr (requires { typename Part::Interface; }) {
    if (iid != Part::Interface::iid) return false;
    if constexpr (requires { Part::isOffered(self); })
      if (!Part::isOffered(self)) return false;
    *out = Part::pointer(self);
    return true;
  }
  return false;
}

template <class... Entries>
struct BaseOf {
  using type = Unknown;
};
template <class First, class... Rest>
struct BaseOf<First, Rest...> : BaseOf<Rest...> {};
template <class Base>
struct BaseOf<Extends<Base>> {
  using type = Base;
};

}  // namespace component

// The class table sees only the declaration of this function, and the linker joins the two.
template <class T>
[[gnu::used]] const ClassMaker* classMaker() noexcept {
  static_assert(std::is_default_constructible_v<T>,
                "A class with a class id needs a public default constructor, or `.isCreatable = false`.");
  static constexpr ClassMaker maker{T::about, []() -> Unknown* { return new T; }};
  return &maker;
}

namespace component {

// Implements names `maker<Self>`, so that the compiler emits classMaker<Self> in the class's own file.
// The detour through a function delays the test until Self is complete.
template <class T>
[[gnu::used]] decltype(ClassRow::maker) makerIfCreatable() noexcept {
  if constexpr (T::about.clsid != Guid{} && T::about.isCreatable)
    return classMaker<T>;
  else
    return nullptr;
}
template <class T>
[[gnu::used]] inline constexpr decltype(&makerIfCreatable<T>) maker = makerIfCreatable<T>;
template <auto&>
struct Compiled {};

}  // namespace component

template <class Self, class... Entries>
class Implements : public component::BaseOf<Entries...>::type, public component::Part<Self, Entries>... {
  using Base = typename component::BaseOf<Entries...>::type;

 public:
  using Base::Base;

  bool findInterface(const Guid& iid, void** out) noexcept override {
    Self& self = static_cast<Self&>(*this);
    return (component::answers<component::Part<Self, Entries>>(self, iid, out) || ...) || Base::findInterface(iid, out);
  }
  const ClassInfo& classInfo() const noexcept override { return Self::about; }

  // Who knows the class may hold its objects by it: Ref<Self>.
  using Unknown::AddRef;
  using Unknown::Release;

 private:
  using Maker = component::Compiled<component::maker<Self>>;
};

// The object behind an interface when it is of class T, not counted; null for anybody else's. Only
// objects of one class reach each other's members this way. A class that others extend says which
// of them it means.
template <class T>
[[nodiscard]] T* implementationOf(IUnknown* object, const Guid& clsid = T::about.clsid) noexcept {
  void* out = nullptr;
  if (!object || failed(object->QueryInterface(Unknown::implementationId, &out))) return nullptr;
  auto* found = static_cast<Unknown*>(out);
  found->controlling()->Release();
  return found->classInfo().clsid == clsid ? static_cast<T*>(found) : nullptr;
}

// Makes an object for somebody who knows its class, and hands out the interface I.
template <class T, class I, class... Arguments>
[[nodiscard]] Ref<I> make(Arguments&&... arguments) {
  return Ref<I>::adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace vorn

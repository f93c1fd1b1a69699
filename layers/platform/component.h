// The base of every component class.
//
//   class Field final : public Implements<Field,          // QueryInterface searches the list in order
//       IFieldNative, Also<IField, IFieldEdit>, IFieldEdit, IModelInfo> {
//    public:
//     static constexpr ClassInfo about{.clsid = CLSID_Field, .name = u"Field"};
//     ...
//
// A class lists its interfaces and implements their methods. Implements supplies QueryInterface, reference
// counting, aggregation, object identity and the library's count of live objects.
//
// Each item of the list is called an entry. An entry is an interface, one of the modifiers below (Also, When,
// Refuse, Extends), or a struct that names an interface and implements it for any class:
//
//   struct AlwaysValid {
//     using Interface = IValidate;
//     template <class Self>
//     struct Body : Face<Self, IValidate> { ... };  // becomes a base class of Self
//   };
//
// Reference counting is thread-safe. A class's own state is not, unless the class says so.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>
#include <cstdint>
#include <exception>
#include <new>
#include <type_traits>

#include <vorn/ref.h>
#include <vorn/unknown.h>

#include "platform/class_table.h"

namespace vorn {

// An object's non-delegating IUnknown. When the object is aggregated, the outer object holds this pointer; all
// other interfaces of the object forward their IUnknown methods to the outer object.
struct IVORNInternalUnknown : IUnknown {
  virtual const char16_t* GetClassName() const noexcept = 0;
  virtual void Destroy(uint32_t flags) noexcept = 0;  // if bit 0 is set, also frees the memory
  virtual HRESULT GetClassID(Guid* clsid) noexcept = 0;
  virtual void FinalRelease() noexcept = 0;
};

// The non-template part of Implements. A new object has one reference, which belongs to its creator.
class Unknown : public IVORNInternalUnknown {
 public:
  Unknown(const Unknown&) = delete;
  Unknown& operator=(const Unknown&) = delete;

  // Looks `iid` up in the class's interface list, without calling AddRef. Returns false if it is not listed.
  // For a Refuse entry, returns true and stores null.
  virtual bool findInterface(const Guid&, void**) noexcept { return false; }
  // Handles the ids that findInterface does not know: IUnknown, IClassID, ISupportErrorInfo and
  // implementationId. An override that adds interfaces calls this first.
  virtual HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept;
  virtual const ClassInfo& classInfo() const noexcept = 0;
  // Called once when the last reference is released, before the destructor. The object is still complete, so an
  // override may call virtual methods and pass `this` to other objects.
  void FinalRelease() noexcept override {}

  HRESULT QueryInterface(const Guid& iid, void** out) noexcept final;
  uint32_t AddRef() noexcept final { return addTo(count_, 1, std::memory_order_relaxed); }
  uint32_t Release() noexcept final {
    // No other thread can change the count of a sole reference, so that case skips the atomic decrement.
    if (referenceCount() != 1)
      if (const uint32_t left = addTo(count_, -1, std::memory_order_acq_rel)) return left;
    // FinalRelease may AddRef and Release this object; pin the count so that it is not destroyed twice.
    count_.store(kPinnedCount, std::memory_order_relaxed);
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

  // QueryInterface for this id returns the Unknown itself; see implementationOf.
  static constexpr Guid implementationId{"F0AD3BC4-B3C4-476A-B7B9-AF68D6474253"};

  // Returns the IUnknown that holds the object's identity and reference count: the outer object if this one is
  // aggregated, otherwise this object.
  IUnknown* controlling() noexcept { return outer_ ? outer_ : this; }
  // Call this before the object is shared. The pointer is non-owning, because the outer object owns this one.
  void aggregateInto(IUnknown* outer) noexcept { outer_ = outer; }
  uint32_t referenceCount() const noexcept { return count_.load(std::memory_order_acquire); }

  // Replaces the thread's error information, using the class's error source and help file, and returns
  // `result`. The description is `text` or, if that is null, the string resource `messageId`.
  HRESULT RaiseComError(HRESULT result, uint32_t messageId, const char16_t* text, const Guid& iid) noexcept;

 protected:
  VORN_OF_THIS_LIBRARY Unknown() noexcept : libraryCount_(ModuleLockCount) {
    addTo(libraryCount_, 1, std::memory_order_relaxed);
  }
  virtual ~Unknown() { addTo(libraryCount_, -1, std::memory_order_release); }

 private:
  static constexpr uint32_t kPinnedCount = 1u << 30;

  // Returns the new count. Like std::shared_ptr, it avoids the locked instruction until the process starts a thread.
  template <class T>
  static T addTo(std::atomic<T>& count, int change, std::memory_order order) noexcept {
    if (!__libc_single_threaded) return count.fetch_add(change, order) + change;
    const T sum = count.load(std::memory_order_relaxed) + change;
    count.store(sum, std::memory_order_relaxed);
    return sum;
  }

  // The count of the library that constructed the object. The destructor may be another library's copy.
  std::atomic<int32_t>& libraryCount_;
  IUnknown* outer_ = nullptr;
  std::atomic<uint32_t> count_{1};
};

// Derives from interface I and forwards its IUnknown methods to the controlling unknown of Self.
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

// --- Modifiers for the interface list -----------------------------------------------------------

// QueryInterface for A returns the pointer of B, which derives from A and must be listed too.
template <class A, class B>
struct Also {};
// The object exposes I only while its `bool offers(const I*) const` returns true. I may be any entry.
template <class I>
struct When {};
// QueryInterface for I fails, even if a later entry or a base class implements it.
template <class I>
struct Refuse {};
// The class derives from the component class Base and inherits its interfaces. This must be the last entry.
template <class Base>
struct Extends {};

// An entry that implements several interfaces is itself listed for the first of them. From lists each of the others,
// so that they can be at different positions; see rows/feature/feature_entry.h.
template <class Entry, class I>
requires std::is_base_of_v<I, Entry>
using From = Also<I, I>;

// The base of an entry that serves a single class, Owner. Such an entry is an ordinary class, so its methods can
// be defined in a source file. Base may already implement some methods of I. See storage/table/table_entry.h.
template <class Owner, class Entry, class I, class Base = Face<Owner, I>>
class EntryOf : public Base {
 public:
  using Interface = I;
  template <class>
  using Body = Entry;
};

namespace component {

// The base class that an entry contributes to Self. `Interface` is the interface that it exposes, and `pointer`
// returns what QueryInterface yields for it. The primary template handles a plain interface.
template <class Self, class I>
struct EntryBase : Face<Self, I> {
  using Interface = I;
  static I* pointer(Face<Self, I>& self) noexcept { return &self; }
};
// An entry with its own method bodies, such as Cloned in framework/cloning/cloning.h.
template <class Self, class Entry>
requires requires { typename Entry::template Body<Self>; }
struct EntryBase<Self, Entry> : Entry::template Body<Self> {
  using Interface = typename Entry::Interface;
  static Interface* pointer(Face<Self, Interface>& self) noexcept { return &self; }
};
template <class Self, class A, class B>
struct EntryBase<Self, Also<A, B>> {
  using Interface = A;
  static A* pointer(Face<Self, B>& self) noexcept { return &self; }
};
template <class Self, class Entry>
struct EntryBase<Self, When<Entry>> : EntryBase<Self, Entry> {
  static bool isOffered(const Self& self) noexcept {
    return self.offers(static_cast<const typename EntryBase<Self, Entry>::Interface*>(nullptr));
  }
};
template <class Self, class I>
struct EntryBase<Self, Refuse<I>> {
  using Interface = I;
  static I* pointer(Unknown&) noexcept { return nullptr; }
};
template <class Self, class Base>
struct EntryBase<Self, Extends<Base>> {};

// Stores the entry's interface pointer and returns true if the entry handles `iid`.
template <class Entry, class Self>
bool matchEntry(Self& self, const Guid& iid, void** out) noexcept {
  if constexpr (requires { typename Entry::Interface; }) {
    if (iid != Entry::Interface::iid) return false;
    if constexpr (requires { Entry::isOffered(self); })
      if (!Entry::isOffered(self)) return false;
    *out = Entry::pointer(self);
    return true;
  }
  return false;
}

// The class named by an Extends entry, or Unknown if there is none.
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

// A class table sees only the declaration of this function. The linker finds the definition in the class's own
// file, so the table does not need the class's header.
template <class T>
[[gnu::used]] const ClassMaker* classMaker() noexcept {
  static_assert(std::is_default_constructible_v<T>,
                "A class with a class id needs a public default constructor, or `.isCreatable = false`.");
  static constexpr ClassMaker maker{T::about, []() -> Unknown* { return new T; }};
  return &maker;
}

namespace component {

// Implements mentions `maker<Self>`, which makes the compiler emit classMaker<Self> in the class's own file.
// The condition is inside a function so that it is evaluated only when Self is complete.
template <class T>
[[gnu::used]] MakerFunction* makerIfCreatable() noexcept {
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

// Self is the deriving class. It must define `static constexpr ClassInfo about`.
template <class Self, class... Entries>
class Implements : public component::BaseOf<Entries...>::type, public component::EntryBase<Self, Entries>... {
  using Base = typename component::BaseOf<Entries...>::type;

 public:
  using Base::Base;

  bool findInterface(const Guid& iid, void** out) noexcept override {
    Self& self = static_cast<Self&>(*this);
    return (component::matchEntry<component::EntryBase<Self, Entries>>(self, iid, out) || ...) ||
           Base::findInterface(iid, out);
  }
  const ClassInfo& classInfo() const noexcept override { return Self::about; }

  // Resolves the ambiguity between the interfaces, so that Ref<Self> works. These calls count on this object
  // even if it is aggregated.
  using Unknown::AddRef;
  using Unknown::Release;

 private:
  using Maker = component::Compiled<component::maker<Self>>;
};

// Returns a non-owning pointer to the T behind an interface, or null if `object` is null or of another class.
// Classes are told apart by class id alone, so T needs one. To find an object of a class that extends T, pass
// that class's id.
template <class T>
[[nodiscard]] T* implementationOf(IUnknown* object, const Guid& clsid = T::about.clsid) noexcept {
  void* out = nullptr;
  if (!object || failed(object->QueryInterface(Unknown::implementationId, &out))) return nullptr;
  auto* found = static_cast<Unknown*>(out);
  found->controlling()->Release();
  return found->classInfo().clsid == clsid ? static_cast<T*>(found) : nullptr;
}

// Constructs a T directly, without a class factory, and returns its interface I. Throws if allocation or the
// constructor fails.
template <class T, class I, class... Arguments>
[[nodiscard]] Ref<I> make(Arguments&&... arguments) {
  return Ref<I>::adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace vorn

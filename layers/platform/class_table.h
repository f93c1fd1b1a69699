// A class table lists the classes of a library, one constant row for each. Creation by class id, registration
// and the XML reader all use it. See docs/add-a-class.md.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include <vorn/ref.h>

// Each shared library counts its own objects. This attribute hides a symbol that touches the count, so that the
// dynamic linker does not substitute another library's copy.
#define VORN_OF_THIS_LIBRARY [[gnu::visibility("hidden")]]

namespace vorn {

class Unknown;

// The number of this library's live objects plus its LockServer locks. CMake compiles the definition
// (module.cpp) into each library.
VORN_OF_THIS_LIBRARY extern std::atomic<int32_t> ModuleLockCount;

// Static facts about a class. Every component class defines one, named `about`.
struct ClassInfo {
  Guid clsid{};  // zero: the class has no class id
  const char16_t* name = u"Unknown";
  const char16_t* errorSource = nullptr;  // null: the class does not implement ISupportErrorInfo
  const char16_t* helpFile = nullptr;
  const char16_t* xmlType = nullptr;  // the class's type name in XML and JSON documents
  bool isCreatable = true;            // false: the class id only identifies objects that our own code constructs
};

// Connects a row of the class table to its class. component.h defines classMaker<T> for every class
// that can be created by class id; naming any other class in a row is a link error.
struct ClassMaker {
  const ClassInfo& info;
  Unknown* (*make)();  // throws if allocation or the constructor fails
};
template <class T>
const ClassMaker* classMaker() noexcept;
using MakerFunction = const ClassMaker*() noexcept;

enum class FactoryKind : uint8_t {
  Plain,       // creates a new object for every call
  PerThread,   // shares one object within each thread
  PerProcess,  // shares one object among all threads
  Row,         // like Plain, but an invalid aggregation gives E_INVALIDARG, not CLASS_E_NOAGGREGATION
};
enum class Threading : uint8_t { Apartment = 0, Free = 1, Both = 2 };

// One class of a table. `name`, `category` and `threading` are written to the registry.
struct ClassRow {
  const char16_t* name;
  const Guid& clsid;
  MakerFunction& maker;  // a reference, so that no row can be without a class
  FactoryKind kind = FactoryKind::Plain;
  const Guid* category = nullptr;
  Threading threading = Threading::Apartment;

  bool isSingleton() const noexcept { return kind == FactoryKind::PerThread || kind == FactoryKind::PerProcess; }
};

// Implemented by the factories of singletons. ReleaseIfUnused destroys the shared object if only the factory
// still holds it.
struct ISingleton : IUnknown {
  static constexpr Guid iid{"932AB930-A190-11D1-8467-0000F875B9C6"};
  virtual HRESULT ReleaseIfUnused() noexcept = 0;
};

// Maps class ids to factories. Each library builds one from its class table; while the map exists, any code in
// the process can create those classes. The newest map is searched first, so a test can replace a class with
// its own.
class ObjectMap {
 public:
  explicit ObjectMap(std::span<const ClassRow> rows, std::atomic<int32_t>& lockCount = ModuleLockCount);
  ~ObjectMap();
  ObjectMap(const ObjectMap&) = delete;
  ObjectMap& operator=(const ObjectMap&) = delete;

  std::span<const ClassRow> rows() const noexcept { return rows_; }
  // Returns a non-owning pointer, or null if the id is unknown.
  IClassFactory* find(const Guid& clsid) const noexcept;
  HRESULT getClassObject(const Guid& clsid, const Guid& iid, void** out) const noexcept;
  // Releases unused singletons, then returns whether no objects and no locks remain.
  bool canUnload() const noexcept;
  int32_t lockCount() const noexcept { return lockCount_.load(); }
  size_t capacity() const noexcept { return slots_.size(); }

 private:
  struct Slot {
    Guid clsid;  // zero: the slot is empty
    IClassFactory* factory = nullptr;
  };
  size_t slotOf(const Guid& clsid) const noexcept;

  std::span<const ClassRow> rows_;
  std::atomic<int32_t>& lockCount_;
  std::vector<Ref<IClassFactory>> factories_;  // parallel to rows_
  std::vector<Slot> slots_;                    // hash table on the id's first 32 bits; empty for a few rows
};

// Visits the rows of every library, newest first, until `visit` returns false. Loads the main library if it is missing.
void forEachClass(const std::function<bool(const ClassRow&)>& visit);
// Returns the classes that hosts have put into a component category. classesOfCategory (system/registry.h) lists all.
std::vector<Guid> hostClassesOfCategory(const Guid& category);
// Changes whenever an ObjectMap is created or destroyed. Caches of class lookups use it to detect staleness.
uint32_t classTableChanges() noexcept;
// Returns the number of live objects and locks, summed over all ObjectMaps.
int32_t countLiveObjects() noexcept;

}  // namespace vorn

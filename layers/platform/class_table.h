// The classes of a library: one constant row a class, from which activation, registration and the
// XML reader work. See docs/add-a-class.md.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include <vorn/ref.h>

// Every library counts its own objects: what touches the count must not be shared between them.
#define VORN_OF_THIS_LIBRARY [[gnu::visibility("hidden")]]

namespace vorn {

class Unknown;

// Objects that live and locks that are held on this library. Defined once in each, by CMake.
VORN_OF_THIS_LIBRARY extern std::atomic<int32_t> ModuleLockCount;

// What a class says of itself.
struct ClassInfo {
  Guid clsid{};  // none: not created by class id
  const char16_t* name = u"Unknown";
  const char16_t* errorSource = nullptr;  // none: offers no ISupportErrorInfo
  const char16_t* helpFile = nullptr;
  const char16_t* xmlType = nullptr;  // the type name under which XML and JSON documents hold it
  bool isCreatable = true;            // false: the class id only identifies objects that our own code constructs
};

// Connects a row of the class table to its class. component.h defines classMaker<T> for every class
// that can be created by class id; naming any other class in a row is a link error.
struct ClassMaker {
  const ClassInfo& info;
  Unknown* (*make)();  // raises when memory or the constructor fails
};
template <class T>
const ClassMaker* classMaker() noexcept;

enum class FactoryKind : uint8_t {
  Plain,       // a new object every time
  PerThread,   // one object a thread, kept while somebody uses it
  PerProcess,  // one object for all
  Row,         // as Plain, but refuses other interfaces of an aggregated row as a bad argument
};
enum class Threading : uint8_t { Apartment = 0, Free = 1, Both = 2 };

struct ClassRow {
  const char16_t* name;
  const Guid& clsid;
  const ClassMaker* (*maker)() noexcept;  // null: the class is not available
  FactoryKind kind = FactoryKind::Plain;
  const Guid* category = nullptr;
  Threading threading = Threading::Apartment;

  bool built() const noexcept { return maker != nullptr; }
  bool isSingleton() const noexcept { return kind == FactoryKind::PerThread || kind == FactoryKind::PerProcess; }
};

struct ISingleton : IUnknown {
  static constexpr Guid iid{"932AB930-A190-11D1-8467-0000F875B9C6"};
  virtual HRESULT ReleaseIfUnused() noexcept = 0;
};

// Finds the factory of a class id. A library makes one of its rows; while it exists, everybody in
// the process can create these classes. Of several maps the newest answers first, so a test can put
// a class of its own in the place of another.
class ObjectMap {
 public:
  explicit ObjectMap(std::span<const ClassRow> rows, std::atomic<int32_t>& lockCount = ModuleLockCount);
  ~ObjectMap();
  ObjectMap(const ObjectMap&) = delete;
  ObjectMap& operator=(const ObjectMap&) = delete;

  std::span<const ClassRow> rows() const noexcept { return rows_; }
  // Null when the id is unknown or its class isn't built.
  IClassFactory* find(const Guid& clsid) const noexcept;
  HRESULT getClassObject(const Guid& clsid, const Guid& iid, void** out) const noexcept;
  // Lets singleton factories drop what only they still hold, then tells whether nothing is left.
  bool canUnload() const noexcept;
  int32_t lockCount() const noexcept { return lockCount_.load(); }
  size_t capacity() const noexcept { return slots_.size(); }

 private:
  struct Slot {
    Guid clsid;  // none: empty
    IClassFactory* factory = nullptr;
  };
  size_t slotOf(const Guid& clsid) const noexcept;

  std::span<const ClassRow> rows_;
  std::atomic<int32_t>& lockCount_;
  std::vector<Ref<IClassFactory>> factories_;  // one a row
  std::vector<Slot> slots_;                    // by the id's first 32 bits
};

// Walks the rows of every library in the process, newest first, until `visit` answers false.
void forEachClass(const std::function<bool(const ClassRow&)>& visit);
// Another number whenever a library's classes come or go, for those who remember what they found.
uint32_t classTableChanges() noexcept;
// Objects alive and locks held in all of them.
int32_t countLiveObjects() noexcept;

}  // namespace vorn

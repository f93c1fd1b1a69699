// Makes allocations and system calls fail.
#pragma once

#include <cstddef>
#include <cstdint>

namespace vorn {

// What can fail. The system calls of SQLite count with those of the library.
enum class Resource {
  Memory,
  DatabaseMemory,  // SQLite's own
  ProcessMemory,   // the first two together
  // ICU and libxml2, like PROJ, may crash or return wrong results when they run out of memory. This library cannot
  // prevent that.
  TextMemory,  // ICU's
  XmlMemory,   // libxml2's
  Write,
  Sync,
  Rename,
  Unlink,
  // These fail as on file systems that lack them.
  HardLink,
  ConditionalRename,  // renames a file only if nothing has its new name
};

// The calls of one thread that use a resource.
struct ResourceCalls {
  int32_t allowed = 0, failures = 0;  // after the allowed calls, so many fail
  int32_t made = 0;                   // without those that failed
  bool hasRefused = false;
};
inline thread_local ResourceCalls resourceCalls[static_cast<size_t>(Resource::ConditionalRename) + 1];  // by resource

// While this object exists, the calling thread's uses of a resource fail after the first `allowed` ones: all of them,
// or `failures` and no more.
class FailingCalls {
 public:
  explicit FailingCalls(Resource resource, int32_t allowed, int32_t failures = INT32_MAX) noexcept
      : calls_(resourceCalls[static_cast<size_t>(resource)]) {
    calls_ = {.allowed = allowed, .failures = failures};
  }
  ~FailingCalls() { calls_.failures = 0; }
  FailingCalls(const FailingCalls&) = delete;
  FailingCalls& operator=(const FailingCalls&) = delete;

  int32_t made() const noexcept { return calls_.made; }        // without those that failed
  bool refused() const noexcept { return calls_.hasRefused; }  // whether a call has failed

  // The replacements of the real functions ask whether the current call must fail.
  static bool refuse(Resource resource) noexcept {
    ResourceCalls& calls = resourceCalls[static_cast<size_t>(resource)];
    if (calls.failures == 0) return false;
    if (calls.made < calls.allowed) return ++calls.made, false;
    --calls.failures;
    return calls.hasRefused = true;
  }

 private:
  ResourceCalls& calls_;
};

}  // namespace vorn

// Protects the call stack from objects that contain themselves, and from damaged input that is nested too deeply.
// Every function that may call itself through the objects inside an object starts with:
//
//   const Nesting nesting;
//   RETURN_IF_FAILED(nesting.check());
#pragma once

#include <vorn/types.h>

namespace vorn {

// Counts the calls of this thread that have one. All functions share the limit.
class Nesting {
 public:
  Nesting() noexcept;
  ~Nesting();
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;

  [[nodiscard]] HRESULT check() const noexcept;  // E_FAIL if the calls are nested too deeply
};

}  // namespace vorn

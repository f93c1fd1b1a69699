// Protects the call stack from objects that contain themselves, from damaged input that is nested too deeply, and from
// events that cause each other without end.
// Every function that may call itself through the objects inside an object starts with:
//
//   const Nesting nesting;
//   RETURN_IF_FAILED(nesting.check());
#pragma once

#include <vorn/types.h>

namespace vorn {

// Counts the calls of this thread that have one. All functions of a kind share the limit.
class Nesting {
 public:
  enum Kind : uint8_t { Objects, Events };
  explicit Nesting(Kind kind = Objects) noexcept;
  ~Nesting();
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;

  [[nodiscard]] HRESULT check() const noexcept;  // E_FAIL if the calls are nested too deeply

 private:
  const Kind kind_;
};

}  // namespace vorn

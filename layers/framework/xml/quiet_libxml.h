#pragma once

#include <libxml/globals.h>

#include <new>
#include <utility>

namespace vorn::libxml {

// Returns the pointer. Throws std::bad_alloc if it is null.
template <class T>
T* allocated(T* pointer) {
  if (!pointer) throw std::bad_alloc();
  return pointer;
}

// Keeps libxml2 from printing this thread's errors, and from passing them to a handler that the host has set.
class Quiet {
 public:
  Quiet() noexcept = default;
  ~Quiet() {
    generic_ = previousGeneric_;
    structured_ = previousStructured_;
    context_ = previousContext_;
  }
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;

  // Throws std::bad_alloc if memory has run out. libxml2 may then have returned an incomplete result.
  void requireMemory() const {
    if (isMemoryShort_) throw std::bad_alloc();
  }

 private:
  static void ignore(void*, const char*, ...) {}
  static void handle(void* quiet, xmlErrorPtr error) noexcept {
    if (error->code == XML_ERR_NO_MEMORY) static_cast<Quiet*>(quiet)->isMemoryShort_ = true;
  }

  mutable bool isMemoryShort_ = false;  // also set through the pointer below
  xmlGenericErrorFunc& generic_ = xmlGenericError;
  xmlStructuredErrorFunc& structured_ = xmlStructuredError;
  void*& context_ = xmlStructuredErrorContext;
  const xmlGenericErrorFunc previousGeneric_ = std::exchange(generic_, ignore);
  const xmlStructuredErrorFunc previousStructured_ = std::exchange(structured_, handle);
  void* const previousContext_ = std::exchange(context_, this);
};

}  // namespace vorn::libxml

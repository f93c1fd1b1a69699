#pragma once

#include <libxml/globals.h>

#include <utility>

namespace vorn::libxml {

// Keeps libxml2 from printing this thread's errors, and from passing them to a handler that the host has set.
class Quiet {
 public:
  Quiet() noexcept = default;
  ~Quiet() {
    generic_ = previousGeneric_;
    structured_ = previousStructured_;
  }
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;

 private:
  static void ignore(void*, const char*, ...) {}

  xmlGenericErrorFunc& generic_ = xmlGenericError;
  xmlStructuredErrorFunc& structured_ = xmlStructuredError;
  const xmlGenericErrorFunc previousGeneric_ = std::exchange(generic_, ignore);
  const xmlStructuredErrorFunc previousStructured_ = std::exchange(structured_, nullptr);
};

}  // namespace vorn::libxml

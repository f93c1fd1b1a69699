/*
 * Keeps one hook for the whole process in an atomic, so threads can poll while another swaps it.
 */
#include "platform/system/escape_key.h"

#include <atomic>

namespace vorn {
namespace {
std::atomic<EscapeKeyHook> current = nullptr;
}

EscapeKeyHook SetEscapeKeyHook(EscapeKeyHook hook) noexcept { return current.exchange(hook); }

bool takeEscapeKey() noexcept {
  // Loaded once, so that a hook cleared after the test is not called as null.
  const EscapeKeyHook hook = current;
  return hook && hook();
}

}  // namespace vorn

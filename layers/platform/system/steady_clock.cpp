#include "platform/system/steady_clock.h"

#include <atomic>

namespace vorn {
namespace {
std::atomic<SteadyClockHook> steadyClockHook = nullptr;
}

SteadyTime steadyNow() noexcept {
  const SteadyClockHook hook = steadyClockHook;
  return hook ? hook() : std::chrono::steady_clock::now().time_since_epoch();
}

void setSteadyClockHook(SteadyClockHook hook) noexcept { steadyClockHook = hook; }

}  // namespace vorn

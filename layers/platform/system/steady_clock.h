// A clock for measuring intervals, which tests can replace.
#pragma once

#include <chrono>

namespace vorn {

// The time since an arbitrary moment.
using SteadyTime = std::chrono::nanoseconds;
SteadyTime steadyNow() noexcept;

// Makes steadyNow return the hook's value, on every thread. Null restores the system's clock.
using SteadyClockHook = SteadyTime (*)() noexcept;
void setSteadyClockHook(SteadyClockHook hook) noexcept;

}  // namespace vorn

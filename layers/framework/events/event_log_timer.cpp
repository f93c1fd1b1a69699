#include "framework/events/event_log_timer.h"

#include <fmt/format.h>

#include "framework/events/event_log.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

EventLogTimer::EventLogTimer(const Event& event, std::u16string label) : event_(event), label_(std::move(label)) {
  EventLog::Write(event_.type, event_.begin, label_, event_.name);
}

EventLogTimer::~EventLogTimer() {
  for (const auto& [name, time] : steps_) write(name, name, time);
  write(event_.name, event_.end, steadyNow() - start_);
}

void EventLogTimer::write(std::u16string_view name, std::u16string_view text, SteadyTime time) const noexcept {
  static_cast<void>(guard([&] {
    const double milliseconds = std::chrono::duration<double, std::milli>(time).count();
    EventLog::Write(event_.type, std::u16string(text) + toUtf16(fmt::format(": {:.3f} ms", milliseconds)), label_,
                    name);
  }));
}

}  // namespace vorn

// Measures how long a piece of work takes, and each of its steps, and writes the times to the event log.
//
//   EventLogTimer timer({.type = 2, .name = u"Load", .begin = u"BeginLoad", .end = u"EndLoad"}, path);
//   {
//     const auto step = timer.step(u"Parse");  // several steps of one name are added up
//     ...
//   }
#pragma once

#include <map>
#include <string>

#include "platform/system/steady_clock.h"

namespace vorn {

class EventLogTimer {
 public:
  struct Event {
    int32_t type;
    std::u16string_view name, begin, end;
  };
  // The strings of the event must outlive the timer. `label` says what the work is about.
  EventLogTimer(const Event& event, std::u16string label);
  ~EventLogTimer();
  EventLogTimer(const EventLogTimer&) = delete;
  EventLogTimer& operator=(const EventLogTimer&) = delete;

  class Step {
   public:
    ~Step() { total_ += steadyNow() - start_; }
    Step(const Step&) = delete;
    Step& operator=(const Step&) = delete;

   private:
    friend class EventLogTimer;
    explicit Step(SteadyTime& total) noexcept : total_(total) {}
    SteadyTime& total_;
    const SteadyTime start_ = steadyNow();
  };
  [[nodiscard]] Step step(std::u16string_view name) { return Step(steps_[std::u16string(name)]); }

 private:
  void write(std::u16string_view name, std::u16string_view text, SteadyTime time) const noexcept;

  const Event event_;
  const std::u16string label_;
  const SteadyTime start_ = steadyNow();
  std::map<std::u16string, SteadyTime, std::less<>> steps_;
};

}  // namespace vorn

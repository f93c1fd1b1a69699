// The log of the time and memory that filling a spatial cache takes.
#pragma once

#include <optional>
#include <string>

#include <vorn/results.h>

#include "framework/files/log_file.h"
#include "platform/system/steady_clock.h"

namespace vorn {

// Writes nothing unless the user's setting switches it on. The file stays open from the first `started` until
// `finished`, so the fill after a cancelled or failed one continues the same block.
class BuildLog {
 public:
  BuildLog() noexcept;

  void started(std::u16string_view className);
  void progressed(int32_t features);
  void finished(int32_t features);
  void cancelled();
  void failed(HRESULT result);  // leaves the thread's error information as it is
  void emptied();

 private:
  enum class Clock { Shown, Omitted };
  void writeTiming(const std::string& message, Clock clock = Clock::Shown);

  const bool isOn_;
  std::optional<LogFile> file_;
  std::string className_;
  SteadyTime start_{}, last_{};
  int64_t usedBytes_ = 0;       // at the last line
  int64_t totalKilobytes_ = 0;  // the sum of the lines' growth since the cache was last emptied
};

}  // namespace vorn

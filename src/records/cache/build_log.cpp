/*
 * Appends timed lines to a text log while a cache is filled. `started` opens the file and takes
 * the first readings of time and memory, and the other events build a message and pass it to
 * writeTiming, which adds the differences since the previous line. An absent file turns
 * writeTiming into a no-op, so callers can report events without asking whether logging is on.
 */
#include "records/cache/build_log.h"

#include <fmt/format.h>

#include <vorn/class_ids.h>
#include <vorn/error_manager.h>

#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/system/memory_status.h"
#include "platform/system/registry.h"

namespace vorn {
namespace {

// Tries the error manager first, then the thread's error information, and last builds a text from
// the code alone.
std::string describeFillFailure(HRESULT result) {
  BString text;
  const auto manager = create<IFDOErrorManager>(CLSID_FdoErrorManager);
  if (manager && manager->GetErrorDescription(result, text.out()) == S_OK) return toUtf8(text.view());
  if (Ref<IErrorInfo> info; GetErrorInfo(0, info.out()) == S_OK) {
    // GetErrorInfo takes the information away from the thread, so it is put back for the caller
    // that still has to report the failure.
    check(SetErrorInfo(0, info.get()));
    if (succeeded(info->GetDescription(text.out())) && !text.view().empty()) return toUtf8(text.view());
  }
  constexpr uint32_t kFirstOwnCode = 0x80040200, kLastOwnCode = 0x8004FFFF;
  const auto code = static_cast<uint32_t>(result);
  // For example, 0x80040207 gives "IDispatch error #7", while 0x80070005 lies outside the range
  // and is printed in hexadecimal.
  return (code >= kFirstOwnCode && code <= kLastOwnCode ? fmt::format("IDispatch error #{}", code - kFirstOwnCode)
                                                        : fmt::format("Unknown error 0x{:X}", code)) +
         " (from _com_error)";
}

}  // namespace

// The setting is read once, so a change takes effect with the next BuildLog.
BuildLog::BuildLog() noexcept : isOn_(GetRegInt(HKEY_CURRENT_USER, kSettingsKey, u"LogSpatialCache", 0) != 0) {}

void BuildLog::started(std::u16string_view className) {
  if (!isOn_) return;
  className_ = toUtf8(className);
  // An open file means that the last fill did not finish. Its start time is kept, so the total
  // seconds include that fill.
  if (!file_) {
    constexpr int64_t kMegabyte = 1 << 20;
    const auto [physical, usable] = QueryMemoryStatus();
    file_.emplace("CacheBuild.txt");
    start_ = last_ = steadyNow();
    usedBytes_ = usable.used();
    file_->write(fmt::format("\n  {:.0f}% of physical is in use ({} MB free PM; {} MB free VM, {} MB reserved VM)\n",
                             100 * (1 - physical.shareAvailable()), physical.available / kMegabyte,
                             usable.available / kMegabyte, usable.used() / kMegabyte));
  }
  writeTiming(fmt::format("  Extracting {}: ", className_));
}

void BuildLog::progressed(int32_t features) {
  writeTiming(fmt::format("    {:6} features: ", features), Clock::Omitted);
}

void BuildLog::finished(int32_t features) {
  writeTiming(fmt::format("  Finished extracting {}: {} features ", className_, features));
  file_.reset();
}

void BuildLog::cancelled() { writeTiming(fmt::format("  Cancel extracting {}: ", className_)); }

void BuildLog::failed(HRESULT result) {
  if (file_) writeTiming(fmt::format("  Fail extracting {}: {} ", className_, describeFillFailure(result)));
}

void BuildLog::emptied() {
  // Cleared even without an open file, because the sum outlives `finished` and would otherwise
  // carry over into the next block.
  totalKilobytes_ = 0;
  if (file_) writeTiming(fmt::format("  Emptied {}: ", className_));
}

void BuildLog::writeTiming(const std::string& message, Clock clock) {
  if (!file_) return;
  const SteadyTime now = steadyNow();
  const auto secondsSince = [&](SteadyTime then) { return std::chrono::duration<double>(now - then).count(); };
  const int64_t used = QueryMemoryStatus().usable.used();
  // Growth below 1 KB, or a drop in memory, counts as 1 KB, so a line never lowers the total.
  // Going from 10,000,000 to 10,512,000 bytes gives 500. The exchange also makes this reading the
  // base for the next line.
  const int64_t kilobytes = std::max<int64_t>((used - std::exchange(usedBytes_, used)) / 1024, 1);
  totalKilobytes_ += kilobytes;
  file_->write(fmt::format("{}{:.1f} seconds ({:.1f} total) - {} KB memory ({} total){}\n", message,
                           secondsSince(std::exchange(last_, now)), secondsSince(start_), kilobytes, totalKilobytes_,
                           clock == Clock::Shown ? "  [" + localTimeOfDay() + "]" : ""));
}

}  // namespace vorn

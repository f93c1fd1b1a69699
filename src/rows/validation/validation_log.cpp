#include "rows/validation/validation_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::validation {
namespace {

constexpr char kLogName[] = "ValidateFeatures.txt";

// Messages quote field values, which must not be able to forge lines or control a terminal.
std::string asOneLine(std::u16string_view text) {
  std::u16string line(text);
  const auto isControl = [](char16_t c) { return c < 0x20 || (c >= 0x7F && c <= 0x9F) || c == 0x2028 || c == 0x2029; };
  std::ranges::replace_if(line, isControl, u' ');
  return toUtf8(line);
}

}  // namespace

void ValidationLog::beginBlock(std::u16string_view className) {
  if (file_) return;
  const std::string header = fmt::format("Class name - {}:\n Validation started: {}\n\n ObjectID:Error \n",
                                         asOneLine(className), localTimeOfDay());
  file_.emplace(kLogName).write(header);
}

void ValidationLog::addInvalidRow(int64_t oid, std::u16string_view message) {
  if (file_) file_->write(fmt::format("{} : {} \n", oid, asOneLine(message)));
}

void ValidationLog::endBlock(int64_t validated, int64_t invalid) noexcept {
  if (!file_) return;
  static_cast<void>(guard([&] {
    file_->write(fmt::format("\n {} Features were validated \n {} Features are invalid \n Validation finished: {}\n\n",
                             validated, invalid, localTimeOfDay()));
  }));
  file_.reset();
}

void ValidationLog::reset() noexcept {
  file_.reset();
  LogFile(kLogName).clear();
}

}  // namespace vorn::validation

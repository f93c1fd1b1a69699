/*
 * Gathers the results of a validation run into one block of a text file. beginBlock opens the file
 * and writes the header, addInvalidRow collects lines in memory and passes them on in batches, and
 * endBlock writes the rest and the totals. An engaged file_ is what marks the block as open.
 */
#include "rows/validation/validation_log.h"

#include <fmt/format.h>

#include <algorithm>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::validation {
namespace {

constexpr char kLogName[] = "ValidateFeatures.txt";
constexpr size_t kMostWaiting = 1 << 16;  // bytes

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
  // The header is built before file_ is set, so a failure to format it leaves no block open.
  const std::string header = fmt::format("Class name - {}:\n Validation started: {}\n\n ObjectID:Error \n",
                                         asOneLine(className), localTimeOfDay());
  file_.emplace(kLogName).write(header);
}

void ValidationLog::addInvalidRow(int64_t oid, std::u16string_view message) {
  if (!file_) return;
  lines_ += fmt::format("{} : {} \n", oid, asOneLine(message));
  if (lines_.size() >= kMostWaiting) writeLines();
}

void ValidationLog::writeLines() noexcept {
  file_->write(lines_);
  lines_.clear();
}

void ValidationLog::endBlock(int64_t validated, int64_t invalid) noexcept {
  if (!file_) return;
  writeLines();
  // Formatting can throw and this method is noexcept. guard absorbs the failure, so file_ is still
  // reset below.
  static_cast<void>(guard([&] {
    file_->write(fmt::format("\n {} Features were validated \n {} Features are invalid \n Validation finished: {}\n\n",
                             validated, invalid, localTimeOfDay()));
  }));
  file_.reset();
}

void ValidationLog::reset() noexcept {
  file_.reset();
  lines_.clear();
  LogFile(kLogName).clear();
}

}  // namespace vorn::validation

// The syntax of an NMEA 0183 sentence: "$GPGLL,4916.45,N,12311.12,W*71" and CR LF. The checksum is optional.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <string_view>

#include "platform/failure.h"

namespace vorn::nmea {

inline bool isText(std::string_view bytes) noexcept {
  return std::ranges::all_of(bytes, [](char c) { return (c >= ' ' && c <= '~') || c == '\r' || c == '\n'; });
}

// Returns the sentence that ends a line, or nothing if there is none. Binary messages end without a line feed, and so
// does a sentence that was cut off: both may precede it.
inline std::string_view sentenceIn(std::string_view line) noexcept {
  const std::string_view sentence = line.substr(std::min(line.rfind('$'), line.size()));
  return isText(sentence) ? sentence : std::string_view();
}

// Converts the number at the start of the text, in any locale. Throws E_FAIL if there is none or it is out of range.
template <class T>
T numberOf(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  if (text.starts_with('+')) text.remove_prefix(1);
  T number{};
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) throw Failure(E_FAIL);
  if constexpr (std::is_floating_point_v<T>) {
    constexpr double kLargest = 1e100;  // values that are derived from the number must stay finite too
    if (std::isnan(number) || std::abs(number) > kLargest) throw Failure(E_FAIL);
  }
  return number;
}

// Reads the comma-separated fields of one line, from the address on. Fields past the end are empty.
class SentenceFields {
 public:
  explicit SentenceFields(std::string_view line) noexcept : line_(line), star_(line.find('*')) {
    rest_ = line.substr(0, star_);
    while (rest_.ends_with('\n') || rest_.ends_with('\r')) rest_.remove_suffix(1);
  }

  bool hasChecksum() const noexcept { return star_ != line_.npos; }
  // A line without a checksum passes. Throws E_FAIL if no hexadecimal digit follows the "*".
  bool passesChecksum() const {
    if (!hasChecksum()) return true;
    const std::string_view digits = line_.substr(star_ + 1, 2);
    uint8_t stated = 0;
    if (std::from_chars(digits.data(), digits.data() + digits.size(), stated, 16).ec != std::errc())
      throw Failure(E_FAIL);
    uint8_t sum = 0;
    for (size_t i = 1; i < star_; ++i) sum ^= static_cast<uint8_t>(line_[i]);
    return sum == stated && sum < 0x80;  // ASCII text cannot set the high bit
  }

  // Whether the last field has been read.
  bool atEnd() const noexcept { return atEnd_; }
  std::string_view next() noexcept {
    const size_t length = std::ranges::find(rest_, ',') - rest_.begin();
    const std::string_view field(rest_.data(), length);
    atEnd_ = length == rest_.size();
    rest_.remove_prefix(atEnd_ ? length : length + 1);
    return field;
  }
  // Returns nothing for an empty field. Throws like numberOf.
  template <class T>
  std::optional<T> nextNumber() {
    const std::string_view field = next();
    return field.empty() ? std::nullopt : std::optional(numberOf<T>(field));
  }

 private:
  const std::string_view line_;
  const size_t star_;
  std::string_view rest_;
  bool atEnd_ = false;
};

}  // namespace vorn::nmea

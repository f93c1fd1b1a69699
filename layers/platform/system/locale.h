// What numbers, dates and the order of texts look like to a reader.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/types.h>

namespace vorn {

// Windows locale ids.
inline constexpr uint32_t LOCALE_USER_DEFAULT = 0x400;
inline constexpr uint32_t LOCALE_ENGLISH_US = 0x409;

// Made once and kept for good.
class Locale {
 public:
  static const Locale& of(uint32_t id);

  explicit Locale(std::string name);
  Locale(const Locale&) = delete;
  Locale& operator=(const Locale&) = delete;

  const std::string& name() const noexcept { return name_; }  // as ICU knows it: "de_DE"
  char16_t decimalSign() const noexcept { return decimalSign_; }

  // The short date and the long time of a date.
  std::u16string formatDate(double date) const;
  std::u16string formatTime(double date) const;
  // A date, a time or both, as they are written here; nothing else may stand in the text.
  std::optional<double> parseDate(std::u16string_view text) const;
  // For numbers that have more in them than digits, a sign and an exponent.
  std::optional<double> parseNumber(std::u16string_view text) const;

  // Below 0, 0, above 0: the order in which a reader looks for the texts.
  int compare(std::u16string_view a, std::u16string_view b, bool ignoreCase = false) const;

 private:
  struct Tools;
  Tools& tools() const;

  std::string name_;
  char16_t decimalSign_;
};

// The user's locale is the environment's. A program may choose another by its ICU name; an empty
// name goes back to the environment's.
void setUserLocale(std::string_view name);

}  // namespace vorn

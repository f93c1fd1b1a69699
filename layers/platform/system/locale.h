// Locale-dependent formatting and collation, for texts that people read or type. Programs and files use other forms:
// see number_text.h and date.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/types.h>

namespace vorn {

// Numeric locale ids (LCIDs).
inline constexpr uint32_t LOCALE_USER_DEFAULT = 0x400;
inline constexpr uint32_t LOCALE_ENGLISH_US = 0x409;

// Instances are cached for the life of the process and may be used from any thread.
class Locale {
 public:
  // An unknown id gives the user's locale.
  static const Locale& of(uint32_t id);

  explicit Locale(std::string name);
  Locale(const Locale&) = delete;
  Locale& operator=(const Locale&) = delete;

  const std::string& name() const noexcept { return name_; }  // the ICU name, such as "de_DE"
  char16_t decimalSign() const noexcept { return decimalSign_; }
  // Return the three-letter codes of ISO 639 and ISO 3166, such as "deu" and "DEU", or an empty string if there is
  // none. A locale that names only a language gives the country where that language is most used.
  std::string isoLanguage() const;
  std::string isoCountry() const;

  // Format the day (short form) and the time (with seconds). Both throw if the date is out of range.
  std::u16string formatDate(double date) const;
  std::u16string formatTime(double date) const;

  // Reads a day in the form of formatDate, or with zeros before the numbers. The year needs all of its digits. Returns
  // nothing for any other text.
  std::optional<double> readDate(std::u16string_view text) const;

  // Compares in this locale's collation order. Returns a negative number, zero or a positive number.
  int compare(std::u16string_view a, std::u16string_view b, bool ignoreCase = false) const;
  // Appends bytes whose unsigned order is the order of `compare`. Their last byte is their only zero.
  void appendSortKey(std::string& key, std::u16string_view text, bool ignoreCase = false) const;

 private:
  struct Tools;
  Tools& tools() const;

  std::string name_;
  char16_t decimalSign_;
};

// Overrides the user's locale, which by default comes from the environment. `name` is an ICU name; an empty
// name restores the default.
void setUserLocale(std::string_view name);

}  // namespace vorn

#include "records/values/lat_long_format.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

namespace vorn {
namespace {

// Every division of a string into two angles is tried, which takes quadratic time.
constexpr size_t kLongestLatLong = 100;
constexpr std::u16string_view kBlanks = u" \t", kHemispheres = u"NSEWnsew", kSeparators = u",;/";
// The signs after degrees, minutes and seconds.
constexpr std::u16string_view kUnitSigns[] = {u"°ºdD", u"'′’", u"\"″”"};

constexpr bool isOneOf(char16_t c, std::u16string_view set) { return set.find(c) != set.npos; }

struct Angle {
  enum class Axis { Unknown, Latitude, Longitude };
  double degrees = 0;
  Axis axis = Axis::Unknown;
  bool hasDegreeSign = false, isDecimal = false;

  bool isMarked() const noexcept { return hasDegreeSign || axis != Axis::Unknown; }
};

// proj_dmstor cannot do this: it accepts neither colons nor blanks between the numbers, nor a leading hemisphere, and
// it does not report which marks it found.
class AngleScanner {
 public:
  explicit AngleScanner(std::u16string_view text) noexcept : text_(text) {}

  // Returns nothing unless the whole string is one angle.
  std::optional<Angle> scan() noexcept {
    Angle angle;
    char16_t hemisphere = take(kHemispheres);
    const char16_t sign = take(u"+-−");
    if (!scanNumbers(angle)) return std::nullopt;
    if (!hemisphere) hemisphere = take(kHemispheres);
    skipBlanks();
    if (!text_.empty() || (hemisphere && sign)) return std::nullopt;
    if (hemisphere) angle.axis = isOneOf(hemisphere, u"NSns") ? Angle::Axis::Latitude : Angle::Axis::Longitude;
    if (angle.degrees > (angle.axis == Angle::Axis::Latitude ? 90 : 180)) return std::nullopt;
    if (isOneOf(hemisphere ? hemisphere : sign, u"SWsw-−")) angle.degrees = -angle.degrees;
    return angle;
  }

 private:
  // Degrees, then optionally minutes and seconds. Only the last number may have a fraction.
  bool scanNumbers(Angle& angle) noexcept {
    bool needsNumber = true;
    for (int unit = 0; unit < 3; ++unit) {
      skipBlanks();
      const std::u16string_view digits = text_.substr(0, text_.find_first_not_of(u"0123456789."));
      if (digits.empty()) break;
      text_.remove_prefix(digits.size());
      const std::optional<double> number = numberOf(digits);
      if (!number || (unit > 0 && *number >= 60)) return false;
      angle.degrees += *number / std::pow(60, unit);
      const bool hasSign = take(kUnitSigns[unit]), hasFraction = isOneOf(u'.', digits);
      if (unit == 0) {
        angle.hasDegreeSign = hasSign;
        angle.isDecimal = hasFraction;
      }
      if (hasFraction) return true;
      needsNumber = !hasSign && take(u":");
    }
    return !needsNumber;
  }

  static std::optional<double> numberOf(std::u16string_view digits) noexcept {
    char ascii[kLongestLatLong];
    const char* const end = std::ranges::copy(digits, ascii).out;
    double number = 0;
    const auto [stop, problem] = std::from_chars(ascii, end, number);
    return stop == end && problem == std::errc() ? std::optional(number) : std::nullopt;
  }

  void skipBlanks() noexcept { text_.remove_prefix(std::min(text_.find_first_not_of(kBlanks), text_.size())); }
  // Consumes and returns the next character if it is in the set; otherwise returns 0.
  char16_t take(std::u16string_view set) noexcept {
    skipBlanks();
    if (text_.empty() || !isOneOf(text_.front(), set)) return 0;
    const char16_t taken = text_.front();
    text_.remove_prefix(1);
    return taken;
  }

  std::u16string_view text_;
};

std::optional<Angle> oneAngle(std::u16string_view text) noexcept {
  return text.size() <= kLongestLatLong ? AngleScanner(text).scan() : std::nullopt;
}

struct Position {
  Angle latitude, longitude;
};

// Either both angles have a hemisphere, or the latitude comes first.
std::optional<Position> positionOf(std::u16string_view left, std::u16string_view right) noexcept {
  using enum Angle::Axis;
  const std::optional<Angle> a = oneAngle(left), b = a ? oneAngle(right) : std::nullopt;
  if (!b) return std::nullopt;
  if (a->axis == Longitude && b->axis == Latitude) return Position{*b, *a};
  const bool isUnlabeled = a->axis == Unknown && b->axis == Unknown && std::abs(a->degrees) <= 90;
  if (isUnlabeled || (a->axis == Latitude && b->axis == Longitude)) return Position{*a, *b};
  return std::nullopt;
}

// Returns nothing if the string can be divided in several ways, like "48 8 11".
std::optional<Position> twoAngles(std::u16string_view text) noexcept {
  if (text.size() > kLongestLatLong) return std::nullopt;
  if (const size_t at = text.find_first_of(kSeparators); at != text.npos)
    return positionOf(text.substr(0, at), text.substr(at + 1));
  std::optional<Position> found;
  for (size_t at = 1; at < text.size(); ++at) {
    const char16_t before = text[at - 1], after = text[at];
    if (isOneOf(after, kBlanks)) continue;
    if (!isOneOf(before, kBlanks) && !isOneOf(before, kHemispheres) && !isOneOf(after, kHemispheres)) continue;
    const std::optional<Position> position = positionOf(text.substr(0, at), text.substr(at));
    if (position && found) return std::nullopt;
    if (position) found = position;
  }
  return found;
}

}  // namespace

bool LatLongFormat::IsLatLong(std::u16string_view text, Format& format) noexcept {
  format = Format::Any;
  if (const auto angle = oneAngle(text)) {
    if (angle->isMarked()) format = Format::OneAngle;
  } else if (const auto position = twoAngles(text)) {
    const auto& [a, b] = *position;
    if ((a.isMarked() && b.isMarked()) || (a.isDecimal && b.isDecimal)) format = Format::TwoAngles;
  }
  return format != Format::Any;
}

bool LatLongFormat::ParseLatLong(std::u16string_view text, Format format, double& first, double& second) noexcept {
  if (const auto angle = format != Format::TwoAngles ? oneAngle(text) : std::nullopt) {
    first = angle->degrees;
    second = std::numeric_limits<double>::quiet_NaN();
    return true;
  }
  const auto position = format != Format::OneAngle ? twoAngles(text) : std::nullopt;
  if (!position) return false;
  first = position->latitude.degrees;
  second = position->longitude.degrees;
  return true;
}

}  // namespace vorn

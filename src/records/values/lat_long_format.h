// Recognizes and parses latitudes and longitudes. include/vorn/text_file_fields.h describes the notations.
#pragma once

#include <cstdint>
#include <string_view>

namespace vorn {

class LatLongFormat {
 public:
  enum class Format : int32_t { Any = 0, OneAngle, TwoAngles };

  // Sets `format` to Any if the string is not recognized.
  static bool IsLatLong(std::u16string_view text, Format& format) noexcept;
  // Leaves the values unchanged if it returns false.
  static bool ParseLatLong(std::u16string_view text, Format format, double& first, double& second) noexcept;
};

}  // namespace vorn

// The date and the time as metadata documents record them.
#pragma once

#include <string>

namespace vorn {

struct DateStamp {
  // Reads the local time once, so that both strings belong to the same moment. Throws E_UNEXPECTED on a failure.
  static DateStamp now();

  std::u16string date;  // "20240506"
  std::u16string time;  // "07080900"; the hundredths of a second are always "00"
};

}  // namespace vorn

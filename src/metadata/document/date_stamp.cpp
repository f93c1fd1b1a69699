#include "metadata/document/date_stamp.h"

#include <ctime>

#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {

DateStamp DateStamp::now() {
  const std::time_t seconds = std::time(nullptr);
  std::tm local{};
  char date[32], time[32];
  if (!localtime_r(&seconds, &local) || !std::strftime(date, sizeof date, "%Y%m%d", &local) ||
      !std::strftime(time, sizeof time, "%H%M%S00", &local))
    throw Failure(E_UNEXPECTED, u"The local time is not available.");
  return {toUtf16(date), toUtf16(time)};
}

}  // namespace vorn

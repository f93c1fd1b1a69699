// Helpers that build sentences, feed them to a processor and inspect its snapshots. The fuzzer uses them too.
#pragma once

#include <cmath>
#include <cstdio>
#include <optional>
#include <sstream>
#include <string>

#include <vorn/class_ids.h>
#include <vorn/geometry.h>
#include <vorn/location.h>

#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/date.h"

namespace vorn::gps {

// Both bodies give 4807.038 N and 01131.000 E, that is 48 + 7.038 / 60 = 48.1173 and 11 + 31 / 60
// degrees. Of the two, the RMC body alone has a date.
inline constexpr std::string_view kGga = "GPGGA,123519,4807.038,N,01131.000,E,1,08,0.9,545.4,M,46.9,M,,";
inline constexpr std::string_view kRmc = "GPRMC,123519,A,4807.038,N,01131.000,E,022.4,084.4,230394,003.1,W";
inline constexpr std::string_view kSampleBodies[] = {
    kGga,
    kRmc,
    "GPGLL,4916.45,N,12311.12,W,225444,A",
    "GPGSA,A,3,04,05,,09,12,,,24,,,,,2.5,1.3,2.1",
    "GPGSV,1,1,03,01,40,083,46,02,17,308,41,12,07,344,39",
    "GPGST,172814.0,0.006,0.023,0.020,273.6,3,4,6",
};

// Adds "$", the checksum and CR LF.
inline std::string sentence(std::string_view body) {
  // The checksum is the XOR of the bytes between "$" and "*", written as two hex digits; kGga gets
  // "*47". These three characters, CR, LF and the terminating zero take six of the eight bytes.
  unsigned char sum = 0;
  for (const char each : body) sum ^= each;
  char end[8];
  std::snprintf(end, sizeof end, "*%02X\r\n", sum);
  return '$' + std::string(body) + end;
}

// Holds a view and not a copy, so the bytes must outlive the object.
class Line final : public Implements<Line, IStreamingData> {
 public:
  static constexpr ClassInfo about{.name = u"Line"};
  explicit Line(std::string_view bytes) : bytes_(bytes) {}
  HRESULT GetBytes(const char** bytes, uint32_t* count) noexcept override {
    *bytes = bytes_.data();
    return answer(count, bytes_.size());
  }

 private:
  const std::string_view bytes_;
};

// The temporaries live until OnData returns, so a caller may pass the result of sentence()
// directly. The processor's result is handed back unchecked, for the caller to compare.
inline HRESULT feed(IStreamingConnectionClient& processor, std::string_view line) {
  return processor.OnData(make<Line, IStreamingData>(line).get());
}

inline Ref<INMEASnapshot> currentSnapshot(IStreamingConnectionClient& processor) {
  return query<INMEASnapshot>(ask(*query<INMEAProcessor>(&processor), &INMEAProcessor::GetSnapshot));
}

// Returns nothing for a missing value. Throws if the getter's result and its flag disagree.
template <class C, class T>
std::optional<T> valueOf(const Ref<INMEASnapshot>& snapshot, HRESULT (C::*getter)(T*, VARIANT_BOOL*) noexcept) {
  T value{};
  // Starts at 1, which is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so a getter that leaves
  // the flag unwritten ends in the throw below.
  VARIANT_BOOL has = 1;
  const HRESULT result = (*snapshot.*getter)(&value, &has);
  if (result == S_OK && has == VARIANT_TRUE) return value;
  if (result == S_FALSE && has == VARIANT_FALSE) return std::nullopt;
  throw Failure(E_UNEXPECTED);
}

// A missing position counts as being elsewhere. The tolerance of 1e-9 degrees is about 0.1 mm on
// the ground.
inline bool isAt(const Ref<INMEASnapshot>& snapshot, double longitude, double latitude) {
  const auto position = valueOf(snapshot, &INMEASnapshot::GetPosition);
  return position && std::abs(position->X - longitude) < 1e-9 && std::abs(position->Y - latitude) < 1e-9;
}

// Returns "2094-03-23 12:35:19" or "none".
inline std::string timeOf(const Ref<INMEASnapshot>& snapshot) {
  const auto date = valueOf(snapshot, &INMEASnapshot::get_Time);
  SystemTime time{};
  if (!date || !VariantTimeToSystemTime(*date, time)) return "none";
  char text[80];
  std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day, time.hour,
                time.minute, time.second);
  return text;
}

inline std::string formOf(IUnknown* snapshot) {
  std::ostringstream stream;
  check(query<INMEASnapshotNative>(snapshot)->Write(&stream));
  return stream.str();
}

// Feeds valid GGA and RMC sentences, and returns whether the processor then has their position and time.
inline bool recoversFix(IStreamingConnectionClient& processor) {
  // The GGA has no date, so the full date below proves that the RMC was read too: its 230394
  // stands for 23 March 2094.
  if (feed(processor, sentence(kGga)) != S_OK || feed(processor, sentence(kRmc)) != S_OK) return false;
  const auto snapshot = currentSnapshot(processor);
  return isAt(snapshot, 11 + 31.0 / 60, 48.1173) && timeOf(snapshot) == "2094-03-23 12:35:19";
}

}  // namespace vorn::gps
